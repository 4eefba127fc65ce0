import type { PurifierRecord } from '../accessories/accessory-service';
import type { PackageVersion } from '../firmware/package-versions';
import type { UpdateStatus } from '../firmware/update-run';
import type { ReportedState } from './machine-state';

/**
 * The facts that are known of every device. Each line of machines adds its own fields, see `LaserInfo`. This is a type and
 * no interface, so that it can be passed as a plain record.
 */
export type DeviceInfo = {
  extId?: string;
  instanceId?: string;
  deviceCode?: string;
  /** The name that the device reports. */
  name?: string;
  deviceName?: string;
  tagName?: string;
  version?: string;
  snCode?: string;
  sn?: string;
  mac?: string;
  /** In watts. Machines with several light sources have one number for each. */
  power?: number | readonly number[];
  machineType?: string;
  machineSubType?: string;
  firmware?: Record<string, string>;
  /** Hours. */
  workTime?: number;
  standByTime?: number;
  workTimes?: number;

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
  wifiConnect?: boolean;
  currentStatus?: ReportedState;
  /** The mode of machines that report one besides their state. */
  curStatus?: string;
  deviceBusyState?: { busyDescription?: string };
  /** The state that the cloud has last heard of. */
  status?: object;
  isInProcessing?: boolean;
  taskId?: string;
  /** When the last job has ended. */
  lastProcessingTime?: number;
  resetInterrupt?: boolean;
  resetInterruptReason?: string | number;
  cover?: string;
  /** Set when the guide has been shown. */
  firstCustomPositioningGuide?: boolean;
  flameLevelHLSelect?: number;

  // Firmware.
  /** The machine's own package and those of its accessories. */
  accessoriesFirmware?: PackageVersion[] | PackageVersion;
  shouldUpdate?: boolean;
  forceUpdate?: boolean;
  deviceFirmware?: { forceUpdate: boolean };
  fmUpdateStatus?: UpdateStatus;
  /** The time at which the user has postponed the update. */
  confirmFirmwareRemindLaterTime?: number;

  // Accessories. Null for one that was disconnected.
  PURIFIER_INFO_KEY?: PurifierRecord | null;
  FAN_INFO_KEY?: Record<string, unknown> | null;
  /** How long the purifier runs on after a job, in seconds. */
  purifierTimeout?: number;
  defaultPurifierGear?: number;
};
