import { parseOpenProject } from '@/exts/FennowMax/debug/open-project';
import type { CanvasDeviceData, CanvasElement } from '@/gcode/job/types';
import { GcodeGeneratorService } from '@/gcode/service';
import { assertInReach } from '@/sim/machines/laser-reach';
import { type PlacedMove, placedMoves } from '@/sim/machines/workpiece';
import { startTestPlatform, type TestPlatform } from '@/sim/phone/kit/test-platform';
import { connectFennow, connectLaser, maskInfoOf, shiftAt } from './connect-laser';
import type { LaserDesign, LaserPen } from './laser-design';
import { place, shift } from './plane';
import { drawProject, openProject, PROJECT, writeProject } from './project-file';

export interface LaserJob {
  burnt: PlacedMove[];
  /** The moves of the frame. */
  framed: PlacedMove[];
}

interface Programs {
  program: string;
  frame: string;
}

/** The lowest height at which a head burns the bare bed, in mm from its zero. */
const BED_LEVEL = 6;
/** How far this laser burns to the right of its red cross, with which the user places the material. In mm. */
const FENNOW_OFFSET = 29;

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
    try {
      if (design.laser === 'FennowMax') return await this.burnOnFennow(design);
      const { program, frame } = await (design.isOnPage
        ? this.makeOnPage(design)
        : this.makeFromProject(design));
      for (const motion of [program, frame]) assertInReach({ motion }, design.bed, BED_LEVEL);
      // A frame runs on the axes of its job, and does not name them.
      const axes = program.match(/^# gc=.*$/gm)!.join('\n');
      return { burnt: [...placedMoves(program)], framed: [...placedMoves(`${axes}\n${frame}`)] };
    } catch (error) {
      const { key } = error as { key?: string };
      if (key) return key;
      throw error;
    }
  }

  /** As `burn`, for displays that were read from a canvas. Answers all moves of the laser. */
  async burnDisplays(displays: readonly CanvasElement[], device: CanvasDeviceData): Promise<PlacedMove[]> {
    await writeProject(this.phone.files, displays, device);
    const { program } = await this.makeOpenProject({ laser: 'SabloMax' });
    return [...placedMoves(program)];
  }

  private async makeFromProject(design: LaserDesign): Promise<Programs> {
    await openProject(this.phone.files, design, valuesFor);
    return this.makeOpenProject(design);
  }

  private async makeOpenProject(design: Pick<LaserDesign, 'laser' | 'mask' | 'chosen'>): Promise<Programs> {
    const { laser: deviceType, mask } = design;
    const laser = connectLaser(this.phone, design);
    const canvasInfo = { activeCanvasId: PROJECT.canvasId, ...(mask && { maskInfo: maskInfoOf(mask) }) };
    const processingOptions = { deviceInfo: {}, canvasInfo };
    const generator = new GcodeGeneratorService(this.phone);
    const { border } = await laser.generatePrograms(false, () =>
      generator.generateGcodeByVyx(PROJECT.vyxPath, {
        ...{ deviceType, type: 'all', processingOptions },
        elementIds: design.chosen,
      }),
    );
    return { program: await this.read(await laser.programs.find()), frame: await this.read(border) };
  }

  private async makeOnPage(design: LaserDesign): Promise<Programs> {
    const laser = connectLaser(this.phone, design);
    const { displays, device } = await drawProject(this.phone.files, design, valuesFor);
    const { canvasId } = PROJECT;
    laser.dataSource = {
      ...{ canvasId, currentDeviceData: device, currentModeData: design.settings },
      data: { [canvasId]: { data: design.settings } },
      canvasManager: {
        extractContours: () => undefined,
        canvas: { getPluginByName: () => ({ centralAxisPosition: { startY: design.axis } }) },
      },
    } as never;
    laser.getCanvasData = async () => displays.filter(({ visible }) => visible !== false);
    await laser.processing.parseData({ isWalkBorder: false });
    // When the user taps "frame" after "process", the design is read again.
    if (design.seed % 4 < 2) await laser.processing.parseData({ isWalkBorder: true });
    await laser.processing.calculateGCode();
    // Some jobs are made twice, such as those that are exported, too.
    if (design.seed % 2) await laser.processing.calculateGCode();
    return {
      program: await this.read(await laser.programs.find()),
      frame: laser.processor.walkBorderGcode,
    };
  }

  private async burnOnFennow(design: LaserDesign): Promise<LaserJob> {
    const laser = connectFennow(this.phone, design);
    const height = design.settings.focalLen as number | null;
    const settings = { ...design.settings, focalLen: height && height / 2 };
    await openProject(this.phone.files, { ...design, settings }, valuesFor, PROJECT.canvasId);
    await parseOpenProject(laser, false);
    await laser.gcodeBuilder.processGcode();
    if (height !== null) {
      // The material may be measured again after everything was made.
      await laser.gcodeBuilder.walkBorderGcode();
      await laser.gcodeBuilder.rebuildGcode(undefined, height);
    }
    const program = await this.read('task/gcode.txt');
    await parseOpenProject(laser, true);
    await laser.gcodeBuilder.walkBorderGcode();
    const [x, y] = shiftAt(height);
    const toLaser = shift(FENNOW_OFFSET + x, y);
    const burnt = [...placedMoves(program)].map(({ start, end, ...move }) => ({
      ...move,
      start: place(toLaser, start),
      end: place(toLaser, end),
    }));
    // It frames without light, from where the head stands and back.
    const isOnTheWay = ({ start, end }: PlacedMove) => [start, end].some(([x, y]) => !x && !y);
    const frame = [...placedMoves(await this.read('task/border.txt'))];
    return {
      burnt,
      framed: frame.filter((move) => !isOnTheWay(move)).map((move) => ({ ...move, power: 1 })),
    };
  }

  private read = (path = ''): Promise<string> => this.phone.readText(path);
}

const valuesFor = ({ params, official, isOfficial }: LaserPen) => ({
  materialType: isOfficial ? 'official' : 'customize',
  parameter: { customize: params, official },
});
