import { watch } from 'vue';
import { hasPassed, sleep } from '@/common/timing';
import { ReportWait } from '@/ext-framework/core/reports/report-wait';
import { UvDeviceState } from '../model/device-states';
import type { UvPrinter } from '../uv-printer';

export interface SettleOptions {
  /** How long the printer has to stay idle. */
  settleMs?: number;
  pollMs?: number;
  timeoutMs?: number;
  shouldAbort?(): boolean;
}

export interface SettleOutcome {
  settled: boolean;
  aborted: boolean;
  elapsedMs: number;
  /** The modes that the printer has reported meanwhile, each change once. */
  observedModes: string[];
  finalMode: string;
}

type Reporting = Pick<UvPrinter, 'deviceInfo'>;
const modeOf = ({ deviceInfo }: Reporting) => deviceInfo.currentDeviceMode ?? '';

/** Waits until the printer stays idle, as it is also idle for a moment between two tasks. */
export async function waitForSettledIdle(
  ext: Reporting,
  options: SettleOptions = {},
): Promise<SettleOutcome> {
  const { settleMs = 1000, pollMs = 100, timeoutMs = 3000, shouldAbort } = options;
  const start = Date.now();
  const observedModes: string[] = [];
  let idleSince: number | undefined;
  for (;;) {
    const finalMode = modeOf(ext);
    if (finalMode !== observedModes.at(-1)) observedModes.push(finalMode);
    const now = Date.now();
    const outcome = { settled: false, aborted: false, elapsedMs: now - start, observedModes, finalMode };
    if (shouldAbort?.()) return { ...outcome, aborted: true };
    if (finalMode !== UvDeviceState.IDLE) idleSince = undefined;
    else idleSince ??= now;
    if (idleSince !== undefined && now - idleSince >= settleMs) return { ...outcome, settled: true };
    if (hasPassed(timeoutMs, start, now)) return outcome;
    await sleep(pollMs);
  }
}

/** After a measurement the head goes back by itself, if it has to. */
const MOTION_START_MS = 2000;
const MOTION_END_MS = 15_000;
const TAG = '[PV220_PROCESS_PRECHECK]';

/** Answers whether the printer has reported such a mode in time. */
export function waitForMode(
  ext: Reporting,
  isMeant: (mode: string) => boolean,
  ms: number,
): Promise<boolean> {
  const wait = new ReportWait<boolean>({ limit: ms, atLimit: () => false, condition: Boolean });
  wait.onOver(watch(() => isMeant(modeOf(ext)), wait.take, { immediate: true, flush: 'sync' }));
  return wait.outcome;
}

const LOOK_MS = 10_000;
/** The printer may rest for up to 20 s between two parts of its work, and reports the end only shortly after it. */
const LASTING_LOOKS = 3;
const restingModes: readonly string[] = [UvDeviceState.IDLE, UvDeviceState.CALIBRATION];

/**
 * Waits until the printer has done the work and rests again. This is judged by its mode, as the report of the end may have
 * got lost.
 */
export async function waitForRestAfter(
  ext: Pick<UvPrinter, 'deviceInfo' | 'apis'>,
  work: UvDeviceState,
  signal: AbortSignal,
): Promise<void> {
  let rests: number | undefined;
  const note = (mode: string) => {
    if (mode === work) rests = 0;
  };
  const stop = watch(() => modeOf(ext), note, { immediate: true, flush: 'sync' });
  while (!signal.aborted && rests !== LASTING_LOOKS) {
    ext.apis!.syncDeviceState().catch(() => undefined);
    await sleep(LOOK_MS);
    if (rests !== undefined) rests = restingModes.includes(modeOf(ext)) ? rests + 1 : 0;
  }
  stop();
}

/** Waits until the printer has come to rest after measuring a height, but not longer than that should take. */
export async function waitMeasureFinishSettled(ext: UvPrinter): Promise<void> {
  const start = Date.now();
  const sawMotion = await waitForMode(ext, (mode) => mode === UvDeviceState.MOTION, MOTION_START_MS);
  const isAtRest = (mode: string) => !mode || mode === UvDeviceState.IDLE;
  const isSettled = await waitForMode(ext, isAtRest, MOTION_END_MS);
  const details = { sawMotion, waitedMs: Date.now() - start };
  if (isSettled) ext.logInfo(TAG, 'waitMeasureFinishSettled settled', details);
  else ext.logWarn(TAG, 'waitMeasureFinishSettled timeout', details);
}
