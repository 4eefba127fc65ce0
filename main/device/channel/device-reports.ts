import { isRecord } from '@/common/records';
import type { ChannelMessage } from '../frame/message-codec';

const CM420 = 'CM420';
const PV220 = 'PV220';

/**
 * Whether a message that the machine started is a report for the connector's owner. Most models mark theirs
 * by a `level`.
 */
export function isDeviceReport(
  { method, data, version }: ChannelMessage,
  { extId, isCloud }: { extId?: string; isCloud: boolean },
): boolean {
  const isKnown =
    method === 'REPORT' || method === 'NOTIFY' || (method === 'NOTIFY-RECORD' && extId === CM420);
  if (!isKnown) return false;
  if (isRecord(data) && 'level' in data) return true;
  if (isCloud && version === '2.0') return true;
  const hasData = data !== undefined && data !== null;
  return hasData && (extId === CM420 || (extId === PV220 && !isCloud));
}
