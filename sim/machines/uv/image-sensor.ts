import { writeFile } from 'node:fs/promises';
import { PalletKind } from '@/exts/PV220/model/hardware';
import { encodePng } from '../../phone/kit/png';
import type { Machine } from '../machine';
import { command, type MachineCalls } from '../request';
import { plateTopOf } from './carriage';

const CALIBRATION_FILES = 3;
const PICTURE = 'cis_photo_proc.jpeg';
/** How far a turn of a levelling screw tilts the plate, in degrees. */
const DEGREES_PER_STEP = 0.01;
/** The tilt of the plane in which the motors move, in degrees. The motors correct it by the value that they are given. */
const PLANE_TILT = 0.12;

/** The size of what the sensor sees in one scan, in mm, and the number of scans, by plate. */
const strips: Readonly<Record<number, { width: number; height: number; count: number }>> = {
  [PalletKind.BIG]: { width: 330, height: 210, count: 2 },
  [PalletKind.SMALL]: { width: 330, height: 122, count: 1 },
  [PalletKind.DTG]: { width: 330, height: 210, count: 2 },
};
const PIXELS_PER_MM = 2;
const GRID_MM = 10;

/** An object on the plate, in mm from the corner of the plate's picture. */
const object = { x: 60, y: 30, width: 90, height: 60 };
type Colour = readonly [number, number, number];
const colours = { plate: [214, 216, 220], line: [176, 180, 188], object: [196, 140, 84] } as const;

/** The data after the end of the picture's file, for the phone's simulated algorithms. */
export interface SensorFacts {
  mode: string;
  /** The power of the sensor's lights, as the app has set it. */
  exposure: unknown;
  z: number;
  /** The tilt of the plate, in degrees. */
  tilt: number;
  /** The tilt of the motors' plane that they don't correct yet, in degrees. */
  planeTilt: number;
  /** At which height the plate's sensor meets what lies there, in mm of the Z axis. */
  plateZ: number;
  /** Whether a calibration chart was printed. */
  hasChart: boolean;
}

export interface SensorSwitches {
  plate: number;
  objectHeight: number;
  /** How far a new plate lies askew, in hundredths of a degree. */
  plateTilt: number;
}

/** The strip sensor beside the print head. */
export class ImageSensor {
  constructor(
    private readonly machine: Machine,
    private readonly switches: SensorSwitches,
    private readonly hasChart: () => boolean,
  ) {}

  readonly calls: MachineCalls = {
    'POST /project/debug/mcode': command((_, { data, params }) => {
      const turn = /M2924 T\d+ D(-?[\d.]+)/.exec(String(data?.cmd ?? params.cmd ?? ''));
      if (turn) this.switches.plateTilt -= Number(turn[1]) * DEGREES_PER_STEP * 100;
      return {};
    }),
  };

  /** Stores its picture where the app can fetch it. */
  async photograph(mode: string, { y, z }: { y: number; z: number }): Promise<void> {
    const { configs, files } = this.machine;
    const facts: SensorFacts = {
      mode,
      exposure: configs.cisLinearExposureDpi300,
      z,
      tilt: this.switches.plateTilt / 100,
      planeTilt: PLANE_TILT - Number(/S(-?[\d.]+)/.exec(String(configs.motionCaliZPlaneDegree))?.[1] ?? 0),
      plateZ: plateTopOf(this.switches),
      hasChart: this.hasChart(),
    };
    const picture = mode === 'x-imaging' ? await this.drawStrip(y) : Buffer.alloc(0);
    const content = Buffer.concat([picture, Buffer.from(`\n${JSON.stringify(facts)}`)]);
    await writeFile(files.path(CALIBRATION_FILES, PICTURE), content);
  }

  private drawStrip(y: number): Promise<Buffer> {
    const { plate, objectHeight } = this.switches;
    const { width, height, count } = strips[plate] ?? strips[PalletKind.SMALL]!;
    // The plate moves under the sensor: its far half is scanned from further out.
    const top = count > 1 && y > height ? height : 0;
    const colourAt = (x: number, below: number): Colour => {
      const isInside =
        x >= object.x && x < object.x + object.width && below >= object.y && below < object.y + object.height;
      if (objectHeight > 0 && isInside) return colours.object;
      return x % GRID_MM < 0.5 || below % GRID_MM < 0.5 ? colours.line : colours.plate;
    };
    const size = { width: width * PIXELS_PER_MM, height: height * PIXELS_PER_MM };
    const data = new Uint8Array(size.width * size.height * 3);
    for (let row = 0, at = 0; row < size.height; row++) {
      for (let column = 0; column < size.width; column++, at += 3) {
        data.set(colourAt(column / PIXELS_PER_MM, top + row / PIXELS_PER_MM), at);
      }
    }
    return encodePng({ ...size, channels: 3, data });
  }
}
