import { isRecord } from '@/common/records';
import type { ChannelMessage } from '../wire/message-codec';

/** Machines without Wi-Fi tell 0.0.0.0. */
const ADDRESS = /^[1-9]\d{0,2}(\.\d{1,3}){3}$/;

/**
 * The LAN addresses that a machine tells with its info, first that of its Wi-Fi, then that of its Ethernet: one for each of its
 * ports, or the only one as text. That of the channel which is up counts alone, on whichever port.
 */
export function reportedAddresses({ data }: ChannelMessage, present?: string): (string | undefined)[] {
  if (!isRecord(data)) return [];
  const { ip, ethIp } = isRecord(data.info) ? data.info : data;
  if (present && isRecord(ip) && Object.values(ip).includes(present)) return [present];
  const told = isRecord(ip) ? [ip['wlan0-ip'], ip['eth0-0-ip']] : [ip, ethIp];
  return told.map((address) => (typeof address === 'string' && ADDRESS.test(address) ? address : undefined));
}
