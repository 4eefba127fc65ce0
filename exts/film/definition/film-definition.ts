import type { ExtDefinition } from '@/ext-framework/contract/definition';
import type { ReportMap } from '@/ext-framework/core/reports/report-map';
import type { RipDialect } from '../rip-files/rip-dialect';
import type { FilmBoards } from './boards';

/** The definition of one film printer model: everything in which the models differ. */
export interface FilmDefinition extends ExtDefinition<never> {
  versionId: string;
  /** Its table of alarms. */
  socketInfo: ReportMap<unknown>;
  boards: FilmBoards;
  /** The parameters that its raster image processor expects. */
  rip: RipDialect;
  /** How long a job may take on its way to the printer, in milliseconds. */
  uploadMs: number;
  /** Its texts lie below this key. */
  textKey: string;
  /** Looks for the first calibration after each check for firmware, also when native screens surround the page. */
  looksForFirstCalibration: boolean;
  logName: string;
  smartComposingMode: string;
}
