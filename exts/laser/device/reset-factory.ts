/*
 * Checks that a machine may be reset, tells it to, and only then empties the local record and
 * closes the connection. If the request fails, both stay as they were.
 */
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { SabloMaxDevice } from './sablo-max-device';

/** In these states a machine is at rest. */
const READY: readonly string[] = ['IDLE', 'FINISH_PROCESS', 'CANCEL_PROCESS', 'MODE_CHANGE', 'error'];

export function ensureResetFactoryAllowed(ext: SabloMaxDevice): void {
  if (!ext.connected) raiseCommonError(CommonError.DISCONNECTED);
  const { currentStatus: status } = ext.deviceInfo;
  // A machine that has told no state is not held back.
  if (!status) return;
  if (status === 'SLEEP') raiseCommonError(CommonError.DEVICE_SLEEPING);
  if (status === 'UPGRADE') raiseCommonError(CommonError.FIRMWARE_UPGRADING);
  // 'FINISH_PROCESS' is in `READY`, yet gives BUSY when the model's flag is true; with false it
  // passes.
  const isBlocked = status === 'FINISH_PROCESS' && ext.blocksResetFactoryOnFinishProcess;
  if (isBlocked || !READY.includes(status)) raiseCommonError(CommonError.BUSY);
}

/** The machine forgets everything and leaves. Old firmware cannot be told to. */
export async function resetFactory(ext: SabloMaxDevice): Promise<true> {
  ensureResetFactoryAllowed(ext);
  try {
    await ext.apis!.resetFactory!();
  } catch (error) {
    ext.logError('resetFactory error', error);
    raiseCommonError(CommonError.RESET_FAIL);
  }
  ext.deviceInfo = { thickness: undefined };
  ext.device?.closeConnect();
  return true;
}
