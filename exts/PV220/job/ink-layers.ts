/*
 * Works out which inks an element is printed with, from the bottom up, and how many slices each
 * one takes. getCommonInkLayers gets the slice height from the resolution and the kind of print,
 * has layersOf choose the inks, and sums their slices into the total thickness. Flat prints take
 * the repeats from the settings, while raised prints derive the bottom layer from the wanted
 * height. whiteShrinkOf works on a finished plan.
 */
import { DEFAULT_WHITE_SHRINK, fluorInkLayers, inksWithGloss, printableInks, whiteInks } from '../model/inks';
import { InkModeGroup, type PrintKind, SPOT_COLOR_MODE } from '../model/print-parameters';
import { sliceHeightOf, slicesWithin } from '../model/slice-heights';
import { type ElementSettings, numberOr, type PrintJob } from './print-settings';

export interface InkLayer {
  /** C stands for the process colours together; W, SW and HW are white; V, VY and VR are gloss. */
  inkType: string;
  /** In slices. */
  repeatNum: number;
}

/** Which inks an element gets, from the bottom. Heights in mm. */
export interface InkLayerPlan {
  printType: PrintKind;
  inkMode: string;
  inkLayers: InkLayer[];
  totalSliceNum: number;
  totalThicknessMm: number;
  layerThicknessMm: number;
}

export type PrintedElement = ElementSettings & { printType: PrintKind };

export const DEFAULT_THICKNESS = 0.5;

export const isRaisedKind = (kind: PrintKind): boolean => kind !== 'PLANE_PRINT';
export const isFluorescent = ({ printType, inkModeGroup }: PrintedElement): boolean =>
  !isRaisedKind(printType) && inkModeGroup === InkModeGroup.FLUORESCENT;

/**
 * The settings count layers from 1, so layer 0 reads inkLayer-1.
 */
export const repeatsOf = (element: ElementSettings, layer: number): number =>
  numberOr(element[`inkLayer-${layer + 1}`], 1);

export function getCommonInkLayers(element: PrintedElement, job: PrintJob): InkLayerPlan {
  const { printType, inkMode = '', fluorInkMode } = element;
  const resolution = element.dpiAndPassNum ?? job.settings.dpiAndPassNum;
  const layerThicknessMm = sliceHeightOf(resolution, printType);
  const inkLayers = layersOf(element, job, layerThicknessMm);
  const totalSliceNum = inkLayers.reduce((sum, { repeatNum }) => sum + repeatNum, 0);
  return {
    printType,
    inkMode: isFluorescent(element) ? (fluorInkMode ?? inkMode) : inkMode,
    inkLayers,
    totalSliceNum,
    totalThicknessMm: totalSliceNum * layerThicknessMm,
    layerThicknessMm,
  };
}

function layersOf(element: PrintedElement, job: PrintJob, sliceHeight: number): InkLayer[] {
  const { printType, inkMode = '' } = element;
  const isRaised = isRaisedKind(printType);
  const isSpot = inkMode === SPOT_COLOR_MODE;
  const own = element.customLayered?.inkLayers;
  if (isSpot && !own) throw new Error('custom_layer_data_empty');
  // A flat spot print takes its own layers as they are, without the choice of gloss and printable
  // inks below.
  if (isSpot && !isRaised) return own!.map(({ inkType, repeatNum = 1 }) => ({ inkType, repeatNum }));

  // The spread makes one ink of each letter, so a mode of WC gives W and C.
  const letters = isSpot ? own!.map(({ inkType }) => inkType) : [...inkMode];
  const wanted = isFluorescent(element)
    ? fluorInkLayers(element.fluorInkMode)
    : inksWithGloss(letters, element.glossType);
  const inks = printableInks(wanted, job.printer.sku);
  if (!isRaised) return inks.map((inkType, at) => ({ inkType, repeatNum: repeatsOf(element, at) }));

  const ratio = numberOr(element.textureDepthMaxRatio, 1);
  // A ratio outside 0 to 1 counts as 1, so it can't raise the height above the thickness that was
  // set.
  const factor = ratio >= 0 && ratio <= 1 ? ratio : 1;
  // If slicesWithin finds 50 slices in this height, three inks get 48, 1 and 1. If it finds only
  // 2, they get 1 each, and the print becomes higher than wanted rather than losing an ink.
  const height = numberOr(element.printThickness, DEFAULT_THICKNESS) * factor;
  // The bottom layer makes the height; the others cover it.
  const bottom = Math.max(1, slicesWithin(height, sliceHeight) - (inks.length - 1));
  return inks.map((inkType, at) => ({ inkType, repeatNum: at === 0 ? bottom : 1 }));
}

/** How far white ink ends before the edge of what covers it, in mm. */
export function whiteShrinkOf(plan: InkLayerPlan, ...wanted: (number | undefined)[]): number {
  const hasWhite = plan.inkLayers.some(({ inkType }) => whiteInks.includes(inkType));
  // The first shrink that is set wins, even a 0. Without white ink the result is 0, whatever is
  // wanted.
  return hasWhite ? (wanted.find((shrink) => shrink !== undefined) ?? DEFAULT_WHITE_SHRINK) : 0;
}
