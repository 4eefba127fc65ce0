import { isRecord } from '@/common/records';
import { endHeadProtectPending } from '../process/head-protect-pending';
import { logPushHandler } from '../push/trace';
import type { CleaningState } from '../uv-info';
import type { PushData } from '../uv-printer';
import { decideHeadCareKind } from './head-care';
import type { ReportingPrinter } from './reporting-printer';

const TAG = '[PV220HeadProtect]';
/** How much longer a cleaning may take than the printer expects. */
const SPARE_MS = 60_000;

export const idleCleaning: CleaningState = { status: 'idle', totalSeconds: 0, kind: 'clean' };

/** Some reports are lists with a single entry. */
const infoOf = (data: PushData): Record<string, unknown> =>
  ([data].flat().find(isRecord) as PushData | undefined)?.info ?? {};

/** The printer has begun to clean a head, whoever has asked for it. */
export function cleanStartHandler(ext: ReportingPrinter, data: PushData): void {
  logPushHandler(ext, 'cleanStartHandler', data);
  const totalSeconds = Number(infoOf(data).estimate_time ?? 0) || 0;
  const kind = decideHeadCareKind(ext, totalSeconds) ? 'headCare' : 'clean';
  ext.logInfo(TAG, 'cleanStart', { estimateTime: totalSeconds, kind });
  ext.updateDeviceInfo({ cleaningState: { status: 'cleaning', totalSeconds, kind } });
  // The app waits much longer for the first fill than it takes, so the printer's own estimate counts here.
  if (totalSeconds && ext.runs.isUnderWay()) ext.modeWatch.beginOwn(totalSeconds * 1000 + SPARE_MS);
}

export function cleanResultHandler(ext: ReportingPrinter, data: PushData): void {
  const { code, message, msg } = infoOf(data);
  const endedKind = ext.deviceInfo.cleaningState?.kind ?? 'clean';
  const failReason = message || msg || '';
  ext.logInfo(TAG, 'cleanResult', { code: Number(code ?? 0), endedKind, failReason });
  ext.updateDeviceInfo({ cleaningState: idleCleaning });
  if (endedKind === 'headCare') endHeadProtectPending(ext, 'cleanResult');
  ext.socketHandler.resolve('CLEAN_RESULT', data);
}
