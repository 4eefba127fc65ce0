import type { DeviceGcodeConfig, GcodeTemplates, SeriesProcessConfig } from '../../device-config';
import type { AirAssistConfig } from '../../job/accessories';
import type { BacklashRow } from '../../job/element-values';

export interface BriselTemplates extends GcodeTemplates {
  /** The lines around the elements of a job on a measured surface. */
  curveHead: string;
  curveTail: string;
  /** A whole program of such a job, around its moves. */
  curveVector: string;
}

/** Where parts of a laser head stand in it, in mm. */
export interface LaserHeadPosition {
  /** Of the laser module, in watts. */
  power: number;
  LASER_FOCUS: { x: number; y: number; z: number };
  RED_CROSS: { x: number; y: number };
  OV_TOUCH: { x: number; y: number; z: number };
}

export interface BriselGcodeConfig extends DeviceGcodeConfig, AirAssistConfig {
  readonly process: SeriesProcessConfig & {
    /** The play of the drive with a laser module of that power. */
    backlash(power: unknown): readonly BacklashRow[];
  };
  readonly templates: BriselTemplates;
  /** Powers of lasers without air assist, whose power does not follow the speed. */
  readonly LOW_POWER_LASER_LIST: readonly number[];
  readonly Z_MAX: number;
  readonly SAFE_DISTANT: number;
  /** mm/s², by the machine's setting. */
  readonly X_ACCELERATION: { readonly OFF: number; readonly ON: number };
  readonly POSITION_IN_LASER_HEAD: readonly LaserHeadPosition[];
}
