import type { PlainRecord } from '@/common/records';
import type { CloudReportInfo } from '../../cloud-reports/cloud-frames';
import type { HeadInfo } from '../heads';

/** What is known of a Gavro beside what is known of every machine. */
export type Cm420Info = CloudReportInfo & {
  /** As the machine keeps it; speeds in tenths of a percent. */
  config?: PlainRecord;
  workingInfo?: PlainRecord;
  laserHeadInfo?: HeadInfo;
  /** True while it is open. */
  lidState?: boolean;
  /** True while it is missing. */
  palletState?: boolean;
  wlan?: unknown;
  ble?: unknown;
  language?: string;
  temperatureUnit?: string;
  /** Of the material, in mm. */
  thickness?: number;
  /** By which the machine knows itself; `deviceId` is that of the cloud. */
  machineDeviceId?: unknown;
  /** A picture of the bed is on its way. */
  cameraLoading?: boolean;
};

export interface RunningStatus {
  state?: string;
  motion_status?: boolean;
  homing_status?: boolean;
}
