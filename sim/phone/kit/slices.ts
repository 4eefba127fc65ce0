import type { Pixels } from './png';

/** The instructions for slicing one layer of an element. */
export interface LayerOrder {
  image_name: string;
  /** White, or higher, where there is ink. */
  depth_name: string;
  slice_mode: 'planar' | 'relief';
  slice_count: number;
  color_mode: 'periodic_color' | 'global_color' | 'white';
  periodic_color_interval?: number;
  invert_color?: boolean;
}

const RGBA = 4;
const FULL = 255;
/** Fainter colours get no white ink. */
const FAINTEST = 15;

/** The pictures of a layer, from the bottom. */
export function* slicesOf(order: LayerOrder, picture: Pixels, depth?: Pixels): Generator<Pixels> {
  if (depth && (depth.width !== picture.width || depth.height !== picture.height)) {
    throw new Error(`${order.depth_name} is not as large as ${order.image_name}`);
  }
  const { slice_count: count, color_mode, periodic_color_interval: interval = count } = order;
  const inInk = color_mode === 'global_color' ? picture : inWhite(picture);
  if (order.slice_mode === 'planar') {
    const shown = depth ? above(inInk, depth, 0) : inInk;
    for (let slice = 0; slice < count; slice++) yield shown;
    return;
  }
  if (!depth) throw new Error('a relief has no heights');
  const heights = order.invert_color ? inverted(depth) : depth;
  // A colour layer covers all slices that have ended since the last one.
  let coloured = -1;
  for (let slice = 1; slice <= count; slice++) {
    yield above(inInk, heights, (slice - 1) / count);
    if (color_mode !== 'periodic_color' || (slice % interval && slice < count)) continue;
    yield above(picture, heights, coloured);
    coloured = slice / count;
  }
}

export function inverted(depth: Pixels): Pixels {
  const isAlpha = (at: number) => depth.channels % 2 === 0 && (at + 1) % depth.channels === 0;
  return { ...depth, data: depth.data.map((value, at) => (isAlpha(at) ? value : FULL - value)) };
}

function inWhite(picture: Pixels): Pixels {
  const data = new Uint8Array(picture.data.length).fill(FULL);
  for (let at = 3; at < data.length; at += RGBA) {
    data[at] = picture.data[at]! < FAINTEST ? 0 : picture.data[at]!;
  }
  return { ...picture, data };
}

/** The part of the picture whose height, from 0 to 1, is above the level. */
function above(picture: Pixels, depth: Pixels, level: number): Pixels {
  const data = picture.data.slice();
  for (let pixel = 0; pixel * RGBA < data.length; pixel++) {
    if (depth.data[pixel * depth.channels]! / FULL <= level) data[pixel * RGBA + 3] = 0;
  }
  return { ...picture, data };
}
