import { isRecord } from '@/common/records';
import type { ChannelMessage } from '../wire/message-codec';

/** Machines without Wi-Fi tell 0.0.0.0. */
const ADDRESS = /^[1-9]\d{0,2}(\.\d{1,3}){3}$/;

/** The LAN address that a machine tells with its info: one for each of its ports, or the only one as text. */
export function reportedAddress({ data }: ChannelMessage): string | undefined {
  if (!isRecord(data)) return undefined;
  const { ip } = isRecord(data.info) ? data.info : data;
  const address = isRecord(ip) ? ip['wlan0-ip'] : ip;
  return typeof address === 'string' && ADDRESS.test(address) ? address : undefined;
}
