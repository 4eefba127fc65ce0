import { accessoryExceptions } from '@/ext-framework/accessories/accessory-exceptions';
import { filmHttpApis } from '../api/http-apis';
import { filmMcodeApis } from '../api/mcode-apis';
import { filmNewProtocolApis } from '../api/new-protocol-apis';
import { filmCanvasPlugins } from '../canvas/page-margins';
import { printerHelp } from '../installation';
import { pv210CommonRes } from '../pictures/film-pictures';
import { FRAME } from '../tables/print-defaults';
import type { FilmDefinition } from './film-definition';

const AREA = { ...FRAME, angle: 0 };

/** What the film printers have in common. */
export const filmBaseDefinition = {
  name: 'Velmora',
  version: '1.2.3',
  machineType: 'PRINT',
  cover: pv210CommonRes.cover,
  canUseSocket: true,
  showUndetectedPower: false,
  runsOwnUpdate: true,
  deviceExceptions: { ...accessoryExceptions },
  protocols: { network: filmHttpApis, networkNew: filmNewProtocolApis, serial: filmMcodeApis },
  smartComposingMode: 'speed',

  processingArea: { base: AREA, data: [{ key: 'LASER_PLANE', ...AREA }] },
  process: { walkBorder: {} },
  canvasPluginMap: filmCanvasPlugins,
  modeMsgTip: {},
  supportUrls: {
    firmware: printerHelp('/doc/Velmora/firmware'),
    faqUrl: printerHelp('/doc/calderpro/lower-machine-error'),
    laserFaq: printerHelp('/doc/calderpro/unrecognized-laser-head'),
    material: printerHelp('/doc/calderpro/referance-parameter'),
    guide: printerHelp(''),
    updateLog: printerHelp('/doc/Velmora/notes'),
  },

  /** Accessories are reached through the printer's motion board, unless the model sets another link. */
  usePassthrough: true,
} satisfies Partial<FilmDefinition>;
