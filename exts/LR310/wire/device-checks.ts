import { failureText } from '@/common/failure-text';
import { sleep } from '@/common/timing';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import {
  CommonError,
  type CommonErrorEntry,
  raiseCommonError,
} from '@/ext-framework/core/checks/common-error';
import { isAtWork, isProcessingState } from '@/ext-framework/core/job/processing-state';
import { LR310_BRIDGE_ERRORS } from '../bridge-errors';
import type { Lr310Ext } from '../device/lr310-ext';
import { type MachineStatus, toState } from '../states';

/** For less time than this, a machine may report that it is idle between two steps of its job. */
const REST_MS = 2500;
const IDLE_MODES = ['idle', 'finish_process', 'cancel_process', 'mode_change'];
const ERROR_MODE = 'error';

const isIdleMode = (mode: string) => IDLE_MODES.includes(mode);

export interface GateOptions {
  /** Names the action in the log. */
  tag: string;
  /** The action needs the LAN. */
  requiresLocal?: boolean;
  /** The action needs the key in the machine's lock. */
  checkUsbKeyLock?: boolean;
  /** Whether an error state is refused with a code of its own. */
  checkError?: boolean;
  codes?: Partial<Record<'notConnected' | 'cloudOnly' | 'deviceError' | 'deviceBusy', CommonErrorEntry>>;
}

export const COMMON_GATE_CODES = { notConnected: CommonError.DISCONNECTED, deviceBusy: CommonError.BUSY };

/**
 * Asks for the machine's state. If it says that it is idle during a job, it is asked again, as it may only rest between two
 * steps.
 */
export async function askStatus(ext: Lr310Ext): Promise<MachineStatus> {
  const port = ext.deviceCommandPort;
  const status = await port.getMachineStatus();
  if (!isIdleMode(status.mode.toLowerCase()) || !isProcessingState(ext)) return status;
  await sleep(REST_MS);
  return port.getMachineStatus();
}

/** The same before an action. Also corrects the known state. */
export async function readMachineMode(ext: Lr310Ext, tag: string) {
  const { currentStatus: before } = ext.deviceInfo;
  try {
    const { mode } = await askStatus(ext);
    const isNews = isIdleMode(mode.toLowerCase()) && ext.deviceInfo.currentStatus === before;
    // The end of the job was missed: the next frame would pass for that job.
    if (isNews && isProcessingState(ext)) ext.updateCurrentStatus(toState(mode));
    return { mode: mode.toLowerCase(), statusKnown: true };
  } catch (error) {
    ext.logInfo(`[${tag}] machine status check skipped`, failureText(error));
    return { mode: '', statusKnown: false };
  }
}

export async function probeDeviceReadiness(
  ext: Lr310Ext,
): Promise<{ ready: boolean; mode?: string; statusKnown: boolean }> {
  const { mode, statusKnown } = await readMachineMode(ext, 'device-gate');
  if (!statusKnown) return { ready: true, statusKnown };
  return { ready: isIdleMode(mode) && !ext.isJobAtRest, mode, statusKnown };
}

/**
 * Stands before everything that moves the machine, writes to it or starts a job. Fails with the record of the refusal. If
 * the machine doesn't tell its state, its last report counts.
 */
export async function deviceGate(
  ext: Lr310Ext,
  { tag, requiresLocal, checkUsbKeyLock, checkError, codes = {} }: GateOptions,
): Promise<void> {
  const {
    notConnected = LR310_BRIDGE_ERRORS.DEVICE_NOT_CONNECTED,
    cloudOnly = CommonError.CLOUD_ONLY,
    deviceError = LR310_BRIDGE_ERRORS.DEVICE_ERROR,
    deviceBusy = LR310_BRIDGE_ERRORS.DEVICE_BUSY,
  } = codes;
  if (!ext.connected) raiseCommonError(notConnected);
  if (requiresLocal && isCloudOnlyLink(ext)) {
    ext.logInfo(`[${tag}] blocked: cloud-only link`);
    raiseCommonError(cloudOnly);
  }
  if (checkUsbKeyLock && ext.addonStatus.UsbKeyLockStatus === false) {
    ext.logInfo(`[${tag}] blocked: usb key lock not inserted`);
    raiseCommonError(CommonError.NO_KEY_LOCK);
  }
  // While it is receiving firmware, the machine reports that it is idle.
  if (ext.firmware?.lock.isHeld) raiseCommonError(deviceBusy);
  const { mode, statusKnown } = await readMachineMode(ext, tag);
  if (checkError !== false && mode === ERROR_MODE) raiseCommonError(deviceError);
  if (statusKnown ? !isIdleMode(mode) : isAtWork(ext)) raiseCommonError(deviceBusy);
  if (ext.isJobAtRest) raiseCommonError(deviceBusy);
}
