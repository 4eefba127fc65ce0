import { writeFile } from 'node:fs/promises';
import { encodePng } from '../phone/kit/png';
import { type LaserBed, photographLaserBed } from './laser-bed';
import type { LaserHead } from './laser-head';
import type { LaserLights } from './laser-lights';
import type { Machine } from './machine';
import type { MachineWays } from './simulated-model';
import { type BeamShift, workpieceOf } from './workpiece';

/** The file type of calibration data and pictures. */
const PICTURE_FILE = 5;
const PHOTO = 'photo.png';
/** The brightness of each fill light, as machines leave the factory. */
const USUAL_LIGHT = 138;

/** A new machine's lights miss their places by this, in mm. */
const MISS: BeamShift = { second: { x: 0.4, y: -0.3 }, blue: { x: -0.2, y: 0.5 } };

/** The camera hangs in the lid, and looks beside the bed as long as that is not quite closed. In mm. */
const OPEN_LID = { x: 0, y: 4 };

/** The machine keeps offsets as the commands by which its motion takes them. */
function readOffset(command: unknown) {
  const [, x = 0, y = 0] = /X(-?[\d.]+)Y(-?[\d.]+)/.exec(String(command)) ?? [];
  return { x: Number(x), y: Number(y) };
}

const sum = (a: { x: number; y: number }, b: { x: number; y: number }) => ({ x: a.x + b.x, y: a.y + b.y });

/** Lights that can be aligned, and a camera above the bed to see by. */
export function laserOptics(
  machine: Machine,
  bed: Pick<LaserBed, 'side' | 'camera'>,
  { head, lights }: { head: LaserHead; lights: LaserLights },
) {
  const beamShift = () => ({
    second: sum(MISS.second, readOffset(machine.configs.laserOffsetUv ?? machine.configs.laserOffsetRed)),
    blue: sum(MISS.blue, readOffset(machine.configs.laserOffsetBlue)),
  });
  const photograph = async () => {
    const { burnt, job } = machine;
    const isFraming = job.phase === 'running' && job.current?.kind === 'frame';
    const spot = isFraming ? undefined : await head.photographSpot();
    if (spot) return spot;
    const progress = burnt && (burnt.job === job.current ? job.progress : burnt.progress);
    const paper = burnt && { workpiece: workpieceOf(burnt.motion, burnt.shift), progress: progress! };
    const trace = isFraming ? workpieceOf(machine.program!.motion, beamShift()) : undefined;
    const { front, back, redPointer, blueLaser } = lights.now;
    const brightness = (front + back) / (2 * USUAL_LIGHT);
    const pointers = { red: redPointer, blue: blueLaser > 0 && !isFraming };
    const camera = machine.switches.lidOpen ? sum(bed.camera, OPEN_LID) : bed.camera;
    return encodePng(photographLaserBed({ ...bed, camera, paper, trace, brightness, pointers }));
  };
  return {
    photograph,
    beamShift,
    /** The app then fetches the file. */
    async snap() {
      const path = machine.files.path(PICTURE_FILE, PHOTO);
      await writeFile(path, await photograph());
      return { filename: PHOTO };
    },
  } satisfies Partial<MachineWays> & Record<string, unknown>;
}
