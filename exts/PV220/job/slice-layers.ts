import { whiteInks } from '../model/inks';
import { SPOT_COLOR_MODE } from '../model/print-parameters';
import { type InkLayer, type InkLayerPlan, isRaisedKind } from './ink-layers';

/** One layer as the slicer takes it. */
export interface SlicedLayer extends InkLayer {
  /** The layer follows the heights of the element, instead of covering it evenly. */
  isRelief: boolean;
  /** There are slices of colour among the white ones, which show at the sides. */
  hasColour: boolean;
}

type Plan = Pick<InkLayerPlan, 'printType' | 'inkLayers'> & { inkMode?: string };

export function slicedLayersOf(
  { printType, inkLayers, inkMode = '' }: Plan,
  insertFullColorLayer = false,
): SlicedLayer[] {
  const isRaised = isRaisedKind(printType);
  const canHaveColour = isRaised && inkMode !== SPOT_COLOR_MODE && inkMode.includes('WC');
  const layers: SlicedLayer[] = [];
  let isColourIn = false;
  for (const layer of inkLayers) {
    // The white layer right below has already printed the colours. Below any other layer they would be covered.
    const isPrinted = isColourIn && layer.inkType === 'C';
    isColourIn = false;
    if (isPrinted && !insertFullColorLayer) continue;
    const isRelief =
      isRaised && layer.repeatNum > 1 && (whiteInks.includes(layer.inkType) || inkMode === 'V');
    const hasColour = isRelief && canHaveColour && layer.inkType === 'W';
    isColourIn = hasColour;
    layers.push({ ...layer, isRelief, hasColour });
  }
  return layers;
}

/** The inks of the slices in a layer, from the bottom. */
export function inksOfSlices(
  { inkType, repeatNum, hasColour }: SlicedLayer,
  colourInterval: number,
): string[] {
  const inks: string[] = [];
  for (let slice = 1; slice <= repeatNum; slice++) {
    inks.push(inkType);
    if (hasColour && (slice % colourInterval === 0 || slice === repeatNum)) inks.push('C');
  }
  return inks;
}

interface SliceCount extends Plan {
  insertFullColorLayer?: boolean;
  periodicInterval?: number;
}

/** How many pictures the slicer makes of an element. */
export function getSliceLayerNum({
  insertFullColorLayer,
  periodicInterval = 20,
  ...plan
}: SliceCount): number {
  return slicedLayersOf(plan, insertFullColorLayer).flatMap((layer) => inksOfSlices(layer, periodicInterval))
    .length;
}
