import { failureText } from '@/common/failure-text';
import type { PartExt } from '../device/fennow-max-ext';

type HeightExt = PartExt<'checkHeightMove' | 'focus' | 'moves' | 'runs'>;

/** How long a move of the head's height may take, in ms. */
const MOVE_WAIT = 3000;
/** The lowest distance that can be worked at, in mm. */
const MIN_DISTANCE = 8;
export const DEFAULT_STEP = 2;

/** For failures other than refusals, which the checks show by themselves. */
const tellFailure = (ext: HeightExt) => ext.emitError('t7k_app.failed_please_try', 'error');

async function readZ(ext: HeightExt): Promise<number | undefined> {
  try {
    const z = await ext.apis!.getValueZ!<unknown>();
    if (typeof z === 'number' && Number.isFinite(z)) return z;
    ext.logError('getValueZ: no number', z);
  } catch (error) {
    ext.logError('getValueZ', failureText(error));
  }
  tellFailure(ext);
  return undefined;
}

async function moveZ(ext: HeightExt, z: number): Promise<void> {
  try {
    await ext.moves.moveGoTo({ z, waitTime: MOVE_WAIT, canOpenGap: true });
  } catch (error) {
    tellFailure(ext);
    throw error;
  }
}

/** Answers whether the sheet for the height may open. `heightSettingShow` opens it. */
export async function openHeightSetting(ext: PartExt<'checkHeightSetting'>): Promise<boolean> {
  try {
    await ext.checkHeightSetting();
  } catch (error) {
    ext.logInfo('openHeightSetting', failureText(error));
    return false;
  }
  ext.updateDeviceInfo({ heightSettingShow: true, heightSettingCalibZ: null });
  return true;
}

export async function resetZ(ext: HeightExt): Promise<void> {
  try {
    await ext.checkHeightMove();
    await ext.runs.move(() => moveZ(ext, 0));
  } catch (error) {
    ext.logError('resetZ', failureText(error));
  }
}

interface ZStep {
  direction: 'up' | 'down';
  /** In mm. */
  step?: number;
  /** The lowest position of the head. */
  calibZ?: number | null;
}

type StepEnd = 'moved' | 'top' | 'bottom' | 'blocked';

/** The head's z grows downwards. */
export async function moveZByStep(ext: HeightExt, step: ZStep): Promise<StepEnd> {
  try {
    // Runs in the order of the taps: a step must not come after the way back up.
    return await ext.runs.move(async ({ signal }) => {
      await ext.checkHeightMove();
      return stepZ(ext, step, signal);
    });
  } catch (error) {
    ext.logError('moveZByStep', failureText(error));
    return 'blocked';
  }
}

async function stepZ(
  ext: HeightExt,
  { direction, step = DEFAULT_STEP, calibZ }: ZStep,
  signal: AbortSignal,
): Promise<StepEnd> {
  const z = await readZ(ext);
  signal.throwIfAborted();
  if (z === undefined) return 'blocked';
  const target = direction === 'up' ? z - step : z + step;
  if (target < 0) {
    await moveZ(ext, 0);
    ext.emitError('device.fennowmini.height_setting.min_tip', 'error');
    return 'top';
  }
  if (typeof calibZ === 'number' && target > calibZ) {
    await moveZ(ext, calibZ);
    ext.emitError('device.fennowmini.height_setting.max_tip', 'error');
    return 'bottom';
  }
  await moveZ(ext, target);
  return 'moved';
}

/** Makes the head's present height that of the job, and closes the sheet. */
export async function confirmHeight(ext: HeightExt): Promise<number | undefined> {
  const z = await readZ(ext);
  if (z === undefined) return undefined;
  if (z < MIN_DISTANCE) {
    ext.emitError('device.fennowmini.out_of_min_range', 'error');
    return undefined;
  }
  ext.focus.take(z);
  closeHeightSetting(ext);
  return z;
}

export function closeHeightSetting(ext: HeightExt): void {
  ext.updateDeviceInfo({ heightSettingShow: false });
}
