import { contentIdPair } from '@/ext-framework/firmware/content-ids';
import { filmExceptionTable } from '../film/alarms/alarm-table';
import { filmBaseDefinition } from '../film/definition/base-definition';
import { pv230Boards } from '../film/definition/boards';
import type { FilmDefinition } from '../film/definition/film-definition';
import { pv230Rip } from '../film/rip-files/rip-dialect';

export const pv230Definition: FilmDefinition = {
  ...filmBaseDefinition,
  id: 'PV230',
  productID: 'PV230',
  versionId: '102',
  extContentId: contentIdPair('velmora-plus-ext'),
  firmwareContentId: contentIdPair('velmora-plus-firmware'),
  boards: pv230Boards,
  socketInfo: filmExceptionTable,
  rip: pv230Rip,
  uploadMs: 60_000,
  textKey: 't7k_app.pv230',
  looksForFirstCalibration: true,
  logName: 'vyx_pv230_log',
  passthroughLink: 'linkDongle',
};
