import { pickFields } from '@/common/plain-data';
import { isRecord, type PlainRecord } from '@/common/records';
import { withTimeout } from '@/common/timing';
import { type DeviceRequest, operationOf } from '../../contract/device-api';
import type { DeviceInfo } from '../../contract/device-info';
import { isNotTaken, mayBeRefusal } from '../errors/order-failures';
import { hearWhileAsking } from '../reports/ask-together';
import { RENEWAL_MS } from '../reports/renew-settings';
import type { DeviceExtBase } from './device-ext-base';

/** The form in which a line of machines takes its settings. */
export interface SettingsForm {
  /** The operation of its API. */
  readonly operation: string;
  /** Puts the values into the form of the request. */
  data(values: PlainRecord): PlainRecord;
  /** For machines that may refuse by their answer. Throws then. */
  assertTaken?(answer: unknown): void;
  /** What the pages show for the values. By default the values themselves. */
  shown?(values: PlainRecord): DeviceInfo;
}

export const userConfig: SettingsForm = {
  operation: 'setConfigs',
  data: (kv) => ({ alias: 'config', type: 'user', kv }),
};

/** For machines that take the values without a wrapper. */
export const plainConfig: SettingsForm = { operation: 'setConfigs', data: (values) => values };

interface Sending<Info extends DeviceInfo = DeviceInfo> {
  /** The change belongs to a run, which restores the former value at its end. */
  isBorrowed?: boolean;
  /** What the pages show for these values, if that differs from them. */
  deviceInfo?: Info;
}

export interface SettingsWrite<Info extends DeviceInfo = DeviceInfo> extends Sending<Info> {
  /** The machine's name for the setting. */
  key?: string;
}

type Machine = Pick<DeviceExtBase, 'id' | 'apis' | 'off' | 'on' | 'renewSettings' | 'runs' | 'settingsForm'>;

/** Throws when the machine refuses. What the user has set himself is no longer restored at the end of a run. */
export async function sendSettings(
  ext: Machine,
  request: DeviceRequest,
  { isBorrowed = false, deviceInfo }: Sending = {},
): Promise<void> {
  const { operation, assertTaken, shown } = ext.settingsForm;
  const send = operationOf(ext.apis, operation);
  if (!send) throw new Error(`[${ext.id.toLowerCase()}] apis.${operation} unavailable`);
  const sentAt = Date.now();
  const { answer: failure, renew } = await hearWhileAsking(ext, async () => {
    try {
      const answer = await send(request);
      assertTaken?.(answer);
      return undefined;
    } catch (error) {
      if (isBorrowed) throw error;
      // Read again, as an alarm that is off could be shown as on.
      const renewal = ext.renewSettings();
      if (isNotTaken(error) || mayBeRefusal(error)) throw error;
      await withTimeout(renewal, RENEWAL_MS).catch(() => undefined);
      return { error };
    }
  });
  const data = isRecord(request.data) ? request.data : {};
  const kv = (data.kv ?? data) as PlainRecord;
  if (failure) {
    // If only the answer was lost, the machine has told the new values since. A user who is asked to try again would switch
    // them back.
    const ordered = deviceInfo ?? shown?.(kv) ?? kv;
    const untold = Object.fromEntries(Object.keys(ordered).map((name) => [name, undefined]));
    const told = JSON.stringify(renew(untold));
    if (told === '{}' || told !== JSON.stringify(ordered)) throw failure.error;
  }
  if (isBorrowed) return;
  for (const name of Object.keys(kv)) ext.runs.forget(name, sentAt);
}

let writes = 0;
/** For each machine and setting, the newest write that the machine has confirmed. An older one may be confirmed later. */
const confirmed = new WeakMap<object, Map<string, number>>();

/** Sends new settings to the machine. The pages show them once the machine has taken them. Throws when it refuses. */
export async function writeSettings(
  ext: Machine & Pick<DeviceExtBase, 'updateDeviceInfo'>,
  values: object,
  { key, deviceInfo, isBorrowed }: SettingsWrite = {},
): Promise<void> {
  const { settingsForm: form } = ext;
  const kv: PlainRecord = { ...values };
  const write = ++writes;
  const request = { ...(key && { key }), data: form.data(kv) };
  const { renew } = await hearWhileAsking(ext, () => sendSettings(ext, request, { isBorrowed, deviceInfo }));
  const shownOf = (some: PlainRecord) => deviceInfo ?? form.shown?.(some) ?? some;
  const newest = confirmed.get(ext) ?? new Map<string, number>();
  confirmed.set(ext, newest);
  const inForce = Object.keys(kv).filter((name) => !(newest.get(name)! > write));
  for (const name of inForce) newest.set(name, write);
  if (inForce.length) ext.updateDeviceInfo(shownOf(pickFields(kv, inForce)));
  const ordered = shownOf(kv);
  // A newer order or another phone has changed the values meanwhile. It isn't known which change came last, so they are read
  // again.
  if (!isBorrowed && JSON.stringify(renew(ordered)) !== JSON.stringify(ordered)) void ext.renewSettings();
}
