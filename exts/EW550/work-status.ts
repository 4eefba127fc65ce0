import type { CloudStatus } from '../cloud-reports/cloud-frames';

export type Ew550WorkStatus =
  | 'P_UPGRADE'
  | 'P_SLEEP'
  | 'P_IDLE'
  | 'P_WORKING'
  | 'P_BOOT'
  | 'P_ERROR'
  /** A calibration runs. */
  | 'P_TESTING';

export interface Ew550Status extends CloudStatus {
  workStatus?: Ew550WorkStatus;
}
