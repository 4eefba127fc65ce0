import { SPOT_COLOR_MODE } from '../model/print-parameters';
import { type InkLayer, type InkLayerPlan, isRaisedKind } from './ink-layers';

/** One layer as the slicer takes it. */
export interface SlicedLayer extends InkLayer {
  /** Follows the heights of the element, in place of covering it evenly. */
  isRelief: boolean;
  /** Slices of colour lie among its white ones, and show at the sides. */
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
    // The white right below has brought the colours already. Any other layer would have covered them.
    const isPrinted = isColourIn && layer.inkType === 'C';
    isColourIn = false;
    if (isPrinted && !insertFullColorLayer) continue;
    const isRelief = isRaised && layer.repeatNum > 1 && (layer.inkType === 'W' || inkMode === 'V');
    const hasColour = isRelief && canHaveColour && layer.inkType === 'W';
    isColourIn = hasColour;
    layers.push({ ...layer, isRelief, hasColour });
  }
  return layers;
}

/** The inks of the slices of a layer, from the bottom. */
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
