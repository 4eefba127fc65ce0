/**
 * What a connector and its extension know of a device. The record is open: every model adds what its
 * machine reports.
 */
export interface DeviceInfo {
  extId?: string;
  deviceCode?: string;
  /** The name that the device reports. */
  name?: string;
  deviceName?: string;
  version?: string;
  snCode?: string;
  sn?: string;
  mac?: string;
  /** Watts; of a machine with several light sources one number for each. */
  power?: number | readonly number[];
  machineType?: string;
  machineSubType?: string;
  firmware?: Record<string, string>;

  /** Id of the device in the cloud. */
  deviceId?: string;
  id?: string;
  ip?: string;
  usbIp?: string;
  ethIp?: string;
  /** The address in use. */
  connectIdentity?: string;
  isLocalOnline?: boolean;

  connected?: boolean;
  localConnected?: boolean;
  cloudConnected?: boolean;
  /** A machine state or the device's raw status word. */
  currentStatus?: string;
  taskId?: string;
  resetInterrupt?: boolean;
  resetInterruptReason?: string | number;
  cover?: string;

  [field: string]: unknown;
}
