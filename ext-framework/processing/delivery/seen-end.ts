import { startLimit, withTimeout } from '@/common/timing';
import { begunStages, workingStages } from '../../contract/job-stages';
import { type MachineState, machineStateByWorkMode } from '../../contract/machine-state';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { currentProcessingState, isFramingState } from '../../core/job/processing-state';
import { askTogether } from '../../core/reports/ask-together';

/** A machine that has stopped says so in less. */
const STOP_MS = 2000;
/** Before it pauses, it may burn its line to the end. */
const PAUSE_MS = 5000;
const ANSWER_MS = 2000;
/** The cloud passes questions on more slowly. */
const CLOUD_ANSWER_MS = 5000;

type Reporting = Pick<
  DeviceExtBase,
  | 'config'
  | 'connected'
  | 'connector'
  | 'device'
  | 'deviceInfo'
  | 'initDeviceInfo'
  | 'on'
  | 'off'
  | 'updateDeviceInfo'
>;
/** Brings the machine's state up to date, or fails. */
type AskState = () => Promise<unknown>;

const isAtWork = (ext: Reporting) =>
  ext.connected && (isFramingState(ext) || begunStages.includes(currentProcessingState(ext) ?? ''));
const isBurning = (ext: Reporting) =>
  ext.connected && workingStages.includes(currentProcessingState(ext) ?? '');

interface RunningStatus {
  curMode?: { mode?: string; subMode?: string; desc?: string };
}

const stageOfWork: Readonly<Partial<Record<string, MachineState>>> = {
  workReady: 'BEFORE_START',
  workPause: 'PAUSE_PROCESS',
};

function stageOf({ curMode: { mode = '', subMode = '', desc = '' } = {} }: RunningStatus) {
  if (mode !== 'Work') return machineStateByWorkMode[mode];
  return desc.startsWith('frame') ? 'FRAME_WORKING' : (stageOfWork[subMode] ?? 'START_PROCESS');
}

/** Asks the machine itself: the cloud's own record of it is what was heard last. */
async function askByCloud(ext: Reporting): Promise<void> {
  const question = { name: 'runningStatus', url: '/device/runtime-infos' };
  await askTogether(ext, async () => {
    const currentStatus = stageOf(await ext.connector!.requestByCloud!<RunningStatus>(question));
    if (!currentStatus) throw new Error('the machine does not tell its state');
    return { currentStatus };
  });
}

/** False when the machine is still at it, also by its own answer. One that does not answer is believed its last word. */
async function isSeenToLeave(
  ext: Reporting,
  isAtIt: (ext: Reporting) => boolean,
  { limitMs, ask }: { limitMs: number; ask?: AskState },
): Promise<boolean> {
  if (!isAtIt(ext)) return true;
  const isReported = await new Promise<boolean>((resolve) => {
    const end = (isOver: boolean) => {
      stopLimit();
      ext.off('UPDATE_DEVICE_INFO', look);
      resolve(isOver);
    };
    const look = () => {
      if (!isAtIt(ext)) end(true);
    };
    const stopLimit = startLimit(limitMs, () => end(false));
    ext.on('UPDATE_DEVICE_INFO', look);
  });
  if (isReported) return true;
  const isCloudOnly = ext.connector?.isMqttConnected;
  const asked = ask ?? (isCloudOnly ? () => askByCloud(ext) : () => ext.initDeviceInfo());
  try {
    await withTimeout(asked(), isCloudOnly ? CLOUD_ANSWER_MS : ANSWER_MS);
    return !isAtIt(ext);
  } catch {
    return true;
  }
}

/**
 * For a machine that has answered a stop: false when it goes on all the same. Its report may be lost, so it is asked
 * before it is stopped again.
 */
export const isSeenToEnd = (ext: Reporting, ask?: AskState): Promise<boolean> =>
  isSeenToLeave(ext, isAtWork, { limitMs: STOP_MS, ask });

/** The same for a pause, after which somebody may reach into the machine. */
export const isSeenToPause = (ext: Reporting, ask?: AskState): Promise<boolean> =>
  isSeenToLeave(ext, isBurning, { limitMs: PAUSE_MS, ask });
