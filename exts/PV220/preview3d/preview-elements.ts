import type { UvElementRecord } from '../job/element-record';
import { isRaisedKind } from '../job/ink-layers';
import type { Place } from '../job/kit-pictures';
import { numberOr } from '../job/print-settings';
import { inkModeText, inksWithGloss } from '../model/inks';
import type { PrintKind } from '../model/print-parameters';

/** One layer of ink, or a whole element, as the native screens show it. Lengths in mm. */
export interface PreviewElement {
  index: number;
  /** Shared by the layers of an element. */
  id?: string;
  modeType: number;
  printPos: Place;
  inverted: boolean;
  /** File names in the folder of the preview. */
  files: { color: string; depth?: string; svgPath?: string };
  zOrder: number;
  inkMode: string;
  /** The height of its top. */
  depth: number;
  edge?: { chamfer: string; widthMm: number };
  /** How far white ink ends before the edge. */
  shrinkMm?: number;
}

const modeTypes: Readonly<Record<PrintKind, number>> = { PLANE_PRINT: 1, TEXTURE_PRINT: 2, RELIEF_PRINT: 3 };
/** The difference between the layers of an element in their order. */
const LAYER_ORDER = 0.01;

interface PreviewLayer {
  inkType: string;
  repeatNum?: number;
}

/** A raised element is shown as a whole, as its thickness counts: the bottom layer grows until that is reached. */
function layersOf(record: UvElementRecord): PreviewLayer[] {
  const { processingType, previewInkLayers, layerInkTypes, layerInkRepeatNums } = record;
  if (isRaisedKind(processingType)) return [];
  if (previewInkLayers?.length) return previewInkLayers;
  return (layerInkTypes ?? []).map((inkType, at) => ({ inkType, repeatNum: layerInkRepeatNums?.[at] }));
}

/** Fluorescent gloss has its own letters. */
const inkModeOf = (inks: readonly string[], gloss?: string) => inkModeText(inksWithGloss(inks, gloss));

/** All that is drawn of a design, from the bottom. An element without a picture is left out. */
export function buildReliefPreviewElements(
  records: readonly (UvElementRecord | null | undefined)[],
): PreviewElement[] {
  const elements: PreviewElement[] = [];
  for (const record of records) {
    if (record?.reliefPara?.imgName) elements.push(...toPreview(record, elements.length));
  }
  return elements.sort((a, b) => a.zOrder - b.zOrder || a.index - b.index);
}

function toPreview(record: UvElementRecord, place: number): PreviewElement[] {
  const { id, processingType, printPos, inverted, reliefPara, edgeChamfer, edgeWidth, varnishType } = record;
  const { imgName: color, depthName: depth, svgPath } = reliefPara;
  const index = numberOr(record.index, place);
  const base = numberOr(reliefPara.zOrder, index);
  const common = {
    index,
    ...(id && { id }),
    modeType: modeTypes[processingType] ?? modeTypes.PLANE_PRINT,
    printPos,
    inverted: inverted === true,
    files: { color, ...(depth && { depth }), ...(svgPath && { svgPath }) },
  };
  const edge = edgeChamfer && { edge: { chamfer: edgeChamfer, widthMm: numberOr(edgeWidth, 0) } };
  const layers = layersOf(record);
  if (!layers.length) {
    const inkMode = inkModeOf(record.layerInkTypes ?? [...(record.inkMode ?? '')], varnishType);
    return [{ ...common, zOrder: base, inkMode, depth: numberOr(record.printThickness, 0), ...edge }];
  }

  const shrinkMm = numberOr(record.whiteInkShrink, 0);
  const narrowest = Math.min(printPos.width, printPos.height);
  const hasNoWhite = shrinkMm > 0 && narrowest > 0 && 2 * shrinkMm >= narrowest;
  let slices = 0;
  return layers.flatMap(({ inkType, repeatNum }, at) => {
    slices += Math.max(1, numberOr(repeatNum, 1));
    const ink = inkType.toUpperCase();
    if (ink === 'W' && hasNoWhite) return [];
    return {
      ...common,
      zOrder: base + at * LAYER_ORDER,
      inkMode: inkModeOf([ink], varnishType),
      depth: slices * numberOr(record.layerThicknessMm, 0),
      ...(at === layers.length - 1 && edge),
      ...(ink === 'W' && shrinkMm > 0 && { shrinkMm }),
    };
  });
}
