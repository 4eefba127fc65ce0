import { startLimit, withTimeout } from '@/common/timing';
import { begunStages } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { currentProcessingState, isFramingState } from '../../core/job/processing-state';

/** A machine that has stopped says so in less. */
const REPORT_MS = 2000;

type Reporting = Pick<
  DeviceExtBase,
  'config' | 'connected' | 'connector' | 'deviceInfo' | 'initDeviceInfo' | 'on' | 'off'
>;

const isAtWork = (ext: Reporting) =>
  ext.connected && (isFramingState(ext) || begunStages.includes(currentProcessingState(ext) ?? ''));

/** Nothing when only the cloud would answer, with what it has heard last, or nobody in time. */
async function isToldToWork(ext: Reporting): Promise<boolean | undefined> {
  if (ext.connector?.isMqttConnected) return undefined;
  try {
    await withTimeout(ext.initDeviceInfo(), REPORT_MS);
    return isAtWork(ext);
  } catch {
    return undefined;
  }
}

/**
 * For a machine that has answered a stop: false when it goes on all the same. Its report may be lost, so it is asked
 * before it is stopped again.
 */
export async function isSeenToEnd(ext: Reporting): Promise<boolean> {
  if (!isAtWork(ext)) return true;
  const isReported = await new Promise<boolean>((resolve) => {
    const end = (isOver: boolean) => {
      stopLimit();
      ext.off('UPDATE_DEVICE_INFO', look);
      resolve(isOver);
    };
    const look = () => {
      if (!isAtWork(ext)) end(true);
    };
    const stopLimit = startLimit(REPORT_MS, () => end(false));
    ext.on('UPDATE_DEVICE_INFO', look);
  });
  return isReported || !(await isToldToWork(ext));
}
