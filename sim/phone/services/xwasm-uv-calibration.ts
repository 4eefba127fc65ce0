import { readFile } from 'node:fs/promises';
import { FINISHED, type Light } from '@/exts/PV220/model/calibration-constants';
import { CisProcessMode } from '@/exts/PV220/scan/scan-modes';
import type { SensorFacts } from '@/sim/machines/uv/image-sensor';
import type { NativeService, PhoneContext } from '../service';

/** How bright each light has to be. */
const BEST_LIGHT: Readonly<Record<Light, number>> = { r: 18, g: 24, b: 30 };
/** Where the picture is sharp, in mm above the height at which the plate was measured. */
const SHARP_LIFT = 9;
const SHARP_ENOUGH = 0.05;
const MAX_LIFT_STEP = 2;
/** Degrees. */
const LEVEL_ENOUGH = 0.01;
const DEGREES_PER_STEP = 0.01;
const STRAIGHT = [1, 0, 0, 0, 1, 0, 0, 0, 1];
/** The correction for a sensor that hangs a little aside. */
const MOVED = [1, 0, 0.5, 0, 1, 0.2, 0, 0, 1];

interface Parameters {
  processMode: string;
  currentIntensity?: number;
  [parameter: string]: unknown;
}

/** Which of the lights is bright enough at the power that is being tried. */
function tryLight({ exposure }: SensorFacts, { currentIntensity = 0, ...states }: Parameters) {
  const set = JSON.parse(String(exposure ?? '{}')) as Partial<Record<Light, number>>;
  const lights = Object.entries(BEST_LIGHT) as [Light, number][];
  return Object.fromEntries(
    lights.map(([light, best]) => {
      const isDone = set[light] === currentIntensity && currentIntensity >= best;
      const found = { done: true, bestIntensity: currentIntensity, bestRegions: [[0, 330]] };
      return [light, isDone ? found : (states[`${light}State`] ?? { done: false })];
    }),
  );
}

function judgeLights({ exposure }: SensorFacts) {
  const set = JSON.parse(String(exposure ?? '{}')) as Partial<Record<Light, number>>;
  const isBright = Object.entries(BEST_LIGHT).every(([light, best]) => (set[light as Light] ?? 0) >= best);
  return { hdrPass: isBright ? 1 : 0 };
}

function findTilt({ tilt, planeTilt }: SensorFacts, { lastResult }: Parameters) {
  return {
    levelingFinish: Math.abs(tilt) < LEVEL_ENOUGH ? FINISHED : 0,
    // The first scan of the plate finds out how far the motors' plane is off.
    motionCaliZPlaneDegreeChange: lastResult ? 0 : planeTilt,
    lastResult: 1,
    screwId: 1,
    levelingStep: Math.round(tilt / DEGREES_PER_STEP),
  };
}

function findSharpness({ z, plateZ }: SensorFacts) {
  const off = plateZ + SHARP_LIFT - z;
  return {
    printplaneZFinish: Math.abs(off) < SHARP_ENOUGH ? FINISHED : 0,
    zStep: Math.max(-MAX_LIFT_STEP, Math.min(MAX_LIFT_STEP, Math.round(off * 100) / 100)),
    score: Math.round(100 - Math.abs(off)),
  };
}

/** Answers a result only if there is a chart on the plate. */
const onChart =
  (found: object) =>
  ({ hasChart }: SensorFacts) =>
    hasChart ? found : undefined;

const findings: Readonly<Record<string, (facts: SensorFacts, parameters: Parameters) => object | undefined>> =
  {
    [CisProcessMode.OPTICAL_PATH_CALIBRATION]: ({ mode }) =>
      mode === 'x-imaging-ext' ? { xPos: 203.417, noiseFloor: 12 } : undefined,
    [CisProcessMode.HDR_CALIBRATION]: tryLight,
    [CisProcessMode.HDR_IMAGE_DETECT]: judgeLights,
    [CisProcessMode.BASE_PLATE_LEVELING_CALIBRATION]: findTilt,
    [CisProcessMode.PRINT_PLANE_HEIGHT_CALIBRATION]: findSharpness,
    [CisProcessMode.GET_PRINT_HEAD_Y]: onChart({ printheadYPos: 36.2 }),
    [CisProcessMode.GET_PUBLIC_MATRIX]: onChart({ publicPerspectiveMatrix: MOVED }),
    [CisProcessMode.GET_BOARD_MATRIX]: onChart({ perspectiveMatrix: STRAIGHT }),
  };

/** What a calibration reads in a picture. Undefined when the picture shows something else. */
export const readCalibrationScan = (facts: SensorFacts, parameters: Parameters): object | undefined =>
  findings[parameters.processMode]?.(facts, parameters);

export const uvCalibrationKit = ({ files }: PhoneContext): NativeService => ({
  /** Stores the values that the user has read off the charts. In an existing file only the heads' offset changes. */
  GenCalibrationFileSync: async ([readings, output]: [string, string]) => {
    const { x, y, sku, time } = JSON.parse(await readFile(files.onDisk(readings), 'utf8'));
    const known = await readFile(files.onDisk(output), 'utf8').then(JSON.parse, () => ({}));
    // These values are relative to the offset that the printer has now.
    const { X = 0, Y = 0 } = known.headOffset ?? {};
    await files.write(output, JSON.stringify({ ...known, sku, time, headOffset: { X: X + x, Y: Y + y } }));
    return { code: 0, message: 'success' };
  },
});
