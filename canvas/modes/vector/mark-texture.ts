import { BufferImageSource, Texture } from 'pixi.js';
import type { Point } from '../../geometry/types';

/** How many pixels of the texture a screen pixel gets. */
const SCALE = 2;
/** The room for each mark, in screen pixels. */
export const MARK_SIZE = 16;
const CELL = SCALE * MARK_SIZE;

const COLOR = [0x26, 0x61, 0xf1] as const;
const HOLLOW_COLOR = [0xff, 0xff, 0xff] as const;

type Distance = (point: Point) => number;
/** Returns how far a point lies outside of the shape. */
const disc: Distance = ({ x, y }) => Math.hypot(x, y) - 5;
const square: Distance = ({ x, y }) => Math.max(Math.abs(x), Math.abs(y)) - 4;

/** The shapes with the widths of their rims. A selected mark is filled by its rim. */
const MARKS = [
  { distance: disc, rim: 2 },
  { distance: disc, rim: MARK_SIZE },
  { distance: square, rim: 1 },
  { distance: square, rim: MARK_SIZE },
] as const;

/** The index of each mark in the texture. */
export const Mark = { ANCHOR: 0, SELECTED_ANCHOR: 1, HANDLE: 2, SELECTED_HANDLE: 3 } as const;
export type Mark = (typeof Mark)[keyof typeof Mark];
export const MARK_COUNT = MARKS.length;

const covered = (distance: number) => Math.min(1, Math.max(0, 0.5 - SCALE * distance));

function paint(): Uint8Array {
  const pixels = new Uint8Array(4 * CELL * CELL * MARK_COUNT);
  for (let row = 0; row < CELL; row++) {
    for (let column = 0; column < CELL * MARK_COUNT; column++) {
      const { distance, rim } = MARKS[Math.floor(column / CELL)]!;
      const place = (at: number) => (at + 0.5) / SCALE - MARK_SIZE / 2;
      const outside = distance({ x: place(column % CELL), y: place(row) });
      const alpha = covered(outside);
      const hollow = covered(outside + rim);
      const at = 4 * (row * CELL * MARK_COUNT + column);
      for (let channel = 0; channel < 3; channel++) {
        const color = COLOR[channel]! * (1 - hollow) + HOLLOW_COLOR[channel]! * hollow;
        pixels[at + channel] = Math.round(alpha * color);
      }
      pixels[at + 3] = Math.round(255 * alpha);
    }
  }
  return pixels;
}

let texture: Texture | undefined;

/** A texture with all marks, computed once. So thousands of smooth marks can be drawn with two triangles each. */
export function markTexture(): Texture {
  texture ??= new Texture({
    source: new BufferImageSource({
      resource: paint(),
      width: CELL * MARK_COUNT,
      height: CELL,
      format: 'rgba8unorm',
      alphaMode: 'premultiplied-alpha',
      scaleMode: 'linear',
    }),
  });
  return texture;
}
