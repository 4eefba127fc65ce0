import { nameSet, type ValueOf } from '@/common/value-set';

export const BleConnectStatus = nameSet('CONNECTING', 'CONNECTED', 'DISCONNECTED');
export type BleConnectStatus = ValueOf<typeof BleConnectStatus>;

/** The step of a run. Replies of current firmware only count in their step. */
export const ConfigWifiStep = {
  DEFAULT: 'default',
  SCAN_BLE: 'scanBle',
  CONNECT_BLE: 'connectBle',
  CONFIG_REQUEST: 'configRequest',
  GET_WIFI_LIST: 'getWifiList',
  BIND_WIFI: 'bindWifi',
  BIND_ACCOUNT: 'bindAccount',
} as const;
export type ConfigWifiStep = ValueOf<typeof ConfigWifiStep>;

/** The steps by which a machine gets onto its network, in this order. */
export const SetWifiStep = {
  /** The machine has accepted the password and joined the Wi-Fi. */
  SET_WIFI_INFO: 'setWifiInfo',
  CONNECT_ROUTER: 'connectRouter',
  CONNECT_NETWORK: 'connectNetwork',
} as const;
export type SetWifiStep = ValueOf<typeof SetWifiStep>;

/** A Bluetooth device as the phone reports it. */
export interface BleDevice {
  name?: string;
  uuid: string;
  rssi?: number;
}

export interface WifiNetwork {
  name: string;
  /** The text that the machine sends. */
  signal: string;
  encrypted?: string;
}

/** A machine of the account. */
export interface BindDevice {
  id: number;
  sn: string;
  isOnline: boolean;
  deviceCode: string;
  deviceName: string;
  domain: string;
  attribute: string;
}

export interface ProvisioningError {
  code: string;
  desc: string;
}

export type TokenOutcome = 'saved' | 'skipped' | 'timeout' | 'failed';

/** What the phone allows. */
export interface Readiness {
  isGpsOn: boolean;
  isBluetoothOpen: boolean;
  hasLocationPermission: boolean;
  hasBluetoothPermission: boolean;
}

export interface ProvisioningState extends Readiness {
  isScanning: boolean;
  isScanAndConnectDevice: boolean;
  /** In the order of their discovery. */
  deviceList: readonly BleDevice[];
  /** Only machines with older firmware report it. */
  connectedDeviceSn: string | undefined;
  connectStatus: BleConnectStatus;
  isGettingWifiList: boolean;
  wifiList: readonly WifiNetwork[];
  isSettingWifi: boolean;
  isBindingDevice: boolean;
  bindDeviceList: readonly BindDevice[];
  /** The step that the machine is expected to report next. */
  currentSetWifiStep: SetWifiStep;
  /** Whether the machine has older firmware; undefined until it has sent something. */
  isOldDevice: boolean | undefined;
}

export interface ProvisioningEffects {
  waitScanBleTimeOut: object;
  hasFoundDevice: object;
  connectSuccess: object;
  connectFailed: ProvisioningError;
  startBleConfigWifiFinish: object;
  setWifiSuccess: { currentSetWifiStep: SetWifiStep };
  setWifiFailed: { currentSetWifiStep: SetWifiStep; error: ProvisioningError };
  bindSuccess: object;
  bindFailed: ProvisioningError;
  tokenInitSettled: { outcome: TokenOutcome };
  unBindSuccess: { deviceId: string };
  unBindFailed: ProvisioningError;
  getBindDeviceListFailed: ProvisioningError;
  logout: object;
  getRememberPasswordSuccess: { rememberPassword: boolean };
  getLastPasswordSuccess: { password: string };
}

export const initialReadiness = (): Readiness => ({
  isGpsOn: false,
  isBluetoothOpen: false,
  hasLocationPermission: false,
  hasBluetoothPermission: false,
});

export const initialRun = (): Omit<ProvisioningState, keyof Readiness> => ({
  isScanning: false,
  isScanAndConnectDevice: false,
  deviceList: [],
  connectedDeviceSn: undefined,
  connectStatus: BleConnectStatus.DISCONNECTED,
  isGettingWifiList: false,
  wifiList: [],
  isSettingWifi: false,
  isBindingDevice: false,
  bindDeviceList: [],
  currentSetWifiStep: SetWifiStep.SET_WIFI_INFO,
  isOldDevice: undefined,
});
