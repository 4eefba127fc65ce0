import type { PlainRecord } from '@/common/records';
import type { CloudReportInfo } from '../../cloud-reports/cloud-frames';
import type { HeadInfo } from '../heads';

/** What is known of a Gavro, in addition to what is known of every machine. */
export type Cm420Info = CloudReportInfo & {
  /** The settings in the machine's own form; speeds in tenths of a percent. */
  config?: PlainRecord;
  workingInfo?: PlainRecord;
  laserHeadInfo?: HeadInfo;
  /** True while the lid is open. */
  lidState?: boolean;
  /** True while the pallet is missing. */
  palletState?: boolean;
  wlan?: unknown;
  ble?: unknown;
  language?: string;
  temperatureUnit?: string;
  /** The thickness of the material, in mm. */
  thickness?: number;
  /** The id that the machine itself uses; `deviceId` is the cloud's. */
  machineDeviceId?: unknown;
  /** A picture of the bed is on its way. */
  cameraLoading?: boolean;
};

export interface RunningStatus {
  state?: string;
  motion_status?: boolean;
  homing_status?: boolean;
}
