import type { DeviceGcodeConfig, GcodeTemplates } from '../../device-config';

export interface MarrelTemplates extends GcodeTemplates {
  /** Comments in the head that tell how the job was set up. */
  gWorkInfo: string;
  /** The lines around the elements of a job on a measured surface. */
  curveHead: string;
  curveTail: string;
  /** A whole program of such a job, around its moves. */
  curveVector: string;
}

/** Heights are in mm. */
export interface MarrelGcodeConfig extends DeviceGcodeConfig {
  readonly templates: MarrelTemplates;
  readonly Z_MAX: number;
  readonly MAX_THICKNESS_UP_FLOOR: number;
  readonly SAFE_DISTANT: number;
}

export interface HalvikGcodeConfig extends DeviceGcodeConfig {
  readonly Z_MAX: number;
}
