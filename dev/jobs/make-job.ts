import { createGeneratorPlatform } from '@/gcode/host';
import { createDesign } from '@/gcode/job/fake-platform';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import type { AxisTransform, Box } from '@/gcode/job/types';
import { GcodeGeneratorService } from '@/gcode/service';
import { QoApi } from '@/main/services/facade';
import { boxOfStrokes, type Stroke, strokesOf } from '@/sim/phone/kit/strokes';
import type { SampleDesign } from './designs/design';

export const LASERS = ['SabloMax', 'LR330', 'LR360', 'LR380', 'LR390', 'LR390-CLASS-4'] as const;
export type Laser = (typeof LASERS)[number];

/** The LR360 has neither a rotary axis nor reliefs. */
export const canRun = (laser: Laser, { mode }: SampleDesign) => laser !== 'LR360' || mode === 'LASER_PLANE';

export interface Program {
  text: string;
  strokes: Stroke[];
  /** The area that the program burns, in the design's coordinates. */
  box: Box;
  seconds: number;
}

export interface LaserJob {
  process: Program;
  frame: Program;
  /** The names of all files in the job folder. */
  files: string[];
}

const generator = new GcodeGeneratorService(
  createGeneratorPlatform({
    get appDataPath() {
      return QoApi.appDataPath;
    },
    fs: QoApi.fileHelper,
    zqm: QoApi.wasmKit,
  }),
);

/** Has the phone make both programs of a design, as a job of the app does. */
export async function makeJob(deviceType: Laser, { mode, settings, items }: SampleDesign): Promise<LaserJob> {
  const { canvasData, deviceData } = createDesign(items);
  const { dataParser } = await generator.generateGcode({
    deviceType,
    type: 'all',
    canvasData,
    deviceData: { ...deviceData, mode, data: { [mode]: settings } },
  });
  const { transform = [] } = dataParser.source.params;
  return {
    process: await readProgram(GcodeFileLayout.gcodePath, transform),
    frame: await readProgram(GcodeFileLayout.borderPath, transform),
    files: await QoApi.fileHelper.readdirSync(dataParser.folder),
  };
}

async function readProgram(path: string, transform: readonly AxisTransform[]): Promise<Program> {
  const text = await QoApi.fileHelper.read2Str(`${QoApi.appDataPath}/${path}`);
  const { time } = await QoApi.wasmKit.estimatedTime({ inputDir: path, type: 0 });
  const strokes = [...strokesOf(text, transform)];
  return { text, strokes, box: boxOfStrokes(strokes), seconds: Number(time) };
}
