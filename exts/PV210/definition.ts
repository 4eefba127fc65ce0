/*
 * Defines the PV210 as a variation of the shared film printer definition, with its own ids,
 * boards, exception table and RIP dialect.
 */
import { contentIdPair } from '@/ext-framework/firmware/content-ids';
import { pv210ExceptionTable } from '../film/alarms/alarm-table';
import { filmBaseDefinition } from '../film/definition/base-definition';
import { pv210Boards } from '../film/definition/boards';
import type { FilmDefinition } from '../film/definition/film-definition';
import { pv210Rip } from '../film/rip-files/rip-dialect';

/**
 * The base is spread first, so the fields below replace its values. An upload may take 600,000 ms,
 * which is ten minutes.
 */
export const pv210Definition: FilmDefinition = {
  ...filmBaseDefinition,
  id: 'PV210',
  productID: 'PV210',
  versionId: '100',
  extContentId: contentIdPair('velmora-ext'),
  firmwareContentId: contentIdPair('velmora-firmware'),
  boards: pv210Boards,
  socketInfo: pv210ExceptionTable,
  rip: pv210Rip,
  uploadMs: 600_000,
  textKey: 't7k_app.pv210',
  looksForFirstCalibration: false,
  logName: 'vyx_pv210_log',
  ignoresLostConnection: true,
};
