import { inverse, type Point, place, windingAt } from './plane';
import type { Shape } from './random-shapes';

/** The grey level that a photo shows at a place of the design; nothing where it is transparent or ends. */
export function levelAt(
  { photo = [], mask, cut, width, height, move }: Shape,
  point: Point,
): number | undefined {
  if (cut && !windingAt(point, [cut])) return undefined;
  const [x, y] = place(inverse(move), point);
  if (mask && (x < mask.left || x > mask.right || y < mask.top || y > mask.bottom)) return undefined;
  const row = photo[Math.floor((y / height) * photo.length)];
  return row?.[Math.floor((x / width) * row.length)];
}

interface Area {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The photo as RGBA on an upright area of the design. */
export function paintPhoto(shape: Shape, area: Area, pixelsPerMm: number) {
  const width = Math.max(1, Math.round(area.width * pixelsPerMm));
  const height = Math.max(1, Math.round(area.height * pixelsPerMm));
  const pixels = new Uint8Array(width * height * 4);
  for (let row = 0; row < height; row++) {
    for (let column = 0; column < width; column++) {
      const point: Point = [
        area.x + ((column + 0.5) / width) * area.width,
        area.y + ((row + 0.5) / height) * area.height,
      ];
      const level = levelAt(shape, point);
      if (level !== undefined) pixels.set([level, level, level, 255], (row * width + column) * 4);
    }
  }
  return { pixels, width, height };
}
