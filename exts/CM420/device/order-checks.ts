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

/** Fails with the text for the user, which the native side shows. */
export function refuse(ext: Speaker, key: string, type: 'info' | 'warning' | 'error' = 'warning'): never {
  throw { toast: { text: ext.formatMsg(key), type } };
}

const refuseBusy = (ext: Speaker): never => refuse(ext, 'device.cm420.deviceBusy');

/** Asks the machine for its state, and corrects what is known of it. */
export async function askRunningStatus(ext: Cm420Ext): Promise<RunningStatus> {
  const { currentStatus: before, status: { workStatus: workBefore } = {} } = ext.deviceInfo;
  const ask = async () => (await ext.apis!.getRunningStatus!<RunningStatus | undefined>()) ?? {};
  let answer = await ask();
  if (await endOwedMeasuring(ext, answer.state)) answer = await ask();
  // Reports that came after the question are newer, such as that of another phone's job, though the answer may say "idle".
  const hasNews = () => {
    const { workStatus: reported } = ext.deviceInfo.status ?? {};
    return reported && reported !== workBefore && !idleStates.includes(reported);
  };
  // The machine may only rest between two steps of a job: a move of the head would spoil the next step.
  if (idleStates.includes(answer.state ?? '') && isAtWork(ext) && !hasNews()) {
    await sleep(STEP_REST_MS);
    answer = await ask();
    if (taskStates.includes(answer.state ?? '')) ext.status.syncProcessingStatus(answer.state);
  }
  const { currentStatus, status } = ext.deviceInfo;
  const { workStatus: reported = '' } = status ?? {};
  const running = hasNews() ? { ...answer, state: reported } : answer;
  const isUnheard = idleStates.includes(running.state ?? '') && taskStates.includes(reported);
  // The machine is idle, so the end of its job was missed: the next frame would pass for that job. If it only rested for a
  // moment, it would have reported that.
  if (isUnheard && currentStatus === before && isProcessingState(ext)) {
    ext.delivery.leaveJob();
    ext.updateDeviceInfo({ currentStatus: 'IDLE' });
  }
  // The end of an update was missed, or the cloud still reports the update: every further action would be refused.
  if (reported === 'Upgrade' && running.state) status!.workStatus = running.state;
  return running;
}

/** Fails while the machine is busy. If it doesn't answer, its last report counts. */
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

/** To be called right before the order: since its checks it may have waited for a slow answer, and the lid been opened. */
export function assertStillClosed(ext: Cm420Ext): void {
  if (ext.deviceInfo.lidState && !isInkjetHead(headOf(ext).type)) throw lidOpened;
}

export async function requireProcessHead(ext: Cm420Ext, signal?: AbortSignal): Promise<void> {
  await ext.head.recognise(signal);
  throwIfCanceled(signal);
  if (isProcessHeadMissing(headOf(ext).type)) refuse(ext, 'device.cm420.installProcessHead', 'info');
}
