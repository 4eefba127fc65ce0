import type { JobProcessConfig } from './job/note';
import type { ProcessingArea } from './job/types';

export interface ProcessingAreaTable {
  /** For the modes without an entry. */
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

/** What programs depend on, model by model; every series adds its own. The records are never changed. */
export interface DeviceGcodeConfig {
  readonly area: ProcessingAreaTable;
  readonly process: JobProcessConfig;
  readonly templates: GcodeTemplates;
}
