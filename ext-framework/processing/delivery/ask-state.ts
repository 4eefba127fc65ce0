import { succeeds, withTimeout } from '@/common/timing';
import { endStages } from '../../contract/job-stages';
import { type MachineState, machineStateByWorkMode } from '../../contract/machine-state';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { askTogether } from '../../core/reports/ask-together';
import { byEveryRoad } from './roads';

const ANSWER_MS = 2000;
/** The cloud passes questions on more slowly. */
const CLOUD_ANSWER_MS = 5000;

export type AskedExt = Pick<
  DeviceExtBase,
  'connected' | 'connector' | 'device' | 'deviceInfo' | 'initDeviceInfo' | 'off' | 'on' | 'updateDeviceInfo'
>;
/** Brings the machine's state up to date, or fails. */
export type AskState = () => Promise<unknown>;

interface RunningStatus {
  curMode?: { mode?: string; subMode?: string; desc?: string | null };
}

const stageOfWork: Readonly<Partial<Record<string, MachineState>>> = {
  workReady: 'BEFORE_START',
  workPause: 'PAUSE_PROCESS',
};

function stageOf({ curMode: { mode = '', subMode = '', desc } = {} }: RunningStatus) {
  if (mode !== 'Work') return machineStateByWorkMode[mode];
  return desc?.startsWith('frame') ? 'FRAME_WORKING' : (stageOfWork[subMode] ?? 'START_PROCESS');
}

const assertTold = (currentStatus?: string) => {
  if (!currentStatus) throw new Error('the machine does not tell its state');
};

async function askMachine(ext: AskedExt): Promise<void> {
  const { currentStatus } = await ext.initDeviceInfo();
  assertTold(currentStatus);
}

/** Asks the machine itself through the cloud, whose own record of it may be old. The answer is not stored. */
export async function readStageByCloud({ connector }: Pick<AskedExt, 'connector'>) {
  const question = {
    name: 'runningStatus',
    url: '/device/runtime-infos',
    // Otherwise the cloud may only answer that it has passed the question on. Without its broker no message would arrive.
    mqtt: !connector!.isBrokerLost,
    timeout: CLOUD_ANSWER_MS,
  };
  return stageOf(await connector!.requestByCloud!<RunningStatus>(question));
}

async function askByCloud(ext: AskedExt): Promise<void> {
  await askTogether(ext, async () => {
    const currentStatus = await readStageByCloud(ext);
    assertTold(currentStatus);
    return { currentStatus };
  });
}

/** How long to wait for a machine to tell whether it has stopped, in ms. */
export const answerLimit = ({ connector }: Pick<AskedExt, 'connector'>): number =>
  connector?.isCloudConnected ? CLOUD_ANSWER_MS : ANSWER_MS;

/** Asks the machine for its state, or fails. Some lines have a question of their own for that. */
export function askState(ext: AskedExt, ask?: AskState, limit = answerLimit(ext)): Promise<unknown> {
  const asked =
    ask?.() ??
    byEveryRoad(
      ext,
      () => askMachine(ext),
      () => askByCloud(ext),
    );
  return withTimeout(asked, limit);
}

/** As `askState`, for callers to whom a missing answer is no failure. */
export const isStateTold = (...asked: Parameters<typeof askState>): Promise<boolean> =>
  succeeds(askState(...asked));

/** The machine is disconnected, but the cloud may still pass requests on to it. */
export const isUnheard = ({ connected, connector }: Pick<AskedExt, 'connected' | 'connector'>): boolean =>
  !connected && connector?.isBrokerLost === true;

/**
 * For a machine that has refused a stop: whether it had nothing left to end. The report of that end may have got lost.
 */
export async function isToldAtRest(ext: AskedExt, ask?: AskState): Promise<boolean> {
  if (isUnheard(ext)) return endStages.includes((await readStageByCloud(ext).catch(() => '')) ?? '');
  // What is known may be older than the start. The machine has just answered, so a slow one gets more time.
  const isTold = await isStateTold(ext, ask, CLOUD_ANSWER_MS);
  return isTold && endStages.includes(ext.deviceInfo.currentStatus ?? '');
}
