import type { ConfigWifiClient } from '@/main/services/native/config-wifi';
import type { DeviceCloud } from '../../auth/device-cloud';
import type { BoundDeviceNotices } from './bound-device-notices';
import type { PhoneSettings } from './readiness';
import type { RememberedPasswords } from './remembered-passwords';
import type {
  ConfigWifiStep,
  ProvisioningEffects,
  ProvisioningState,
  SetWifiStep,
  WifiNetwork,
} from './run-state';

/** What the set-up of a machine needs from the phone, the cloud and the signed-in user. */
export interface ProvisioningServices {
  link: Pick<
    ConfigWifiClient,
    | 'scanBlueToothDevice'
    | 'stopScanBlueToothDevice'
    | 'connectBlueToothDevice'
    | 'disconnectBlueToothDevice'
    | 'sendBlueToothData'
    | 'didDiscoverDeviceHandler'
    | 'didReceiveDataHandler'
    | 'connectStatusChangeHandler'
  >;
  phone: PhoneSettings;
  passwords: RememberedPasswords;
  cloud: DeviceCloud;
  notices: BoundDeviceNotices;
  getUserId(): string | undefined;
  saveToken(userId: string, deviceId: string, token: string): Promise<void>;
  uploadCloudToken(token: { sn: string; deviceId: string; permanentToken: string }): Promise<boolean>;
  /** Asks the native app for a new login. */
  notifyLoginExpired(): Promise<void>;
  logout(): void;
  translate(key: string): string;
}

/** The set-up of one machine, shared by the parts that take care of it. */
export interface ProvisioningRun {
  readonly services: ProvisioningServices;
  /** Whether the native screens control the run, instead of the popup on the page. */
  readonly isKwsService: boolean;
  readonly uiState: Readonly<ProvisioningState>;
  currentConfigWifiStep: ConfigWifiStep;
  updateState(changes: Partial<ProvisioningState>): void;
  sendEffect(effects: Partial<ProvisioningEffects>): void;
  /** A text for an effect: the native screens need it translated, the popup translates the key itself. */
  describe(key: string): string;
}

/** What a machine reports while it is set up, in either dialect. */
export interface MachineReports {
  onNetworks(networks: WifiNetwork[]): void;
  onNetworksEnd(): void;
  /** Without a next step the machine is on its network. */
  onWifiStep(step: SetWifiStep, next?: SetWifiStep): void;
  onWifiFailed(step: SetWifiStep, code: string): void;
}

/** The protocol of one kind of firmware. */
export interface Dialect {
  /** How long the machine may take to list its networks. */
  readonly wifiListTimeout: number;
  /** Whether the machine reports the end of its list. If it does, a list without an end is a failure. */
  readonly isListEndReported: boolean;
  receive(chunk: readonly number[]): void;
  requestWifiList(): void;
  /** Takes encoded texts; an open network has no password. */
  sendWifi(name: string, password: string): void;
  sendBindCode(code: string): void;
}
