import { restStages } from '../../contract/job-stages';
import { CommonError, raiseCommonError } from '../checks/common-error';
import type { DeviceExtBase } from './device-ext-base';

interface ResettableExt extends DeviceExtBase {
  /** After a job has finished, a reset is refused while the machine still shows it. */
  readonly blocksResetFactoryOnFinishProcess?: boolean;
}

export function ensureResetFactoryAllowed(ext: ResettableExt): void {
  if (!ext.connected) raiseCommonError(CommonError.DISCONNECTED);
  const { currentStatus: status } = ext.deviceInfo;
  if (!status) return;
  if (status === 'SLEEP') raiseCommonError(CommonError.DEVICE_SLEEPING);
  if (status === 'UPGRADE') raiseCommonError(CommonError.FIRMWARE_UPGRADING);
  const isBlocked = status === 'FINISH_PROCESS' && ext.blocksResetFactoryOnFinishProcess;
  if (isBlocked || ext.isJobAtRest || !restStages.includes(status)) raiseCommonError(CommonError.BUSY);
}

/** Throws when the machine can't do it now. Old firmware doesn't know the order. */
export async function orderReset(ext: DeviceExtBase, send = () => ext.apis!.resetFactory!()): Promise<void> {
  const turn = ext.turns.begin('reset');
  try {
    await send();
  } catch (error) {
    ext.logError('resetFactory error', error);
    raiseCommonError(CommonError.RESET_FAIL);
  } finally {
    turn.end();
  }
}

/** The machine forgets everything, also the connection to this phone. */
export async function resetFactory(ext: ResettableExt): Promise<true> {
  ensureResetFactoryAllowed(ext);
  await orderReset(ext);
  ext.device?.closeConnect();
  return true;
}
