import { hearWhatWaits } from '@/common/sleep-watch';
import { isNotTaken } from '@/ext-framework/core/errors/order-failures';
import { waitForRestAfter } from '../checks/settle';
import type { UvDeviceState } from '../model/device-states';
import type { PushTopic } from '../model/push-topics';
import type { PushData, UvPrinter } from '../uv-printer';
import { TakenOverError, throwIfAborted, unlessAborted } from './cancellation';
import { endWithStop, haltHead, headWorkOf, LEFT_OFF_MS } from './halt-head';

const moves: readonly PushTopic[] = ['MOVEMENT_CONTROL_RESULT', 'MECHANICAL_ZERO_RESULT', 'SCAN_RESULT'];

/**
 * Behind a step a printer may still tell of that, or look after itself. The run of another phone, which has begun while this
 * one slept, moves the head more often.
 */
const MOST_STRAY_MOVES = 5;

function assertNotTakenOver({ runs, turns, modeWatch }: UvPrinter): void {
  const hasSlept = runs.isUnderWay() && turns.hasSlept;
  if (!hasSlept || modeWatch.strayMoves <= MOST_STRAY_MOVES) return;
  const reason = new TakenOverError();
  runs.cancel(reason);
  throw reason;
}

export interface AwaitedReport {
  topic: PushTopic;
  ms: number;
  signal?: AbortSignal;
  /** What the printer is at until then. Once it rests again, nobody waits for a report that was lost. */
  work?: UvDeviceState;
}

/**
 * Sends an order and waits for the printer's report of its end, which may come ahead of the answer, or without one. A refused
 * order is never reported, so its wait ends with it. Of a cancelled one the report is still due: it must not end the next one.
 */
export async function untilReported(
  ext: UvPrinter,
  { topic, ms, signal, work }: AwaitedReport,
  send: () => Promise<unknown>,
): Promise<PushData> {
  // Without a signal a stop that comes meanwhile would be overtaken.
  const waking = signal && hearWhatWaits();
  if (waking) await unlessAborted(waking, signal);
  throwIfAborted(signal, 'motion');
  if (waking && ext.deviceInfo.lid) throw new Error('the lid was opened while the phone slept');
  if (signal) assertNotTakenOver(ext);
  ext.modeWatch.beginOwn(ms);
  const refusal = new AbortController();
  const giveUp = () => refusal.abort();
  const reported = ext.socketHandler.waitForSocketEvent(topic, ms, refusal.signal);
  let isReported = false;
  reported.then(
    () => {
      isReported = true;
    },
    () => undefined,
  );
  const answer = (async () => send())();
  if (moves.includes(topic)) headWorkOf(ext).noteOrder(answer, reported);
  // A cleaning goes on behind a stop of the head.
  if (topic !== 'CLEAN_RESULT') endWithStop(ext, reported, giveUp);
  const sent = answer.catch((error) => {
    // Over a link that holds, the printer has most likely got it. Of most work its state doesn't tell that.
    const isAtWork = work ? ext.deviceInfo.currentDeviceMode === work : error?.code === 'timeout';
    if (isNotTaken(error) || !(isReported || isAtWork)) throw error;
    // If it hasn't, it reports nothing, and a wait that outlives its cancel would take the next order's report.
    if (signal) void unlessAborted(reported, signal).catch(() => setTimeout(giveUp, LEFT_OFF_MS));
  });
  const ended = Promise.all([reported, sent]).then(([push]) => push ?? {});
  sent.catch(giveUp);
  if (work) {
    const over = new AbortController();
    void waitForRestAfter(ext, work, over.signal).then(giveUp);
    reported.catch(() => undefined).finally(() => over.abort());
  }
  try {
    return await unlessAborted(ended, signal);
  } catch (error) {
    // The printer may rest, and begin it only behind that.
    if (signal?.aborted && moves.includes(topic)) headWorkOf(ext).noteStop(() => haltHead(ext, 'stopMotion'));
    throw error;
  } finally {
    ext.modeWatch.forgetStrayMoves();
  }
}

/** Why the printer says that it has failed; nothing when it hasn't. */
export function reportedFault({ info }: PushData): string | undefined {
  const { code, msg } = info ?? {};
  if (code === undefined || code === null || code === 0) return undefined;
  return typeof msg === 'string' && msg ? msg : `code=${code}`;
}
