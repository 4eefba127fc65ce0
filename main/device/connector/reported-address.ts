import { isRecord } from '@/common/records';
import type { ChannelMessage } from '../wire/message-codec';

/** Machines without Wi-Fi tell 0.0.0.0. */
const ADDRESS = /^[1-9]\d{0,2}(\.\d{1,3}){3}$/;

/**
 * The LAN address that a machine tells with its info: one for each of its ports, or the only one as text. That of the channel
 * which is up counts on whichever port.
 */
export function reportedAddress({ data }: ChannelMessage, present?: string): string | undefined {
  if (!isRecord(data)) return undefined;
  const { ip } = isRecord(data.info) ? data.info : data;
  if (present && isRecord(ip) && Object.values(ip).includes(present)) return present;
  const address = isRecord(ip) ? ip['wlan0-ip'] : ip;
  return typeof address === 'string' && ADDRESS.test(address) ? address : undefined;
}
