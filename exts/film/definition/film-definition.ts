import type { ExtDefinition } from '@/ext-framework/contract/definition';
import type { ReportMap } from '@/ext-framework/core/reports/report-map';
import type { RipDialect } from '../rip-files/rip-dialect';
import type { FilmBoards } from './boards';

/** The record of one film printer: everything in which the models differ. */
export interface FilmDefinition extends ExtDefinition<never> {
  versionId: string;
  /** Its alarms. */
  socketInfo: ReportMap<unknown>;
  boards: FilmBoards;
  /** What its raster image processor is told, and how. */
  rip: RipDialect;
  /** How long a job may take on its way to the printer, in milliseconds. */
  uploadMs: number;
  /** Its texts lie below this key. */
  textKey: string;
  /** After each look for firmware, also when native screens surround the page. */
  looksForFirstCalibration: boolean;
  logName: string;
  smartComposingMode: string;
}
