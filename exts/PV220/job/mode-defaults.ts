import { ownEntry, type PlainRecord } from '@/common/records';
import { MeshSize, meshFrameSize } from '../model/hardware';
import {
  FILM_MATERIAL_ID,
  ROTARY_FRAME_HEIGHT,
  ROTARY_FRAME_WIDTH,
  UV_FRAME_HEIGHT,
  UV_FRAME_WIDTH,
} from '../model/limits';

const uvDefaults = {
  direction: 0,
  curingDirection: 1,
  curingPower: 50,
  whiteEdgeReduction: 0.05,
  whiteMixChannel: 'VW',
  whiteFixSliceNum: 1,
  renderingIntent: 'PERCEPTION',
  optionalIccFileName: 'default',
  dpiAndPassNum: '720_1440',
  isSplit720dpi: true,
  feathering: 100,
  inkSavingMode: 'cmyk',
  paramTemplate: 'official',
  halfToningType: 'BLUE_FLOYD_TYPE',
};

const filmDefaults = {
  jumpWhite: false,
  whiteInkAirTime: 0,
  stripDistance: 10,
  isSplit720dpi: true,
  paramTemplate: 'official',
  halfToningType: 'BLUE_FLOYD_TYPE',
  material: FILM_MATERIAL_ID,
  passNum: 6,
  dpiAndPassNum: '720_1440',
  whiteInkLayer: 'fill',
  imagePrinting: false,
  knifeType: 'frame',
  renderingIntent: 'PERCEPTION',
  optionalIccFileName: 'default',
  feathering: 100,
  whiteInkShrink: 0.05,
  direction: 0,
  colorOfInkVolume: 1,
  whilehithOfInkVolume: 0.75,
  colorInkLayers: 1,
  whiteInkLayers: 1,
  stripPosition: 'none',
  frameHeight: UV_FRAME_HEIGHT,
  frameWidth: UV_FRAME_WIDTH,
  frameMarginTop: 0,
  frameMarginRight: 0,
  frameMarginBottom: 0,
  frameMarginLeft: 0,
  papelSetting: 'NORMAL',
  meshSize: MeshSize.MESH_SIZE_BIG,
  whiteInkShrinkReverse: 'none',
};

/** How a project is printed that doesn't say, by its mode. */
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
    autoCutMode: 'custom',
    frameHeight: UV_FRAME_HEIGHT,
    frameWidth: UV_FRAME_WIDTH,
  },
  DTF_PRINT: { ...filmDefaults, xPrecision: 360, yPrecision: 180, inkMode: 'CW' },
  DTG_PRINT: { ...filmDefaults, xPrecision: 720, yPrecision: 1200, inkMode: 'C' },
};

/** What the project tells, on top of its mode's defaults. A null counts as told. */
export function withModeDefaults(told: PlainRecord): PlainRecord {
  const defaults = ownEntry(defaultPrintParams, String(told.mode));
  if (!defaults) return told;
  const known = Object.entries(told).filter(([, value]) => value !== undefined);
  return { ...defaults, ...Object.fromEntries(known) };
}
