import type { DeviceGcodeConfig, SeriesProcessConfig } from '../../device-config';
import type { Point } from './anchor-point';

export interface CalderGcodeConfig extends DeviceGcodeConfig {
  readonly process: SeriesProcessConfig & {
    /** From the laser to the red cross in mm, by the laser's power. */
    powerMapOffset: Partial<Record<number, Point>>;
  };
}
