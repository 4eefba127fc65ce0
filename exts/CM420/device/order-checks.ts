import { failureText } from '@/common/failure-text';
import { sleep } from '@/common/timing';
import { STEP_REST_MS } from '@/ext-framework/contract/job-stages';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { isAtWork, isProcessingState } from '@/ext-framework/core/job/processing-state';
import type { IdleOptions } from '../../cloud-reports/cloud-frames';
import { headOf, isInkjetHead, isProcessHeadMissing } from '../heads';
import { idleStates, taskStates } from '../states';
import { endOwedMeasuring, offerToEndMeasuring } from './borrowed-states';
import type { Cm420Ext } from './cm420-ext';
import type { RunningStatus } from './cm420-info';
import { lidOpened, throwIfCanceled } from './user-operation';

type Speaker = Pick<DeviceExtBase, 'formatMsg'>;

/** Fails the call with what the user is to read; the native side shows it. */
export function refuse(ext: Speaker, key: string, type: 'info' | 'warning' | 'error' = 'warning'): never {
  throw { toast: { text: ext.formatMsg(key), type } };
}

const refuseBusy = (ext: Speaker): never => refuse(ext, 'device.cm420.deviceBusy');

/** Asks the machine what it does. */
export async function askRunningStatus(ext: Cm420Ext): Promise<RunningStatus> {
  const { currentStatus: before, status: { workStatus: workBefore } = {} } = ext.deviceInfo;
  const ask = async () => (await ext.apis!.getRunningStatus!<RunningStatus | undefined>()) ?? {};
  let answer = await ask();
  if (await endOwedMeasuring(ext, answer.state)) answer = await ask();
  // What it has reported since is newer, such as the job of another phone, in which it may tell a moment's idleness.
  const hasNews = () => {
    const { workStatus: reported } = ext.deviceInfo.status ?? {};
    return reported && reported !== workBefore && !idleStates.includes(reported);
  };
  // A head that moves between two steps of a job spoils the next one.
  if (idleStates.includes(answer.state ?? '') && isAtWork(ext) && !hasNews()) {
    await sleep(STEP_REST_MS);
    answer = await ask();
    if (taskStates.includes(answer.state ?? '')) ext.status.syncProcessingStatus(answer.state);
  }
  const { currentStatus, status } = ext.deviceInfo;
  const { workStatus: reported = '' } = status ?? {};
  const running = hasNews() ? { ...answer, state: reported } : answer;
  const isUnheard = idleStates.includes(running.state ?? '') && taskStates.includes(reported);
  // A frame would pass for the job. One that only rests for a moment in the middle of it has reported that.
  if (isUnheard && currentStatus === before && isProcessingState(ext)) {
    ext.delivery.leaveJob();
    ext.updateDeviceInfo({ currentStatus: 'IDLE' });
  }
  // The end of an update was not heard, or the cloud still tells of it: nothing would be let through any more.
  if (reported === 'Upgrade' && running.state) status!.workStatus = running.state;
  return running;
}

/** Fails while the machine does something. Of one that does not tell the last report counts. */
export async function checkIdle(ext: Cm420Ext, options: IdleOptions = {}): Promise<void> {
  let running: RunningStatus;
  try {
    running = await askRunningStatus(ext);
  } catch (error) {
    ext.logWarn('checkIdle skipped', failureText(error));
    if (isAtWork(ext)) refuseBusy(ext);
    return;
  }
  const { state, motion_status: isMoving, homing_status: isHoming } = running;
  const { status } = ext.deviceInfo;
  if (state && status) status.workStatus = state;
  if (!isMoving && !isHoming && ext.isFreeIn(state, options)) return;
  offerToEndMeasuring(ext, state);
  refuseBusy(ext);
}

/** Belongs into the order itself: since its checks it may have waited for a slow answer, or for a stop. */
export function assertStillClosed(ext: Cm420Ext): void {
  if (ext.deviceInfo.lidState && !isInkjetHead(headOf(ext).type)) throw lidOpened;
}

export async function requireProcessHead(ext: Cm420Ext, signal?: AbortSignal): Promise<void> {
  await ext.head.recognise(signal);
  throwIfCanceled(signal);
  if (isProcessHeadMissing(headOf(ext).type)) refuse(ext, 'device.cm420.installProcessHead', 'info');
}
