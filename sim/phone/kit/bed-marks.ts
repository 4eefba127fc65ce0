import type { Pixels } from './png';

/** The resolution of a corrected photo. */
export const PIXELS_PER_MM = 10;

/** The holes in the bed of a laser, from corner to corner, in mm. */
export const holes = { pitch: 10, radius: 1.5 };

const DARK = 110;

export interface Field {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export interface Spot {
  x: number;
  y: number;
}

function* darkPixels({ width, height, channels, data }: Pixels, field: Field): Generator<Spot> {
  for (let y = Math.max(0, Math.round(field.top)); y < Math.min(height, field.bottom); y++) {
    for (let x = Math.max(0, Math.round(field.left)); x < Math.min(width, field.right); x++) {
      if (data[(y * width + x) * channels]! < DARK) yield { x, y };
    }
  }
}

/** The middle and the size of the dark area in the field, in pixels. */
function findDark(picture: Pixels, field: Field): (Spot & { size: number }) | undefined {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { x, y } of darkPixels(picture, field)) {
    left = Math.min(left, x);
    right = Math.max(right, x + 1);
    top = Math.min(top, y);
    bottom = Math.max(bottom, y + 1);
  }
  if (right < left) return undefined;
  return { x: (left + right) / 2, y: (top + bottom) / 2, size: Math.max(right - left, bottom - top) };
}

/** Finds a mark, which is about as large as given. Undefined when there is none. */
export function findMark(picture: Pixels, field: Field, size: number): Spot | undefined {
  const dark = findDark(picture, field);
  return dark && dark.size > size / 2 && dark.size < size * 1.5 ? dark : undefined;
}

/** Finds the holes that nothing covers, and how far all of them have moved, in pixels. */
export function findHoles(picture: Pixels): { found: Spot[]; shift: Spot } {
  const pitch = holes.pitch * PIXELS_PER_MM;
  const reach = pitch / 2 - 1;
  const found: Spot[] = [];
  const shift = { x: 0, y: 0 };
  for (let y = pitch; y < picture.height; y += pitch) {
    for (let x = pitch; x < picture.width; x += pitch) {
      const field = { left: x - reach, top: y - reach, right: x + reach, bottom: y + reach };
      const hole = findMark(picture, field, 2 * holes.radius * PIXELS_PER_MM);
      if (!hole) continue;
      found.push(hole);
      shift.x += hole.x - x;
      shift.y += hole.y - y;
    }
  }
  return { found, shift: { x: shift.x / found.length, y: shift.y / found.length } };
}

export function paintSpots({ width, channels, data }: Pixels, spots: readonly Spot[], radius: number): void {
  for (const { x, y } of spots) {
    for (let row = Math.round(y) - radius; row < y + radius; row++) {
      for (let column = Math.round(x) - radius; column < x + radius; column++) {
        data.set([0, 200, 90].slice(0, channels), (row * width + column) * channels);
      }
    }
  }
}

/** Moves the picture back by whole pixels. New pixels at the edge get the colour of their neighbours. */
export function moveBack({ width, height, channels, data }: Pixels, shift: Spot): Pixels {
  const moved = new Uint8Array(data.length);
  const [shiftX, shiftY] = [Math.round(shift.x), Math.round(shift.y)];
  const clamp = (value: number, end: number) => Math.min(Math.max(value, 0), end - 1);
  for (let y = 0; y < height; y++) {
    const row = clamp(y + shiftY, height) * width;
    for (let x = 0; x < width; x++) {
      const from = (row + clamp(x + shiftX, width)) * channels;
      for (let part = 0; part < channels; part++)
        moved[(y * width + x) * channels + part] = data[from + part]!;
    }
  }
  return { width, height, channels, data: moved };
}
