import { isRecord } from '@/common/records';
import type { ChannelMessage } from '../wire/message-codec';

const ONLINE = '/v1/cloud/device/online';
const BIND = '/v1/cloud/device/bind';

/** A machine that was added to the account. */
export interface BoundDevice {
  deviceId: string;
  deviceCode?: string;
  sn?: string;
  deviceName?: string;
}

/** What the cloud itself says about a machine of the account. */
export type AccountNotice =
  | { type: 'online'; isOnline: boolean | undefined }
  | { type: 'bound'; device: BoundDevice }
  | { type: 'unbound'; deviceId: string };

/** The parsed JSON of a payload, or its text if it is no JSON. */
export function readPayload(payload: Uint8Array): unknown {
  const text = new TextDecoder().decode(payload);
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** Undefined for messages that come from the machine itself. */
export function readNotice({ type, url, data }: ChannelMessage, deviceId: string): AccountNotice | undefined {
  if (type !== 'request') return undefined;
  const fields = isRecord(data) ? data : {};
  if (url === ONLINE) {
    // The cloud sends flags as booleans, numbers or text.
    const { isOnline = null } = fields;
    return { type: 'online', isOnline: isOnline === null ? undefined : Number(isOnline) === 1 };
  }
  if (url !== BIND) return undefined;
  const { isBind, deviceCode, sn, deviceName } = fields as Omit<BoundDevice, 'deviceId'> & {
    isBind?: unknown;
  };
  const subject = String(fields.deviceId ?? deviceId);
  if (Number(isBind) === 1)
    return { type: 'bound', device: { deviceId: subject, deviceCode, sn, deviceName } };
  return [0, '0', false].includes(isBind as number) ? { type: 'unbound', deviceId: subject } : undefined;
}
