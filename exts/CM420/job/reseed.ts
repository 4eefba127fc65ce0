/*
 * Asks the machine for its running status and passes the homing flag and the state to the caller's
 * callbacks. Attempts run one after another; the first answer with a state ends them with true.
 */
import { failureText } from '@/common/failure-text';
import { sleep } from '@/common/timing';
import type { RunningStatus } from '../device/cm420-info';

export interface ReseedOptions {
  getRunningStatus?(): Promise<RunningStatus | undefined>;
  applyWorkStatus(state: string): unknown;
  applyResetting?(isResetting: boolean): unknown;
  getCurrentStatus(): string | undefined;
  isStillConnected(): boolean;
  retries?: number;
  retryDelayMs?: number;
  log?(...values: unknown[]): void;
}

/** After a lost connection the machine does not repeat what it has told meanwhile. */
export async function reseedRunningStatus({
  getRunningStatus,
  applyWorkStatus,
  applyResetting,
  getCurrentStatus,
  isStillConnected,
  retries = 0,
  retryDelayMs = 5000,
  log,
}: ReseedOptions): Promise<boolean> {
  if (!getRunningStatus) return false;
  // The first request isn't a retry: with retries = 2, up to three go out, with a pause before the
  // second and third.
  for (let attempt = 0; attempt <= retries; attempt++) {
    if (attempt > 0) {
      await sleep(retryDelayMs);
      if (!isStillConnected()) return false;
    }
    try {
      const { state, homing_status: isHoming } = (await getRunningStatus()) ?? {};
      // An empty answer passes false here, then counts as a failed attempt.
      applyResetting?.(isHoming === true && getCurrentStatus() === 'BEFORE_START');
      if (state) {
        applyWorkStatus(state);
        return true;
      }
    } catch (error) {
      log?.('reseedRunningStatus', attempt, failureText(error));
    }
  }
  return false;
}
