import { createHash } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { LR330Ext } from '@/exts/LR330/lr330-ext';
import { LR360Ext } from '@/exts/LR360/lr360-ext';
import { LR380Ext } from '@/exts/LR380/lr380-ext';
import { Lr390Ext } from '@/exts/LR390/lr390-ext';
import { Lr390Class4Ext } from '@/exts/LR390-CLASS-4/lr390-class-4-ext';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { createFakeLaser } from '@/exts/laser/fake-laser';
import { GcodeGeneratorService } from '@/gcode/service';
import { assertInReach } from '@/sim/machines/laser-reach';
import { type PlacedMove, placedMoves } from '@/sim/machines/workpiece';
import { startTestPlatform, type TestPlatform } from '@/sim/phone/kit/test-platform';
import type { LaserDesign, LaserPen, Mask } from './laser-design';
import { boxAround } from './plane';
import { openProject, PROJECT } from './project-file';

const LASERS: Record<string, typeof SabloMaxDevice> = {
  SabloMax: SabloMaxExt,
  LR330: LR330Ext,
  LR360: LR360Ext,
  LR380: LR380Ext,
  LR390: Lr390Ext,
  'LR390-CLASS-4': Lr390Class4Ext,
};

export interface LaserJob {
  burnt: PlacedMove[];
  /** Where the light goes round. */
  framed: PlacedMove[];
}

/** Takes designs all the way from the canvas to what a laser leaves on its material. */
export class LaserBench {
  private constructor(private readonly phone: TestPlatform) {}

  static async start(): Promise<LaserBench> {
    return new LaserBench(await startTestPlatform());
  }

  close(): Promise<void> {
    return this.phone.close();
  }

  /** Answers the key of the check that refuses the design. */
  async burn(design: LaserDesign): Promise<LaserJob | string> {
    const { laser: deviceType, bed, mask } = design;
    await openProject(this.phone.files, design, valuesFor);
    const laser = this.connect(LASERS[deviceType]!);
    const canvasInfo = { activeCanvasId: PROJECT.canvasId, ...(mask && { maskInfo: maskInfoOf(mask) }) };
    const processingOptions = { deviceInfo: {}, canvasInfo };
    const generator = new GcodeGeneratorService(this.phone);
    try {
      const { border } = await laser.generatePrograms(false, () =>
        generator.generateGcodeByVyx(PROJECT.vyxPath, { deviceType, type: 'all', processingOptions }),
      );
      const programs = [(await laser.programs.find())!, border!];
      const [burnt, framed] = await Promise.all(programs.map((path) => this.phone.readText(path)));
      for (const motion of [burnt!, framed!]) assertInReach({ motion }, bed);
      // A frame runs on the axes of its job, and does not name them.
      const axes = burnt!.match(/^# gc=.*$/gm)!.join('\n');
      return { burnt: [...placedMoves(burnt!)], framed: [...placedMoves(`${axes}\n${framed}`)] };
    } catch (error) {
      const { key } = error as { key?: string };
      if (key) return key;
      throw error;
    }
  }

  private connect(Laser: typeof SabloMaxDevice): SabloMaxDevice {
    const { files, fs, zqm } = this.phone;
    const read = (path: string) => readFile(files.onDisk(path));
    const fileHelper = {
      ...fs,
      readdirSync: (path: string) => readdir(files.onDisk(path)),
      removeSync: (path: string) => files.remove(path),
      calculateMd5: async (path: string) =>
        createHash('md5')
          .update(await read(path))
          .digest('hex'),
    };
    return createFakeLaser(Laser, { deviceContext: { appDataPath: '/AppData', fileHelper, zqm } });
  }
}

const valuesFor = ({ params, official, isOfficial }: LaserPen) => ({
  materialType: isOfficial ? 'official' : 'customize',
  parameter: { customize: params, official },
});

function maskInfoOf({ at: [x, y], width, height, degrees: angle, isRound, lines }: Mask) {
  const path = isRound
    ? `M0 ${height / 2}a${width / 2} ${height / 2} 0 1 0 ${width} 0a${width / 2} ${height / 2} 0 1 0 ${-width} 0Z`
    : `M0 0H${width}V${height}H0Z`;
  const { left, top, right, bottom } = boxAround(lines.flat());
  const canvasElementState = { x: left, y: top, width: right - left, height: bottom - top };
  const svgText = `<svg viewBox="0 0 ${width} ${height}"><path d="${path}"/></svg>`;
  return { x, y, width, height, angle, svgText, canvasElementState };
}
