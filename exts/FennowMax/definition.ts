/*
 * Describes the machine to the framework in one constant: its ids, bed, speed limits, protocols,
 * error table and help links. Nearly all of it is plain data fixed at load, while a few small
 * functions build repeated entries or answer by laser power. The process settings and templates
 * also give the interface its types, so a change to their shape changes what users of the
 * definition can read.
 */
import { accessoryExceptions } from '@/ext-framework/accessories/accessory-exceptions';
import type { ExtDefinition } from '@/ext-framework/contract/definition';
import type { ProcessingType } from '@/ext-framework/contract/processing';
import { contentIdPair } from '@/ext-framework/firmware/content-ids';
import type { BacklashRow } from '@/gcode/job/element-values';
import { drawMachine } from '../laser/pictures/draw-machine';
import { network } from './api/network';
import { networkNew } from './api/network-new';
import { canvasPluginMap } from './canvas/plugin-map';
import type { FennowMaxExt } from './device/fennow-max-ext';
import { deviceExceptions } from './device-errors';
import { templates } from './job/templates';
import { resolveSupportLink } from './support-links';

export interface FennowDefinition extends ExtDefinition<FennowMaxExt> {
  /** The machine's instance ids begin with it. */
  deviceCode: string;
  versionId: string;
  priority: number;
  alias: string[];
  connectType: string;
  /**
   * The value set below, 20, is one of the powers for which the backlash function returns rows.
   */
  defaultPower: number;
  /** In bytes. */
  gCodeMaxSize: number;
  templates: typeof templates;
  /**
   * The intersection keeps the general contract and adds the exact shape of the constant below, so
   * its own fields can be read without a cast.
   */
  process: ExtDefinition['process'] & typeof process;
}

/**
 * Shared by the base area and the area of LASER_PLANE, so the two cannot drift apart.
 */
const AREA = { width: 300, height: 300, angle: 0 };
/**
 * The step must divide the top speed evenly: 400 / 50 gives 8 rows, from 0–50 up to 350–400. With
 * a top speed of 420 the length 8.4 would be cut to 8, and the rows would still end at 400.
 */
const SPEED_STEP = 50;
const TOP_SPEED = 400;

/** The drives have no play at any speed. */
const noBacklash: BacklashRow[] = Array.from({ length: TOP_SPEED / SPEED_STEP }, (_, at) => [
  at * SPEED_STEP,
  (at + 1) * SPEED_STEP,
  0,
  0,
]);

/**
 * A frame is drawn as a rectangle with power fixed at 0, and only its speed can be set, from 80 to
 * 180. The default of 100 stands in three places, which must be changed together.
 */
const process = {
  showTotalTime: false,
  walkBorder: {
    default: {
      power: { min: 0, max: 0, enable: false, default: 0 },
      speed: { min: 80, max: 180, enable: true, default: 100 },
      mode: { LASER_PLANE: ['rect'] },
      enableOutline: false,
      enable: true,
      mutative: { LASER_PLANE: true },
    },
    defaultWalkBorderParams: { LASER_PLANE: { power: 0, speed: 100, mode: 'rect' as const } },
    defaultSpeedByMode: { rect: 100 },
  },
  buildParams: {
    delta: 0.1,
    neg_sign: 0,
    swap_xy: 0,
    accel: 2000,
    overScanRequired: true,
    rollerMultiple: 0.6,
  },
  // Each call returns a new object. Its accelerations are independent of the accel in buildParams,
  // so changing one leaves the other as it is.
  timeConfig: () => ({ vectorAccel: 300, bitmapAccel: 700, thresholdAngle: 91 }),
  preview: { extendDirection: {} },
  processingStateMap: {},
  // Powers 5, 10 and 20 get the same array, not a copy, so a caller must not change it. Another
  // power, such as 7, gets an empty list.
  backlash: (power: number) => ([5, 10, 20].includes(power) ? noBacklash : []),
};

/**
 * Builds one speed range that starts at 1: VECTOR_CUTTING with 300 and 16 runs from 1 to 300 and
 * begins at 16. Keep the maximum within TOP_SPEED, where the backlash rows end.
 */
const speed = (type: ProcessingType, max: number, defaultValue: number) => ({
  type,
  min: 1,
  max,
  defaultValue,
  power: [],
});

/**
 * The machine's own errors are spread after those of the accessories, so they win where both have
 * the same key. The size limit comes to 2,147,483,648 bytes.
 */
export const fennowMaxDefinition: FennowDefinition = {
  id: 'FennowMax',
  deviceCode: 'HN690',
  name: 'Fennow Max',
  versionId: '103',
  machineType: 'LASER',
  priority: 4,
  alias: ['Fennow Max'],
  cover: drawMachine({ tint: '#e8a13a' }),
  extContentId: contentIdPair('fennow-max-ext'),
  productID: 'HN690',
  firmwareContentId: contentIdPair('hn690-firmware'),
  canUseSocket: true,
  connectType: 'wifi',
  deviceExceptions: { ...accessoryExceptions, ...deviceExceptions },
  protocols: { network, networkNew },
  processingArea: { base: AREA, data: [{ key: 'LASER_PLANE', ...AREA }] },
  deviceMetaData: {
    speed: {
      LASER_PLANE: [
        speed('VECTOR_ENGRAVING', 300, 20),
        speed('FILL_VECTOR_ENGRAVING', 400, 80),
        speed('VECTOR_CUTTING', 300, 16),
        speed('BITMAP_ENGRAVING', 400, 20),
      ],
    },
  },
  defaultPower: 20,
  countTime: true,
  countTimeModes: ['LASER_PLANE'],
  supportUrls: {
    firmware: resolveSupportLink('doc/fennowm/firmware-fail'),
    faqUrl: resolveSupportLink('doc/fennowm/machine-error'),
    laserFaq: resolveSupportLink('community/FennowM/Module-error'),
    airAssist: resolveSupportLink('community/FennowM/Air-Assist'),
    material: resolveSupportLink('community/FennowM/tips-vinyl'),
    updateLog: resolveSupportLink('doc/ext-FennowM/notes'),
    guide: resolveSupportLink('doc/fennowm/book'),
    photoTransfer: resolveSupportLink('community/FennowM/tips-snapshot-preview-Tutorials'),
  },
  showUndetectedPower: false,
  process,
  templates,
  gCodeMaxSize: 2 * 1024 ** 3,
  modeMsgTip: {},
  canvasPluginMap,
  keepsTaskTimes: true,
  needsFocalLength: true,
  keepsFrameDialog: true,
};
