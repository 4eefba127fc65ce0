import { decodePng, type Pixels } from '@/sim/phone/kit/png';
import { type LayerOrder, slicesOf } from '@/sim/phone/kit/slices';
import { boxAround, type Point } from './plane';
import { OWN_LAYERS, type PrintPen, SPOT_COLOURS } from './print-design';
import { outlinesOf, type Shape } from './random-shapes';

/** An element as the UV printer gets it. */
export interface InkedElement {
  id: string;
  index: number;
  inkMode: string;
  processingType: string;
  reliefPara: { output_name: string; layerDes: string };
}

export interface PrintedInks {
  element: InkedElement;
  /** The lowest slice of each ink. */
  slices: Map<string, Pixels>;
}

type Read = (name: string) => Promise<Buffer>;

export async function readInks(read: Read, element: InkedElement): Promise<PrintedInks> {
  const readJson = async (name: string) => JSON.parse(String(await read(name)));
  const { output_name: home, layerDes } = element.reliefPara;
  const layers: { inkMode: string; imgName: string }[] = await readJson(layerDes);
  const slices = new Map<string, Pixels>();
  if (element.processingType === 'PLANE_PRINT') {
    for (const { inkMode, imgName } of layers) {
      if (!slices.has(inkMode)) slices.set(inkMode, await decodePng(await read(`${home}/${imgName}`)));
    }
    return { element, slices };
  }
  // The printer slices these itself.
  const { input_dir, layer_parameters } = (await readJson('slice_param.json'))[element.index];
  const load = async (name: string) => decodePng(await read(`${input_dir}/${name}`));
  let at = 0;
  for (const order of layer_parameters as LayerOrder[]) {
    const depth = order.depth_name ? await load(order.depth_name) : undefined;
    for (const slice of slicesOf(order, await load(order.image_name), depth)) {
      const { inkMode } = layers[at++]!;
      if (!slices.has(inkMode)) slices.set(inkMode, slice);
    }
  }
  return { element, slices };
}

interface Seen {
  shapes: readonly Shape<PrintPen>[];
  /** Whether the element's picture reaches there, and shows something. */
  isWithin: boolean;
  isDrawn: boolean;
  isInked(slice: Pixels): boolean;
}

/** Describes an ink that an element wrongly has or lacks at the point. */
export function wrongInkAt(
  { element: { id, inkMode, processingType }, slices }: PrintedInks,
  point: Point,
  { shapes, isWithin, isDrawn, isInked }: Seen,
): string | undefined {
  const isRaised = processingType !== 'PLANE_PRINT';
  const own = inkMode === SPOT_COLOURS && !isRaised;
  const shape = own && shapes.find((each) => each.id === id);
  for (const [ink, slice] of slices) {
    const isMeant = shape ? isInOwnLayer(ink, shape, point) : !own || undefined;
    // The heights of a raised element decide how far its lowest white reaches.
    if (isMeant === undefined || (isRaised && isDrawn && ink !== 'C')) continue;
    // White and gloss go wherever the user wants them, also beside the shape.
    const isFilled = own && ink !== 'C' ? isWithin : isDrawn;
    if (isInked(slice) !== (isFilled && isMeant)) return `the ink ${ink} of ${id} (${inkMode}) is wrong`;
  }
  return undefined;
}

/** Whether the point lies in the layer that the user has drawn for the ink. Undefined near the layer's edge. */
function isInOwnLayer(ink: string, shape: Shape, [x, y]: Point): boolean | undefined {
  const { until, isAcross } = OWN_LAYERS[ink] ?? { until: 1, isAcross: true };
  const { left, top, right, bottom } = boxAround(outlinesOf(shape).flat());
  const share = isAcross ? (x - left) / (right - left) : (y - top) / (bottom - top);
  return Math.abs(share - until) < 0.05 ? undefined : share < until;
}
