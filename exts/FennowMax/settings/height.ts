import { failureText } from '@/common/failure-text';
import type { FennowMotion } from '../device/fennow-motion';

/** How long a move of the head's height may take, in ms. */
const MOVE_WAIT = 3000;
/** The lowest distance that can be worked at, in mm. */
const MIN_DISTANCE = 8;
export const DEFAULT_STEP = 2;

/** What was measured or typed becomes the height of the job. The native screens have no page that would keep it. */
export function backfillFocalLen(
  ext: Pick<FennowMotion, 'dataSource' | 'logError' | 'focusedHeight'>,
  z: number,
): void {
  ext.focusedHeight = z;
  try {
    ext.dataSource?.setDeviceFormValues('focalLen', z, true);
  } catch (error) {
    ext.logError('backfillFocalLen', failureText(error));
  }
}

async function readZ(ext: FennowMotion): Promise<number | undefined> {
  try {
    const z = await ext.apis!.getValueZ!<unknown>();
    if (typeof z === 'number' && Number.isFinite(z)) return z;
    ext.logError('getValueZ: no number', z);
  } catch (error) {
    ext.logError('getValueZ', failureText(error));
  }
  return undefined;
}

const moveZ = (ext: FennowMotion, z: number) => ext.moveGoTo({ z, waitTime: MOVE_WAIT, canOpenGap: true });

export async function resetZ(ext: FennowMotion): Promise<void> {
  try {
    await ext.checkHeightMove();
    await moveZ(ext, 0);
  } catch (error) {
    ext.logError('resetZ', failureText(error));
  }
}

export interface ZStep {
  direction: 'up' | 'down';
  /** In mm. */
  step?: number;
  /** The lowest position of the head. */
  calibZ?: number | null;
}

/** The head's z grows downwards. */
export async function moveZByStep(
  ext: FennowMotion,
  { direction, step = DEFAULT_STEP, calibZ }: ZStep,
): Promise<'moved' | 'top' | 'bottom' | 'blocked'> {
  try {
    await ext.checkHeightMove();
    const z = await readZ(ext);
    if (z === undefined) return 'blocked';
    const target = direction === 'up' ? z - step : z + step;
    if (target < 0) {
      await resetZ(ext);
      ext.emitError('device.fennowmini.height_setting.min_tip', 'error');
      return 'top';
    }
    if (typeof calibZ === 'number' && target > calibZ) {
      await moveZ(ext, calibZ).catch((error) => ext.logError('moveZByStep', failureText(error)));
      ext.emitError('device.fennowmini.height_setting.max_tip', 'error');
      return 'bottom';
    }
    await moveZ(ext, target);
    return 'moved';
  } catch (error) {
    ext.logError('moveZByStep', failureText(error));
    return 'blocked';
  }
}

/** Takes the head's present height for the job, and closes the sheet. */
export async function confirmHeight(ext: FennowMotion): Promise<number | undefined> {
  const z = await readZ(ext);
  if (z === undefined) return undefined;
  if (z < MIN_DISTANCE) {
    ext.emitError('device.fennowmini.out_of_min_range', 'error');
    return undefined;
  }
  backfillFocalLen(ext, z);
  closeHeightSetting(ext);
  return z;
}

export function closeHeightSetting(ext: FennowMotion): void {
  ext.updateDeviceInfo({ heightSettingShow: false });
}
