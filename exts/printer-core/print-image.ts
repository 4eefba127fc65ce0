import { STRIP_WIDTH } from './side-strips';

const MM_PER_INCH = 25.4;
const BAR_COLORS = ['black', 'aqua', 'red', 'orange', 'white'];
/** Longer blank stretches between objects are cut to this many millimetres. */
export const TRIM_MAX_SPACE = 10;
const PREVIEW_SCALE = 10;
const STANDARD_DPI = 300;

const dpiByQuality: Readonly<Record<string, number>> = { STANDARD: STANDARD_DPI, HIGHER: 420, HIGHEST: 600 };

/** What gets white ink, by the user's choice; other choices are the areas' own names. */
const whiteAreas: Readonly<Record<string, string>> = { fill: 'content', full: 'bounds', w1: 'spot-W1' };

/** What the user has chosen for a print. */
export interface PrintImageSettings {
  frameWidth?: number;
  frameHeight?: number;
  frameMarginLeft?: number;
  frameMarginTop?: number;
  frameMarginRight?: number;
  frameMarginBottom?: number;
  /** Mirrored, as the film is turned over. */
  imagePrinting?: boolean;
  jumpWhite?: boolean;
  stripPosition?: string;
  whiteInkLayer?: string;
  whiteInkShrinkReverse?: string;
  imageOutputQuality?: string;
}

export function marginsOf({
  frameMarginLeft: left = 0,
  frameMarginTop: top = 0,
  frameMarginRight: right = 0,
  frameMarginBottom: bottom = 0,
}: PrintImageSettings) {
  return { left, top, right, bottom };
}

export function hasRetainedWhite({
  whiteInkLayer,
  whiteInkShrinkReverse = 'none',
}: PrintImageSettings): boolean {
  return whiteInkLayer !== 'none' && whiteInkShrinkReverse !== 'none';
}

const whiteAreaOf = (layer = '') => (Object.hasOwn(whiteAreas, layer) ? whiteAreas[layer]! : layer);

const noBar = { enabled: false, barWidth: STRIP_WIDTH, barColors: BAR_COLORS, position: 'none' };

/** The options of the printed picture that the canvas and the phone's kit share. */
export function pictureOptions(settings: PrintImageSettings, scaleNum: number) {
  const { frameWidth: width, frameHeight: height, jumpWhite, imagePrinting } = settings;
  return {
    worldSize: { width, height },
    worldPadding: marginsOf(settings),
    objShot: { mode: 'svg-canvas' as const, scaleNum },
    trimSpace: { enabled: Boolean(jumpWhite), maxSpace: TRIM_MAX_SPACE },
    mirrorFlip: imagePrinting ? 'x' : '',
    colorBar: noBar,
  };
}

function shownStrips(position = 'none') {
  const enabled = position !== 'none';
  return { enabled, barWidth: STRIP_WIDTH, barColors: BAR_COLORS, position, includeBlank: true };
}

/** Options for the canvas of the page. */
export function canvasPrintOptions(settings: PrintImageSettings, query: string[]) {
  const { worldSize, ...picture } = pictureOptions(settings, STANDARD_DPI / MM_PER_INCH);
  const { width = 0, height = 0 } = worldSize;
  const print = {
    query,
    worldSize: { width, height },
    ...picture,
    binaryImg: { enabled: true, bitmapAreaType: whiteAreaOf(settings.whiteInkLayer) },
  };
  const preview = { ...print, colorBar: { ...shownStrips(settings.stripPosition), enabled: true } };
  return { print, preview };
}

/** Options for the phone's kit, which reads them from a file. */
export function kitPrintOptions(
  settings: PrintImageSettings,
  { canvasId, displayIds = [] }: { canvasId: string; displayIds?: string[] },
) {
  const { imageOutputQuality = '', whiteInkLayer, whiteInkShrinkReverse, stripPosition } = settings;
  const dpi = dpiByQuality[imageOutputQuality.toUpperCase()] ?? STANDARD_DPI;
  const { objShot, ...picture } = pictureOptions(settings, dpi / MM_PER_INCH);
  const print = {
    query: displayIds.length > 0 ? displayIds : 'all',
    ...picture,
    objShot: { ...objShot, trimAround: true },
    binaryImg: { enabled: true, bitmapAreaType: whiteAreaOf(whiteInkLayer) },
    nonReductionImg: { enabled: hasRetainedWhite(settings), areaType: whiteInkShrinkReverse },
    canvas_id: canvasId,
  };
  const preview = {
    ...print,
    objShot: { ...print.objShot, scaleNum: PREVIEW_SCALE },
    colorBar: shownStrips(stripPosition),
    binaryImg: { enabled: false },
    nonReductionImg: { enabled: false },
  };
  return { print, preview };
}
