/*
 * Offers the native set-up screens the commands of the Wi-Fi configuration service under the
 * prefix "ble/". Nearly the whole table is built by command, which ties a url to a method of that
 * service and spreads the request's fields into positional arguments. Unbinding is written out,
 * because it has to pass several checks before it may reach the service.
 */
import * as z from 'zod';
import {
  assertNotUpdating,
  assertRemovable,
  failAsBusy,
  findExtByAccountId,
  requireConfigWifi,
  requireExtService,
} from '@/main/device-src-bridge/core/device-access';
import type { ConfigWifiService } from '@/main/device-src-bridge/core/page-services';
import { callEndpoint, workEndpoint } from '../core/call';
import type { BridgeEndpoint } from '../core/registry';

const cloudDeviceId = z.string().describe('The id of the machine in the cloud');
const ofDevice = z.object({ deviceId: cloudDeviceId });
/**
 * Extending it for setWifi makes a new schema and leaves this one as it is. Without a password,
 * setWifi gets undefined as its second argument.
 */
const ofNetwork = z.object({ wifiName: z.string() });

/** Each command returns at once. Its result is pushed later. */
function command<Request extends z.ZodType = z.ZodVoid>(
  url: string,
  method: keyof ConfigWifiService,
  description: string,
  request?: Request,
  args?: (payload: z.output<Request>) => unknown[],
): BridgeEndpoint {
  // The target is handed over uncalled, so building the table needs no service yet. Since method
  // is a key of ConfigWifiService, a misspelled name fails to compile.
  return callEndpoint({ url: `ble/${url}`, description, request, target: requireConfigWifi, method, args });
}

/** The Bluetooth set-up of a new machine on the native screens. */
export const bleEndpoints: BridgeEndpoint[] = [
  command('initViewModel', 'initBleViewModel', 'Begins to push the state of the set-up'),
  command('checkPermission', 'checkPermission', 'Reads what the phone allows; to be called before a connect'),
  command('scanDevice', 'scanDevice', 'Looks for Bluetooth devices until it is stopped'),
  command('stopScanDevice', 'stopScanDevice', 'Ends the search'),
  command(
    'connectDevice',
    'connectDevice',
    'Links the phone to a device that was found',
    z.object({ uuid: z.string(), name: z.string() }),
    ({ uuid, name }) => [uuid, name],
  ),
  command('disconnectDevice', 'disconnectDevice', 'Ends the link and forgets the state of the set-up'),
  command(
    'sendDisconnectCommand',
    'sendBleDisconnectCommand',
    'Lets the machine leave its pairing mode; answers when the link may end, after 2 s at the latest',
  ),
  command('startConfigWifi', 'startBleConfigWifi', 'Agrees on keys with the machine'),
  command('getWifiList', 'getWifiList', 'Lets the machine list the networks that it sees'),
  command(
    'setWifi',
    'setWifi',
    'Brings the machine onto a network; one without a password needs none',
    ofNetwork.extend({ password: z.string().optional() }),
    ({ wifiName, password }) => [wifiName, password],
  ),
  command('bindDevice', 'bindDevice', 'Binds the machine to the signed-in account'),
  command(
    'refreshDeviceToken',
    'refreshDeviceToken',
    'Lets a bound machine issue a new permanent token',
    ofDevice,
    ({ deviceId }) => [deviceId],
  ),
  workEndpoint({
    url: 'ble/unBindDevice',
    description:
      'Takes a machine out of the account, unless it is being updated, or it or the current one is processing',
    request: ofDevice,
    async run({ deviceId }) {
      // May find nothing, for instance when no extension belongs to this cloud id. The steps below
      // have to cope with undefined.
      const leaving = findExtByAccountId(deviceId);
      // The set keeps a machine that is both current and leaving from being checked twice. The
      // checks run one after the other, and the first that fails ends the whole call.
      for (const ext of new Set([requireExtService().ext(), leaving])) await assertRemovable(ext);
      // Concerns the leaving machine alone; an update of the current one is not looked at here.
      assertNotUpdating(leaving);
      // Fetched after the local checks, and used for both the question and the unbinding. A
      // leaving machine that is connected here is not asked about, as assertRemovable has already
      // judged it; one that is unknown or not connected is.
      const configWifi = requireConfigWifi();
      // Another phone may be using the machine. It would lose its connection, and could no longer stop the job.
      if (!leaving?.connected && (await configWifi.isAtWork(deviceId))) failAsBusy();
      // Not awaited: the null below tells that the unbinding was started, not that it worked.
      configWifi.unBindDevice(deviceId);
      return null;
    },
  }),
  command('getBindDeviceList', 'getBindDeviceList', 'Reads the machines of the account'),
  command('openGpsSettings', 'openGpsServiceSettingsPage', "Opens the phone's location settings"),
  command('openBluetoothSettings', 'openBluetoothSettingsPage', "Opens the phone's Bluetooth settings"),
  command('openAppPermissionSettings', 'openAppPermissionSettingsPage', "Opens the app's permissions"),
  command(
    'resetState',
    'resetState',
    'Ends whatever is going on in the set-up',
    z.object({ isNeedResetPermission: z.boolean().default(true) }),
    ({ isNeedResetPermission }) => [isNeedResetPermission],
  ),
  command(
    'getRememberPassword',
    'getRememberPassword',
    'Looks up whether the password of a network is remembered',
    ofNetwork,
    ({ wifiName }) => [wifiName],
  ),
  command(
    'setRememberPassword',
    'setRememberPassword',
    'Whether the next password is to be remembered',
    z.object({ rememberPassword: z.boolean() }),
    ({ rememberPassword }) => [rememberPassword],
  ),
];
