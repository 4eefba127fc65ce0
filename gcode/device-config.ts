import type { JobProcessConfig } from './job/note';
import type { ProcessingArea } from './job/types';

export interface ProcessingAreaTable {
  /** For the modes that have no entry in `data`. */
  base: ProcessingArea;
  data: (ProcessingArea & { key: string })[];
}

/** Texts in the grammar of `compileTemplate`. */
export interface GcodeTemplates {
  gCodeHead: string;
  gCodeTail: string;
  bitmapHead: string;
  bitmapTail: string;
  vectorHead: string;
  vectorTail: string;
}

/** What every manifest starts from. */
export interface BuildParams {
  delta: number;
  neg_sign: number;
  swap_xy: number;
  enableRelative?: boolean;
  /** mm/s² */
  accel: number | AccelByPower;
  /** The head needs room beyond an element to reach its speed. */
  overScanRequired: boolean;
  rollerMultiple: number;
}

/** The key is the laser's power in watts. */
export interface AccelByPower {
  defaultValue: number;
  list: readonly { key: number; value: number }[];
}

export interface SeriesProcessConfig extends JobProcessConfig {
  buildParams: BuildParams;
}

/** What programs depend on, model by model; every series adds its own. The records are never changed. */
export interface DeviceGcodeConfig {
  readonly area: ProcessingAreaTable;
  readonly process: SeriesProcessConfig;
  readonly templates: GcodeTemplates;
}
