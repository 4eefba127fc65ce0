/*
 * Declares what the native side hears while a new machine is set up over Bluetooth. The two
 * tables, statePushes and effectPushes, have rows of the same form: source is a key of the
 * provisioning state or effects, and push reduces the value to its payload and publishes it. A
 * caller can therefore go through a table and wire each source to its push without knowing the
 * payloads. The two publishers at the end stand outside the tables and are called directly with
 * their payload.
 */
import * as z from 'zod';
import { defineEvent, defineState, type Publisher } from '@/main/device-src-bridge/core/notifications';
import type { ProvisioningEffects, ProvisioningState } from '../../device/provisioning/run/run-state';
import { dedupeWifiListBySsid } from '../services/wifi-list';

const domain = 'ble';
/**
 * Payload of messages whose arrival says everything; signal sends {} for them.
 */
const nothing = z.object({});
const failure = z.object({ code: z.string(), desc: z.string() });
const flag = z.boolean();

/**
 * Derives the public name from the key, so 'isScanning' becomes 'bleIsScanning'. Renaming a key of
 * the provisioning state or effects therefore also changes the name that the native side listens
 * for.
 */
const nameOf = (source: string) => `ble${source.charAt(0).toUpperCase()}${source.slice(1)}`;

/**
 * The type parameter ties read to the schema: a reader that returns something else than the
 * payload doesn't compile. The readers of lists copy the named fields one by one, so a field added
 * to the state isn't sent until it is listed here.
 */
function stateRow<Payload extends z.ZodType>(
  source: keyof ProvisioningState,
  description: string,
  payload: Payload,
  read: (state: Readonly<ProvisioningState>) => z.input<Payload>,
) {
  // Declared once, when the table is built, and not again with each push.
  const publish = defineState({ name: nameOf(source), domain, description, payload });
  // Takes the whole state and picks its own part. The promise is dropped, so a caller can't wait
  // for the push.
  return { source, push: (state: Readonly<ProvisioningState>) => void publish(read(state)) };
}

/** The state of a running set-up that the native side sees. */
export const statePushes = [
  stateRow('isScanning', 'The phone looks for new machines', flag, (state) => state.isScanning),
  stateRow(
    'deviceList',
    'Bluetooth devices that were found',
    z.array(z.object({ uuid: z.string(), name: z.string().optional(), rssi: z.number().optional() })),
    ({ deviceList }) => deviceList.map(({ uuid, name, rssi }) => ({ uuid, name, rssi })),
  ),
  stateRow(
    'connectStatus',
    'The Bluetooth link to the new machine',
    z.enum(['CONNECTING', 'CONNECTED', 'DISCONNECTED']),
    (state) => state.connectStatus,
  ),
  stateRow('isGettingWifiList', 'The machine lists its networks', flag, (state) => state.isGettingWifiList),
  stateRow(
    'wifiList',
    'Networks that the machine can join',
    z.array(z.object({ name: z.string(), signal: z.string() })),
    ({ wifiList }) => dedupeWifiListBySsid(wifiList).map(({ name, signal }) => ({ name, signal })),
  ),
  stateRow('isSettingWifi', 'The machine joins a network', flag, (state) => state.isSettingWifi),
  stateRow('isBindingDevice', 'The machine is being bound', flag, (state) => state.isBindingDevice),
];

type EffectName = keyof ProvisioningEffects;

/**
 * Like stateRow, but read gets only the payload of its own effect and not a whole state.
 */
function effectRow<Name extends EffectName, Payload extends z.ZodType>(
  source: Name,
  description: string,
  payload: Payload,
  read: (effect: ProvisioningEffects[Name]) => z.input<Payload>,
) {
  const publish: Publisher<Payload> = defineEvent({ name: nameOf(source), domain, description, payload });
  // The parameter is unknown so that rows for different effects share one type. The cast checks
  // nothing at run time: the caller must pass the effect that belongs to the row's source.
  return { source, push: (effect: unknown) => void publish(read(effect as ProvisioningEffects[Name])) };
}

/**
 * Ignores whatever the effect carries, so even an effect with data is sent as an empty object.
 */
const signal = (source: EffectName, description: string) =>
  effectRow(source, description, nothing, () => ({}));
/**
 * Copies just the two fields of a failure. connectFailed and bindFailed have them at the top
 * level, whereas setWifiFailed keeps them under error and unwraps that first.
 */
const readFailure = ({ code, desc }: { code: string; desc: string }) => ({ code, desc });

export const effectPushes = [
  signal('connectSuccess', 'The Bluetooth link is up'),
  effectRow('connectFailed', 'The Bluetooth link was not made', failure, readFailure),
  effectRow(
    'tokenInitSettled',
    'How the request for a permanent device token has ended',
    z.object({ outcome: z.enum(['saved', 'skipped', 'timeout', 'failed']) }),
    ({ outcome }) => ({ outcome }),
  ),
  effectRow('bindFailed', 'The machine was not bound', failure, readFailure),
  effectRow(
    'setWifiSuccess',
    'The machine has taken one step onto its network',
    z.object({ currentSetWifiStep: z.enum(['setWifiInfo', 'connectRouter', 'connectNetwork']) }),
    ({ currentSetWifiStep }) => ({ currentSetWifiStep }),
  ),
  effectRow('setWifiFailed', 'The machine is not on the network', failure, ({ error }) => readFailure(error)),
  signal('startBleConfigWifiFinish', 'The machine has answered, or did not in time'),
  signal('waitScanBleTimeOut', 'No machine was found'),
  signal('unBindSuccess', 'The machine has left the account'),
  signal('unBindFailed', 'The machine is still in the account'),
  signal('logout', 'The sign-in has expired'),
];

/**
 * Goes out as 'bleBindSuccess' with an empty payload; which machine it was comes separately,
 * through publishBoundDevice.
 */
export const publishBindSuccess = defineEvent({
  name: nameOf('bindSuccess'),
  domain,
  description: 'The machine is in the account',
  payload: nothing,
});

/**
 * As the two messages may come in either order, a receiver must not wait for one before it accepts
 * the other. Only deviceId is certain to be there.
 */
export const publishBoundDevice = defineEvent({
  name: nameOf('boundDevice'),
  domain,
  description: 'Which machine has come into the account; before or after "bleBindSuccess"',
  payload: z.object({
    deviceId: z.string(),
    deviceCode: z.string().optional(),
    sn: z.string().optional(),
    deviceName: z.string().optional(),
  }),
});
