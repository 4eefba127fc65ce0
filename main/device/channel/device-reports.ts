import { isRecord } from '@/common/records';
import { modelOf } from '../models';
import type { ChannelMessage } from '../wire/message-codec';

/**
 * Whether a message that the machine has sent by itself is a report for the extension. Most models mark their reports by a
 * `level`.
 */
export function isDeviceReport(
  { method, data, version }: ChannelMessage,
  { extId, isCloud }: { extId?: string; isCloud: boolean },
): boolean {
  const { plainReports, sendsRecords } = modelOf(extId)?.link ?? {};
  const isKnown = method === 'REPORT' || method === 'NOTIFY' || (method === 'NOTIFY-RECORD' && sendsRecords);
  if (!isKnown) return false;
  if (isRecord(data) && 'level' in data) return true;
  if (isCloud && version === '2.0') return true;
  const hasData = data !== undefined && data !== null;
  return hasData && (plainReports === 'everywhere' || (plainReports === 'lan' && !isCloud));
}
