import { vi } from 'vitest';
import type { ReportedState } from '@/ext-framework/contract/machine-state';
import type { ApiEntry } from '../../contract/device-api';
import type { ExtConnector } from '../../contract/ext';
import { jobStages } from '../../contract/job-stages';
import { createFakeExt } from '../../core/fake-ext';
import { JobDelivery } from './job-delivery';

export const never = () => new Promise<never>(() => undefined);
export const refusal = { code: 500, message: 'refused' };
export const settled = (running: Promise<unknown>) =>
  running.then(
    () => 'done',
    (error) => error?.message,
  );

interface Options {
  stop?: () => Promise<unknown>;
  /** How the machine answers a stop through the cloud. If missing, there is no cloud. */
  cloudStop?: () => Promise<unknown>;
  isStopped?: () => Promise<boolean>;
  isPaused?: () => Promise<boolean>;
  /** When the machine is asked for its state, it answers the one that was last reported. */
  tellsState?: boolean;
  /** Answers its state in another way than by its reports. */
  askState?: () => Promise<unknown>;
  /** The machine reports a frame like a job without a task. */
  framesAsJob?: boolean;
}

/** A machine that lists what it is told, in that order. */
export function createMachine({
  stop = async () => ({}),
  cloudStop,
  isStopped,
  isPaused = async () => true,
  tellsState,
  askState = tellsState ? async () => undefined : undefined,
  framesAsJob,
}: Options = {}) {
  const heard: string[] = [];
  const hear =
    (name: string, answer: () => Promise<unknown> = async () => ({})) =>
    () => {
      heard.push(name);
      return answer();
    };
  const protocols = { networkNew: () => [{ name: 'stop', url: '/new/stop' }] };
  const ext = createFakeExt({ definition: { protocols } });
  ext.apis = { stop: hear('stop', stop), pause: hear('pause') } as never;
  ext.connected = true;
  if (cloudStop) {
    const requestByCloud = async ({ url, mqtt }: Partial<ApiEntry>) => {
      if (mqtt && ext.connector!.isBrokerLost) throw new Error('no message comes');
      return hear(`cloud ${url}`, cloudStop)();
    };
    ext.connector = {
      isLocalConnected: true,
      isCloudConnected: true,
      requestByCloud,
    } as unknown as ExtConnector;
  }
  let taskAtWork = '';
  const isFraming = () => !taskAtWork && jobStages.includes(ext.deviceInfo.currentStatus ?? '');
  const requests = {
    ...{ stop: 'stop', pause: 'pause', taskAtWork: () => taskAtWork, isStopped, isPaused },
    askState,
    ...(framesAsJob && { isFraming }),
  };
  const delivery = new JobDelivery(ext, requests);
  Object.assign(ext, { delivery });
  const report = (word: string, taskId = '') => {
    taskAtWork = taskId;
    ext.deviceInfo = { currentStatus: word as ReportedState };
  };
  /** An order that is answered when the test says so. */
  const order = (taskId = 'T1') => {
    const held = {} as { answer(): void; fail(error: unknown): void };
    const answered = new Promise((resolve, reject) => {
      Object.assign(held, { answer: resolve, fail: reject });
    });
    const ended = settled(
      delivery.orderJob(
        delivery.beginJob(),
        taskId,
        hear(taskId, () => answered),
      ),
    );
    return { ...held, ended };
  };
  const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
  return { ext, delivery, heard, report, order, hear, pass };
}
