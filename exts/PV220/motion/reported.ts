import { hearWhatWaits } from '@/common/sleep-watch';
import { startLimit } from '@/common/timing';
import { isNotTaken } from '@/ext-framework/core/errors/order-failures';
import { waitForRestAfter } from '../checks/settle';
import type { UvDeviceState } from '../model/device-states';
import type { PushTopic } from '../model/push-topics';
import type { PushData, UvPrinter } from '../uv-printer';
import { TakenOverError, throwIfAborted, unlessAborted } from './cancellation';
import { endWithStop, haltHead, headWorkOf, LEFT_OFF_MS } from './halt-head';

const moves: readonly PushTopic[] = ['MOVEMENT_CONTROL_RESULT', 'MECHANICAL_ZERO_RESULT', 'SCAN_RESULT'];

/**
 * After a step, the printer may still report its moves, or care for itself. More moves than this come from a run that
 * another phone has begun while this one slept.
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
  /** The mode in which the printer works until then. Once it rests again, a report that was lost is no longer waited for. */
  work?: UvDeviceState;
}

/**
 * Sends an order and waits for the printer's report of its end. The report may come before the answer, or without one. A
 * refused order is never reported, so the refusal ends the wait. The report of a cancelled order may still come, and must
 * not pass for the end of the next one.
 */
export async function untilReported(
  ext: UvPrinter,
  { topic, ms, signal, work }: AwaitedReport,
  send: () => Promise<unknown>,
): Promise<PushData> {
  // After a sleep of the phone, the reports that have waited are heard first. Not without a signal: a stop that came
  // meanwhile couldn't hold the order back.
  const waking = signal && hearWhatWaits();
  if (waking) await unlessAborted(waking, signal);
  throwIfAborted(signal, 'motion');
  if (waking && ext.deviceInfo.lid) throw new Error('the lid was opened while the phone slept');
  if (signal) assertNotTakenOver(ext);
  ext.modeWatch.beginOwn(ms);
  // As long as the printer's mode shows this work, it may take longer than usual.
  const longest = work ? 2 * ms : ms;
  const refusal = new AbortController();
  const giveUp = () => refusal.abort();
  const reported = ext.socketHandler.waitForSocketEvent(topic, longest, refusal.signal);
  let isReported = false;
  reported.then(
    () => {
      isReported = true;
    },
    () => undefined,
  );
  const answer = (async () => send())();
  if (moves.includes(topic)) headWorkOf(ext).noteOrder(answer, reported);
  // A stop of the head doesn't end a cleaning.
  if (topic !== 'CLEAN_RESULT') endWithStop(ext, reported, giveUp);
  const sent = answer.catch((error) => {
    // If only the answer is missing, the printer has most likely got the order. For most orders its mode doesn't tell that.
    const isAtWork = work ? ext.deviceInfo.currentDeviceMode === work : error?.code === 'timeout';
    if (isNotTaken(error) || !(isReported || isAtWork)) throw error;
    // If the printer has not got the order, it reports nothing. After a cancel the wait would then take the next order's
    // report.
    if (signal) void unlessAborted(reported, signal).catch(() => setTimeout(giveUp, LEFT_OFF_MS));
  });
  const ended = Promise.all([reported, sent]).then(([push]) => push ?? {});
  sent.catch(giveUp);
  if (work) {
    const over = new AbortController();
    void waitForRestAfter(ext, work, over.signal).then(giveUp);
    const stopLimit = startLimit(ms, () => ext.deviceInfo.currentDeviceMode !== work && giveUp());
    reported
      .catch(() => undefined)
      .finally(() => {
        over.abort();
        stopLimit();
      });
  }
  try {
    return await unlessAborted(ended, signal);
  } catch (error) {
    // The printer may be at rest, and begin the move only after the cancel.
    if (signal?.aborted && moves.includes(topic)) headWorkOf(ext).noteStop(() => haltHead(ext, 'stopMotion'));
    throw error;
  } finally {
    ext.modeWatch.forgetStrayMoves();
  }
}

/** Why the printer reports a failure. Undefined when it reports none. */
export function reportedFault({ info }: PushData): string | undefined {
  const { code, msg } = info ?? {};
  if (code === undefined || code === null || code === 0) return undefined;
  return typeof msg === 'string' && msg ? msg : `code=${code}`;
}
