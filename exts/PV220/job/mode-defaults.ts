/*
 * Keeps a table of fallback print settings by mode and lays a project's own settings over the row
 * of its mode. Two shared sets feed the table: one goes into the UV, rotary and roll rows, the
 * other into the two film rows, and each row adds what is its own. `OpenProject` passes whatever
 * is assigned to its `modeData` through `withModeDefaults`, so its readers get the merged
 * settings.
 */
import { ownEntry, type PlainRecord } from '@/common/records';
import { ParamTemplate, RenderingIntent, WhiteInkLayer } from '../../printer-core/print-choices';
import { StripPosition } from '../../printer-core/side-strips';
import { withTold } from '../../printer-core/told-settings';
import { MeshSize, meshFrameSize } from '../model/hardware';
import {
  FILM_MATERIAL_ID,
  ROTARY_FRAME_HEIGHT,
  ROTARY_FRAME_WIDTH,
  UV_FRAME_HEIGHT,
  UV_FRAME_WIDTH,
} from '../model/limits';
import {
  AutoCutMode,
  CuringDirection,
  HalftoneType,
  InkLayerOrder,
  PaperSetting,
  PrintDirection,
  WhiteShrinkReverse,
} from '../model/print-parameters';
import { STANDARD_RESOLUTION } from '../model/slice-heights';

/**
 * Holds no `material` on purpose of order: the rotary and roll rows write theirs before they
 * spread this set, so a `material` added here would replace their 0, while `UV_PRINT` writes it
 * afterwards and would keep it.
 */
const uvDefaults = {
  direction: PrintDirection.unidirectional,
  curingDirection: CuringDirection.FORWARD,
  curingPower: 50,
  whiteEdgeReduction: 0.05,
  whiteMixChannel: 'VW',
  whiteFixSliceNum: 1,
  renderingIntent: RenderingIntent.PERCEPTION,
  optionalIccFileName: 'default',
  dpiAndPassNum: STANDARD_RESOLUTION,
  isSplit720dpi: true,
  feathering: 100,
  inkSavingMode: 'cmyk',
  paramTemplate: ParamTemplate.NORMAL,
  halfToningType: HalftoneType.BLUE_FLOYD_TYPE,
};

/**
 * Leaves out the precision and `inkMode`, in which the two film rows differ: 360 by 180 for
 * `DTF_PRINT`, 720 by 1200 for `DTG_PRINT`. Values shared with `uvDefaults`, such as `feathering`,
 * are written out again, so a change meant for all modes has to be made in both sets.
 */
const filmDefaults = {
  jumpWhite: false,
  whiteInkAirTime: 0,
  stripDistance: 10,
  isSplit720dpi: true,
  paramTemplate: ParamTemplate.NORMAL,
  halfToningType: HalftoneType.BLUE_FLOYD_TYPE,
  material: FILM_MATERIAL_ID,
  passNum: 6,
  dpiAndPassNum: STANDARD_RESOLUTION,
  whiteInkLayer: WhiteInkLayer.fill,
  imagePrinting: false,
  knifeType: 'frame',
  renderingIntent: RenderingIntent.PERCEPTION,
  optionalIccFileName: 'default',
  feathering: 100,
  whiteInkShrink: 0.05,
  direction: PrintDirection.unidirectional,
  colorOfInkVolume: 1,
  whilehithOfInkVolume: 0.75,
  colorInkLayers: 1,
  whiteInkLayers: 1,
  stripPosition: StripPosition.none,
  frameHeight: UV_FRAME_HEIGHT,
  frameWidth: UV_FRAME_WIDTH,
  frameMarginTop: 0,
  frameMarginRight: 0,
  frameMarginBottom: 0,
  frameMarginLeft: 0,
  papelSetting: PaperSetting.NORMAL,
  meshSize: MeshSize.MESH_SIZE_BIG,
  whiteInkShrinkReverse: WhiteShrinkReverse.NONE,
};

/** The settings of each mode for a project that doesn't tell them. */
export const defaultPrintParams: Readonly<Record<string, Readonly<PlainRecord>>> = {
  UV_PRINT: {
    ...uvDefaults,
    material: 0,
    meshSize: MeshSize.MESH_SIZE_BIG,
    ...meshFrameSize[MeshSize.MESH_SIZE_BIG],
    whiteInkType: 'W',
    highSpeedPrint: false,
    imagePrinting: false,
    zAxisSink: 12,
    zAxisSinkDistant: 0.5,
  },
  ROTATE_ATTACHMENT: {
    material: 0,
    ...uvDefaults,
    whiteInkType: 'W',
    highSpeedPrint: false,
    imagePrinting: false,
    frameWidth: ROTARY_FRAME_WIDTH,
    frameHeight: ROTARY_FRAME_HEIGHT,
  },
  ROLL_MATERIAL: {
    material: 0,
    ...uvDefaults,
    whiteInkType: 'W',
    frameNum: 1,
    imagePrinting: false,
    autoCutMode: AutoCutMode.CUSTOM,
    frameHeight: UV_FRAME_HEIGHT,
    frameWidth: UV_FRAME_WIDTH,
  },
  DTF_PRINT: { ...filmDefaults, xPrecision: 360, yPrecision: 180, inkMode: InkLayerOrder.COLOR_WHITE },
  DTG_PRINT: { ...filmDefaults, xPrecision: 720, yPrecision: 1200, inkMode: InkLayerOrder.COLOR },
};

/**
 * The project's settings on top of its mode's defaults. Without the default for the light, for example, the ink would stay
 * wet.
 */
export function withModeDefaults(told: PlainRecord): PlainRecord {
  // A missing mode turns into the text "undefined", which has no row in the table. As with an
  // unknown mode, the caller then gets back the very object it passed, without defaults and not as
  // a copy.
  const defaults = ownEntry(defaultPrintParams, String(told.mode));
  return defaults ? withTold(defaults, told) : told;
}
