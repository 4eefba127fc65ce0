import type { PurifierRecord } from '../accessories/accessory-service';
import type { PackageVersion } from '../firmware/package-versions';
import type { UpdateStatus } from '../firmware/update-run';
import type { ReportedState } from './machine-state';

/**
 * What connectors and extensions know of every device. A line of machines adds its own fields: see `LaserInfo`.
 * It is no interface, as generators take it for a plain record.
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
  /** Watts; of a machine with several light sources one number for each. */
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
  /** The mode of machines that tell it beside their state. */
  curStatus?: string;
  deviceBusyState?: { busyDescription?: string };
  /** What the cloud last heard of its state. */
  status?: object;
  isInProcessing?: boolean;
  taskId?: string;
  /** When the last job has ended. */
  lastProcessingTime?: number;
  resetInterrupt?: boolean;
  resetInterruptReason?: string | number;
  cover?: string;
  /** The guide has been shown. */
  firstCustomPositioningGuide?: boolean;
  flameLevelHLSelect?: number;

  // Firmware.
  /** The machine's own package and those of its accessories. */
  accessoriesFirmware?: PackageVersion[] | PackageVersion;
  shouldUpdate?: boolean;
  forceUpdate?: boolean;
  deviceFirmware?: { forceUpdate: boolean };
  fmUpdateStatus?: UpdateStatus;
  /** When the user has put the update off. */
  confirmFirmwareRemindLaterTime?: number;

  // Accessories; nothing when one has left.
  PURIFIER_INFO_KEY?: PurifierRecord | null;
  FAN_INFO_KEY?: Record<string, unknown> | null;
  /** How long the purifier goes on after a job, in seconds. */
  purifierTimeout?: number;
  defaultPurifierGear?: number;
};
