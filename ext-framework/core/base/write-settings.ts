import { pickFields } from '@/common/plain-data';
import { isRecord, type PlainRecord } from '@/common/records';
import { type DeviceRequest, operationOf } from '../../contract/device-api';
import type { DeviceInfo } from '../../contract/device-info';
import { hearWhileAsking } from '../reports/ask-together';
import type { DeviceExtBase } from './device-ext-base';

/** How a line of machines takes its settings. */
export interface SettingsForm {
  /** The operation of its API. */
  readonly operation: string;
  /** What the request holds of the values. */
  data(values: PlainRecord): PlainRecord;
  /** For machines that may refuse in an answer: fails then. */
  assertTaken?(answer: unknown): void;
  /** What pages show of them: by default the values themselves. */
  shown?(values: PlainRecord): DeviceInfo;
}

export const userConfig: SettingsForm = {
  operation: 'setConfigs',
  data: (kv) => ({ alias: 'config', type: 'user', kv }),
};

/** For machines that take the values as they are. */
export const plainConfig: SettingsForm = { operation: 'setConfigs', data: (values) => values };

interface Sending {
  /** A run changes what it has borrowed: it still gives that back. */
  isBorrowed?: boolean;
}

export interface SettingsWrite<Info extends DeviceInfo = DeviceInfo> extends Sending {
  /** Names the setting to the machine. */
  key?: string;
  /** What pages show of these values, where that is something else. */
  deviceInfo?: Info;
}

type Machine = Pick<DeviceExtBase, 'id' | 'apis' | 'renewSettings' | 'runs' | 'settingsForm'>;

/** Fails when the machine refuses. What the user has set himself is no longer taken back by a run. */
export async function sendSettings(
  ext: Machine,
  request: DeviceRequest,
  { isBorrowed = false }: Sending = {},
): Promise<void> {
  const { operation, assertTaken } = ext.settingsForm;
  const send = operationOf(ext.apis, operation);
  if (!send) throw new Error(`[${ext.id.toLowerCase()}] apis.${operation} unavailable`);
  const sentAt = Date.now();
  try {
    const answer = await send(request);
    assertTaken?.(answer);
  } catch (error) {
    // Where only the answer was lost, the machine has taken them: an alarm that is off would be shown as on.
    if (!isBorrowed) void ext.renewSettings();
    throw error;
  }
  if (isBorrowed || !isRecord(request.data)) return;
  const { kv = request.data } = request.data;
  for (const name of Object.keys(kv as object)) ext.runs.forget(name, sentAt);
}

let writes = 0;
/** Of each machine, by setting: the newest write that it has confirmed. An older one may be confirmed later. */
const confirmed = new WeakMap<object, Map<string, number>>();

/** Tells the machine new settings. What pages show changes once it has taken them; when it refuses, this fails. */
export async function writeSettings(
  ext: Machine & Pick<DeviceExtBase, 'off' | 'on' | 'updateDeviceInfo'>,
  values: object,
  { key, deviceInfo, isBorrowed }: SettingsWrite = {},
): Promise<void> {
  const { settingsForm: form } = ext;
  const kv: PlainRecord = { ...values };
  const write = ++writes;
  const request = { ...(key && { key }), data: form.data(kv) };
  const { renew } = await hearWhileAsking(ext, () => sendSettings(ext, request, { isBorrowed }));
  const shownOf = (some: PlainRecord) => deviceInfo ?? form.shown?.(some) ?? some;
  const newest = confirmed.get(ext) ?? new Map<string, number>();
  confirmed.set(ext, newest);
  const inForce = Object.keys(kv).filter((name) => !(newest.get(name)! > write));
  for (const name of inForce) newest.set(name, write);
  if (inForce.length) ext.updateDeviceInfo(shownOf(pickFields(kv, inForce)));
  const ordered = shownOf(kv);
  // A newer order or another phone has changed them meanwhile, before or behind the machine's word on these.
  if (!isBorrowed && JSON.stringify(renew(ordered)) !== JSON.stringify(ordered)) void ext.renewSettings();
}
