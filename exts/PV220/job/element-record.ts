/*
 * Builds the record of one element from its settings, its canvas data and the result of its
 * export. The layer plan from getCommonInkLayers comes first, since the slice height, the height
 * of a flat print and the white shrink are read from it. The kind of print and the ink mode then
 * decide which height counts and which ink lists are added. The export supplies the folder for
 * every path, the place, the scale and the share of the height that is really printed.
 */
import { fluorInkLayers, inkModeText, printableInks } from '../model/inks';
import { type PrintKind, SPOT_COLOR_MODE, type WhiteInkKind } from '../model/print-parameters';
import { slicesWithin } from '../model/slice-heights';
import type { UvElementContext } from './element-context';
import {
  DEFAULT_THICKNESS,
  getCommonInkLayers,
  type InkLayer,
  isFluorescent,
  isRaisedKind,
  repeatsOf,
  whiteShrinkOf,
} from './ink-layers';
import type { Place } from './kit-pictures';
import { numberOr, type PrintJob, roundMm } from './print-settings';
import { whiteKindOf } from './slice-param';

/**
 * One element in the form that the printer's raster image processor takes. Lengths in mm, paths from the job's folder on.
 */
export interface UvElementRecord {
  /** The ids of all elements in it, joined by "+". */
  id: string;
  /**
   * Stays undefined when the settings say nothing about the correction, whereas `inverted` falls
   * back to false.
   */
  isCompensate?: boolean;
  printThickness: number;
  layerThicknessMm: number;
  inkMode?: string;
  processingType: PrintKind;
  varnishType?: string;
  whiteInkType?: WhiteInkKind;
  inverted: boolean;
  printPos: Place;
  reliefPara: {
    output_name: string;
    imgName: string;
    edge_color: unknown;
    layerDes: string;
    smoothness?: number;
    depthName: string;
    scaleNum: number;
    zOrder?: number;
    svgPath?: string;
    layerCount: number;
  };
  index: number;
  /**
   * Present only for the user's own layers or for fluorescent inks. Other prints leave both lists
   * out.
   */
  layerInkTypes?: string[];
  layerInkRepeatNums?: number[];
  edgeChamfer?: string;
  edgeWidth?: number;
  previewZScale: number;
  /**
   * Present only for a print that is neither raised nor made of the user's own layers.
   */
  previewInkLayers?: InkLayer[];
  whiteInkShrink: number;
}

/** The result of exporting an element. */
export interface ExportedElement {
  ids: readonly string[];
  index: number;
  /** The path from the job's folder on. */
  folder: string;
  rect: Place;
  /** Pixels for each mm of the export. */
  scaleNum: number;
  worldScale: number;
  layerCount: number;
  /** The printed share of the wished thickness. */
  thicknessRatio: number;
  /** The print gets as many whole slices as fit. */
  isWholeSlices: boolean;
}

/**
 * Rounds each of the four numbers by itself, so the rounded x plus the rounded width may differ
 * slightly from the rounded right edge. Other fields of the given object are dropped.
 */
export const roundRect = ({ x, y, width, height }: Place): Place => ({
  x: roundMm(x),
  y: roundMm(y),
  width: roundMm(width),
  height: roundMm(height),
});

export function toElementRecord(
  { uvCustomize: settings, canvasData, printType }: UvElementContext,
  exported: ExportedElement,
  job: PrintJob,
): UvElementRecord {
  const { folder, index, scaleNum, worldScale, layerCount } = exported;
  const element = { ...settings, printType };
  const plan = getCommonInkLayers(element, job);
  const { layerThicknessMm } = plan;
  const isRaised = isRaisedKind(printType);
  const isSpot = settings.inkMode === SPOT_COLOR_MODE;
  const { sku } = job.printer;
  // The inks are reduced to the printable ones before anything else uses them. The mode text, the
  // ink types and the repeats all come from this one list, so they agree in length and order.
  const fluorescent = isFluorescent(element)
    ? printableInks(fluorInkLayers(settings.fluorInkMode), sku)
    : undefined;
  const own = isSpot ? settings.customLayered?.inkLayers : undefined;
  const whiteInkType = whiteKindOf(settings, job);
  // The `||` passes over a zero as well as a missing value: a plan of 0 mm and a setting of 0 both
  // lead to the default thickness.
  const flat = plan.totalThicknessMm || settings.printThickness || DEFAULT_THICKNESS;
  // A raised print goes by its own setting and not by the plan. A negative height becomes 0.
  const raised = Math.max(0, numberOr(settings.printThickness, DEFAULT_THICKNESS));
  // A wished height of 2 mm with a ratio of 0.5 is told as 1 mm, before it is fitted to whole
  // slices.
  const height = (isRaised ? raised : flat) * exported.thicknessRatio;
  return {
    id: exported.ids.join('+'),
    isCompensate: settings.imageCorrection,
    printThickness: exported.isWholeSlices ? wholeHeight(height, layerThicknessMm) : height,
    layerThicknessMm,
    inkMode: fluorescent ? inkModeText(fluorescent) : settings.inkMode,
    processingType: printType,
    varnishType: settings.glossType,
    ...(whiteInkType && { whiteInkType }),
    inverted: settings.inverted ?? false,
    printPos: roundRect(exported.rect),
    reliefPara: {
      output_name: `${folder}/layers`,
      imgName: `${folder}/source.png`,
      edge_color: settings.sidePrintColor ?? false,
      layerDes: `${folder}/description.json`,
      smoothness: settings.smoothness,
      depthName: `${folder}/depth.png`,
      scaleNum,
      zOrder: canvasData.zOrder,
      layerCount,
    },
    index,
    ...(own && {
      layerInkTypes: printableInks(
        own.map(({ inkType }) => inkType),
        sku,
      ),
      layerInkRepeatNums: own.map(({ repeatNum = 1 }) => repeatNum),
    }),
    ...(fluorescent && {
      layerInkTypes: fluorescent,
      layerInkRepeatNums: fluorescent.map((_, layer) => repeatsOf(settings, layer)),
    }),
    edgeChamfer: settings.edgeChamfer,
    edgeWidth: settings.edgeWidth,
    previewZScale: worldScale,
    ...(!isRaised && !isSpot && { previewInkLayers: plan.inkLayers }),
    whiteInkShrink: whiteShrinkOf(plan, job.settings.whiteEdgeReduction),
  };
}

/**
 * The result is at least one slice, so a very low print doesn't vanish. If 3 slices of 0.3 mm fit
 * into 1 mm, the height is 0.9 mm; if none fits, it is 0.3 mm.
 */
function wholeHeight(height: number, sliceHeight: number): number {
  return Math.max(roundMm(slicesWithin(height, sliceHeight) * sliceHeight), sliceHeight);
}
