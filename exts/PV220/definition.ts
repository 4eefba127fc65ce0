/*
 * Describes the PV220 to the ext framework in one constant: its identity, firmware content ids,
 * work areas, API table, canvas plugins and help pages. The areas are built from the limits of the
 * model when the module is loaded, so a new size belongs there and not here.
 */
import { accessoryExceptions } from '@/ext-framework/accessories/accessory-exceptions';
import type { ExtDefinition, WorkArea } from '@/ext-framework/contract/definition';
import type { ProcessMode } from '@/ext-framework/contract/processing';
import { contentIdPair } from '@/ext-framework/firmware/content-ids';
import { printerHelp } from '../film/installation';
import { pv210CommonRes } from '../film/pictures/film-pictures';
import { uvDeviceApiTable } from './api/table';
import { uvCanvasPlugins } from './canvas/print-area';
import type { UvPrinterExt } from './device/uv-printer-ext';
import { ROTARY_FRAME_HEIGHT, ROTARY_FRAME_WIDTH, UV_FRAME_HEIGHT, UV_FRAME_WIDTH } from './model/limits';

const frame: WorkArea = { width: UV_FRAME_WIDTH, height: UV_FRAME_HEIGHT, angle: 0 };
const rotary: WorkArea = { width: ROTARY_FRAME_WIDTH, height: ROTARY_FRAME_HEIGHT, angle: 0 };
/**
 * These modes share the flat frame. Each gets its own entry in processingArea, and the rotary
 * attachment adds one with its own size, which makes five.
 */
const flatModes: ProcessMode[] = ['UV_PRINT', 'DTF_PRINT', 'DTG_PRINT', 'ROLL_MATERIAL'];

/**
 * Both protocols use the same table, so a change to it reaches network and networkNew alike.
 * deviceExceptions is a copy, so an entry added here stays out of the shared accessoryExceptions.
 */
export const pv220Definition: ExtDefinition<UvPrinterExt> = {
  id: 'PV220',
  name: 'PV220',
  version: '1.0.0',
  productID: 'PV220',
  machineType: 'PRINT',
  cover: pv210CommonRes.cover,
  extContentId: contentIdPair('pv220-ext'),
  firmwareContentId: contentIdPair('pv220-firmware'),
  canUseSocket: true,
  showUndetectedPower: false,
  runsOwnUpdate: true,
  useAccessoryPlatformApi: true,
  deviceExceptions: { ...accessoryExceptions },

  processingArea: {
    base: frame,
    data: [...flatModes.map((key) => ({ key, ...frame })), { key: 'ROTATE_ATTACHMENT', ...rotary }],
  },
  protocols: { network: uvDeviceApiTable, networkNew: uvDeviceApiTable },
  canvasPluginMap: uvCanvasPlugins,
  process: { walkBorder: {} },
  modeMsgTip: {},
  supportUrls: {
    firmware: printerHelp('/doc/PV220/firmware'),
    faqUrl: printerHelp('/doc/PV220/alarms'),
    guide: printerHelp(''),
    updateLog: printerHelp('/doc/PV220/notes'),
  },
};
