import { isRecord } from '@/common/records';
import { sleep } from '@/common/timing';
import type { TopicWaits } from '@/ext-framework/core/reports/topic-waits';
import type { Cm420Apis } from '../api/requests';
import { type AwaitedTopic, socketEventTimeouts } from '../reports/topics';

/** On the bed, in mm. */
export interface Point {
  x: number;
  y: number;
}
export interface Position extends Point {
  z: number;
}

/** A code other than 0 is the machine's reason why there is no distance. */
export interface Measurement {
  code: number;
  distance: number;
}

export type HomingAxis = 'ALL' | 'Z';
export type VibrationType = 'vertical' | 'crosswise';

interface MovingExt {
  readonly apis: Cm420Apis | null;
  readonly reports: TopicWaits<AwaitedTopic, unknown>;
}

const RETRY_MS = [400, 700, 1000];
/** The machine has not finished what it did before. */
const NOT_YET = 500;

function codeOf(failure: unknown): unknown {
  const { code, data } = (failure ?? {}) as { code?: unknown; data?: unknown };
  return typeof code === 'number' ? code : isRecord(data) ? data.code : undefined;
}

/**
 * Sends a command and waits for the report of its end. When the command fails, the wait ends with it: the next
 * report belongs to the next attempt.
 */
export async function commandUntilReport(
  send: () => Promise<unknown>,
  wait: (signal: AbortSignal) => Promise<unknown>,
  signal?: AbortSignal,
): Promise<unknown> {
  const attempt = new AbortController();
  const cancel = () => attempt.abort();
  if (signal?.aborted) cancel();
  signal?.addEventListener('abort', cancel, { once: true });
  try {
    const [data] = await Promise.all([wait(attempt.signal), send()]);
    return data;
  } finally {
    signal?.removeEventListener('abort', cancel);
    cancel();
  }
}

/** Sends a move until the machine takes it; the result comes with its arrival. */
export async function gotoWithRetry({
  sendGoto,
  waitFinish,
  sleep: pause,
}: {
  sendGoto(): Promise<unknown>;
  waitFinish(signal: AbortSignal): Promise<unknown>;
  sleep(ms: number): Promise<unknown>;
}): Promise<unknown> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await commandUntilReport(sendGoto, waitFinish);
    } catch (error) {
      const delay = RETRY_MS[attempt];
      if (delay === undefined || codeOf(error) !== NOT_YET) throw error;
      await pause(delay);
    }
  }
}

const reportOf = (ext: MovingExt, key: AwaitedTopic) => (signal: AbortSignal) =>
  ext.reports.waitForSocketEvent(key, socketEventTimeouts[key], signal);

export function moveTo(ext: MovingExt, coor: Position, speed: number): Promise<unknown> {
  return gotoWithRetry({
    sendGoto: () => ext.apis!.goto!({ data: { coor, speed } }),
    waitFinish: reportOf(ext, 'GOTO_FINISH'),
    sleep,
  });
}

export const home = (ext: MovingExt, axis: HomingAxis) =>
  commandUntilReport(() => ext.apis!.resetLaserHead!({ params: { axis } }), reportOf(ext, 'RESET_FINISH'));

export async function measureDistance(ext: MovingExt, signal?: AbortSignal): Promise<Measurement> {
  const send = () => ext.apis!.doMeasureDistance!({ data: {} });
  const report = await commandUntilReport(send, reportOf(ext, 'MEASURE_DONE'), signal);
  const info = isRecord(report) && isRecord(report.info) ? report.info : {};
  const { code, distance } = info;
  return {
    code: typeof code === 'number' ? code : -1,
    distance: typeof distance === 'number' ? distance : 0,
  };
}

export const calibrateVibration = (ext: MovingExt, type: VibrationType) =>
  commandUntilReport(
    () => ext.apis!.startCalibrationVibration!({ data: { action: 'start', type } }),
    reportOf(ext, 'VIBRATION_RESULT'),
  );
