import type { PrintImageSettings } from '../../printer-core/print-image';
import { withTold } from '../../printer-core/told-settings';

/** The settings that the user has chosen for a print, as stored in the project. */
export interface DeviceModeData extends PrintImageSettings {
  mode?: string;
  material?: number;
  xPrecision?: number;
  yPrecision?: number;
  dpiAndPassNum?: string;
  optionalIccFileName?: string;
  renderingIntent?: string;
  passNum?: number;
  feathering?: number;
  direction?: number;
  frameNum?: number;
  knifeType?: string;
  whiteInkShrink?: number;
  colorOfInkVolume?: number;
  whilehithOfInkVolume?: number;

  // The amount of ink, which can only be set for the PV230.
  isFourGears?: boolean;
  colorInkMode?: string;
  whiteInkMode?: string;
  colorC?: number;
  colorM?: number;
  colorY?: number;
  colorK?: number;
  whiteShadow?: number;
  whiteCentral?: number;
  whiteBright?: number;
  /** Percentages. */
  whiteInkCurvePoints?: number[];
}

/** For settings that an older project doesn't have. */
const defaultPrintSettings = {
  whiteInkLayer: 'fill',
  xPrecision: 720,
  yPrecision: 1200,
  frameNum: 1,
  direction: 1,
  feathering: 100,
  passNum: 8,
  imagePrinting: true,
  renderingIntent: 'PERCEPTION',
  colorOfInkVolume: 1,
  whilehithOfInkVolume: 0.75,
  stripPosition: 'none',
  whiteInkShrink: 0.05,
  knifeType: 'frame',
  frameWidth: 356,
  whiteInkShrinkReverse: 'none',
  dpiAndPassNum: '720_1200_8',
  optionalIccFileName: 'default',
  isFourGears: false,
  colorInkMode: 'uniform',
  whiteInkMode: 'uniform',
  colorC: 1,
  colorM: 1,
  colorY: 1,
  colorK: 1,
  whiteShadow: 0.75,
  whiteCentral: 0.6,
  whiteBright: 0.45,
} satisfies DeviceModeData;

export type KnownPrintSettings = DeviceModeData & typeof defaultPrintSettings;

export const withDefaults = (settings: DeviceModeData): KnownPrintSettings =>
  withTold(defaultPrintSettings, settings);
