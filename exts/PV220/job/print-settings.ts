import type { PrintImageSettings } from '../../printer-core/print-image';
import type { UvInfo } from '../uv-info';

/** How the open project is printed in its mode. Lengths in mm. */
export interface UvPrintSettings extends PrintImageSettings {
  mode?: string;
  material?: number;
  meshSize?: number | string;
  dpiAndPassNum?: string;
  xPrecision?: number;
  yPrecision?: number;
  passNum?: number;
  frameNum?: number;
  direction?: number;
  feathering?: number;
  curingDirection?: number;
  curingPower?: number;
  inkMode?: string;
  inkSavingMode?: string;
  highSpeedPrint?: boolean;
  isSplit720dpi?: boolean;
  renderingIntent?: string;
  optionalIccFileName?: string;
  halfToningType?: string;
  autoCutMode?: string;

  // White ink.
  whiteInkType?: string;
  whiteEdgeReduction?: number;
  whiteMixChannel?: string;
  whiteFixSliceNum?: number;

  // Prints on film and garments.
  whiteInkShrink?: number;
  whiteInkAirTime?: number;
  whiteInkLayers?: number;
  colorInkLayers?: number;
  colorOfInkVolume?: number;
  whilehithOfInkVolume?: number;
}

export interface CustomInkLayer {
  inkType: string;
  repeatNum?: number;
  /** Address of a picture. */
  mask: string;
}

/** How one element is printed, as the project keeps it. */
export interface ElementSettings {
  inkMode?: string;
  inkModeGroup?: string;
  fluorInkMode?: string;
  customLayered?: { inkLayers: CustomInkLayer[] };
  /** How often a layer is printed. The first layer lies at the bottom. */
  [layer: `inkLayer-${number}`]: unknown;
  dpiAndPassNum?: string;
  glossType?: string;
  whiteInkType?: string;
  whiteEdgeReduction?: number;
  /** Adapts the picture to the curve of the object on which it is printed. */
  imageCorrection?: boolean;

  // Raised prints.
  isRaised?: boolean;
  printThickness?: number;
  /** The printed share of the thickness, from 0 to 1. */
  textureDepthMaxRatio?: number;
  smoothness?: number;
  inverted?: boolean;
  edgeChamfer?: string;
  edgeWidth?: number;
  sidePrintColor?: unknown;
  enableBilateralSmooth?: boolean;
  bilateralEdgeThreshold?: number;
  saveInk?: number;
  /** A separate picture with the element's heights. */
  depthMap?: DepthSource;
}

export interface DepthSource {
  src?: string;
  bbox?: number[];
}

/** What the files of a print depend on besides the design. */
export interface PrintJob {
  readonly settings: UvPrintSettings;
  readonly printer: UvInfo & { whiteInkType?: unknown };
}

export const printJobOf = (ext: {
  readonly currentModeData: Record<string, unknown>;
  readonly deviceInfo: UvInfo;
}): PrintJob => ({ settings: ext.currentModeData, printer: ext.deviceInfo });

/** Whether the design is printed as one picture, with white ink, onto film or a garment. */
export const isFilmMode = (mode: unknown): boolean => mode === 'DTF_PRINT' || mode === 'DTG_PRINT';

/** Whether the print uses large drops. They only suit objects that lie still or turn. */
export const isHighDrop = ({ mode, highSpeedPrint }: UvPrintSettings): boolean =>
  highSpeedPrint === true && (mode === 'UV_PRINT' || mode === 'ROTATE_ATTACHMENT');

/** Print files give lengths to a hundredth of a mm. */
export const roundMm = (length: number): number => Math.round(length * 100) / 100;

export const numberOr = (value: unknown, fallback: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : fallback;
