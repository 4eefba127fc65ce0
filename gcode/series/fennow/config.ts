import type { DeviceGcodeConfig, GcodeTemplates } from '../../device-config';

export interface FennowTemplates extends GcodeTemplates {
  knifeHead: string;
  knifeTail: string;
}

/** Lengths are in mm. */
export interface FennowGcodeConfig extends DeviceGcodeConfig {
  readonly templates: FennowTemplates;
  readonly Z_MAX: number;
  readonly MAX_THICKNESS_UP_FLOOR: number;
  /** The distance from the laser to the knife, for machines that were not measured. */
  readonly KNIFE_OFFSET: { readonly x: number; readonly y: number };

  // How the knife turns at corners and closes its outlines.
  readonly ANGLE_OFFSET: number;
  readonly CLOSE_OFFSET: number;
  readonly ANGLE_THRESHOLD: number;
}
