/*
 * Tells whether a cleaning that begins is the head care a print is waiting for or an ordinary one,
 * by checking that a wait is pending, that it isn't too old and that the estimated duration is
 * long enough.
 */
import { HEAD_CARE_MIN_SECONDS, HEAD_CARE_PENDING_MS } from '../model/open-constants';
import { endHeadProtectPending, headProtectPending } from '../process/head-protect-pending';
import type { UvPrinter } from '../uv-printer';

const TAG = '[PV220HeadProtect]';

/** Whether the cleaning that begins is the one that a print waits for. */
export function decideHeadCareKind(ext: UvPrinter, estimateSec: number): boolean {
  const { active, startedAt, taskId, plan } = headProtectPending(ext);
  if (!active) {
    ext.logInfo(TAG, 'kind.decide', { kind: 'clean', reason: 'noPending', estimateSec });
    return false;
  }
  const elapsedMs = Date.now() - startedAt;
  if (elapsedMs > HEAD_CARE_PENDING_MS) {
    endHeadProtectPending(ext, 'expired');
    const reason = 'pendingExpired';
    ext.logWarn(TAG, 'kind.decide', { kind: 'clean', reason, estimateSec, elapsedMs });
    return false;
  }
  // An estimate equal to the threshold still counts as head care. A shorter one leaves the pending
  // wait untouched, so a longer cleaning that begins before the wait expires can still match it.
  const threshold = HEAD_CARE_MIN_SECONDS;
  const isHeadCare = estimateSec >= threshold;
  const details = isHeadCare
    ? { kind: 'headCare', estimateSec, threshold, taskId, plan, elapsedMs }
    : { kind: 'clean', reason: 'estimateBelowThreshold', estimateSec, threshold, taskId };
  ext.logInfo(TAG, 'kind.decide', details);
  return isHeadCare;
}
