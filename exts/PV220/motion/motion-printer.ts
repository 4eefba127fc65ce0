import type { UvPrinter } from '../uv-printer';

/** What can be ended while it runs. */
export interface RunningTask {
  readonly isCancelled: boolean;
  readonly isDisposed: boolean;
}

/** Where the sensor's calibration is kept on the phone. */
export interface SensorCalibration {
  exists(): Promise<boolean>;
  loadFromBlob(blob: Blob): Promise<void>;
  generateDefault(): Promise<void>;
}

export type MotionPrinter = UvPrinter & { readonly calibDataManager?: SensorCalibration };
