import type { UvPrinter } from '../uv-printer';

/** A task that can be cancelled while it runs. */
export interface RunningTask {
  readonly isCancelled: boolean;
  readonly isDisposed: boolean;
}

/** The phone's copy of the sensor's calibration. */
export interface SensorCalibration {
  exists(): Promise<boolean>;
  loadFromBlob(blob: Blob): Promise<void>;
  generateDefault(): Promise<void>;
}

export type MotionPrinter = UvPrinter & { readonly calibDataManager?: SensorCalibration };
