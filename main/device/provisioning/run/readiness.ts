import { failureRecord } from '@/common/failure-text';
import { createLogger } from '@/main/bridge/logger';
import type { AppClient } from '@/main/services/native/app';
import type { BluetoothPermission } from '@/main/services/native/bluetooth';
import type { PermissionClient } from '@/main/services/native/wifi';
import type { Readiness } from './run-state';

const logger = createLogger('[蓝牙-wifi-绑定设备]');

interface BluetoothSwitch {
  isOpenBluetooth(): Promise<boolean>;
  isGrantedBluetoothPermission(): Promise<BluetoothPermission>;
  grantBluetoothPermission(): Promise<unknown>;
  openBluetoothSettingsPage(): unknown;
}

/** The parts of the phone that a search for machines depends on. */
export interface PhoneSettings {
  isAndroid(): boolean;
  app: Pick<InstanceType<typeof AppClient>, 'getOsVersion'>;
  permission: Pick<
    InstanceType<typeof PermissionClient>,
    | 'isLocationOpen'
    | 'isGrantedLocationPermission'
    | 'isAccuracyLocationOpen'
    | 'grantLocationPermission'
    | 'openLocationPage'
    | 'openAppPermissionPage'
  >;
  /** Each platform has its own client for these. */
  bluetooth(): BluetoothSwitch;
}

/** From this API level on, Android finds Bluetooth devices without the location. */
const ANDROID_12 = 31;
const NOT_ASKED = -1;
const GRANTED = 0;

async function hasLocation({ permission, isAndroid }: PhoneSettings): Promise<boolean> {
  const isPrecise = async () => isAndroid() || (await permission.isAccuracyLocationOpen());
  if ((await permission.isGrantedLocationPermission()) && (await isPrecise())) return true;
  return (await permission.grantLocationPermission()) && (await isPrecise());
}

async function hasBluetooth(bluetooth: BluetoothSwitch): Promise<boolean> {
  const answer = await bluetooth.isGrantedBluetoothPermission();
  if (answer === NOT_ASKED) return (await bluetooth.grantBluetoothPermission()) === true;
  return answer === GRANTED;
}

/** If the phone doesn't answer, the answer is no, whatever it was the last time. */
async function holds(question: () => Promise<unknown>): Promise<boolean> {
  try {
    return Boolean(await question());
  } catch (error) {
    logger.error('the phone does not tell whether it is ready', failureRecord(error));
    return false;
  }
}

/** In the order in which the user is asked for them. */
const LACKS = [
  ['isGpsOn', 't7k_app.gps_not_enabled'],
  ['isBluetoothOpen', 't7k_app.bluetooth_not_open'],
  ['hasLocationPermission', 't7k_app.location_not_enabled'],
  ['hasBluetoothPermission', 't7k_app.bluetooth_access_not'],
] as const;

/** The text for the first thing that the phone lacks; undefined if it is ready. */
export const lackText = (found: Readiness) => LACKS.find(([name]) => !found[name])?.[1];

export const isReady = (found: Readiness) => lackText(found) === undefined;

/** Asks the user for permissions that he was never asked for. */
export async function checkBlePermissions(phone: PhoneSettings): Promise<Readiness> {
  const needsNoLocation =
    phone.isAndroid() && (await holds(async () => Number(await phone.app.getOsVersion()) >= ANDROID_12));
  const bluetooth = phone.bluetooth();
  return {
    isGpsOn: needsNoLocation || (await holds(() => phone.permission.isLocationOpen())),
    hasLocationPermission: needsNoLocation || (await holds(() => hasLocation(phone))),
    isBluetoothOpen: await holds(() => bluetooth.isOpenBluetooth()),
    hasBluetoothPermission: await holds(() => hasBluetooth(bluetooth)),
  };
}
