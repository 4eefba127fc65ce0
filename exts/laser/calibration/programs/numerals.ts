import { allOf, box, type Shape } from './shapes';

/** The strokes of each character, as on a seven-segment display: top, two on the right, bottom, two on the left, middle. */
const strokes: Readonly<Record<string, string>> = {
  0: 'abcdef',
  1: 'bc',
  2: 'abged',
  3: 'abgcd',
  4: 'fgbc',
  5: 'afgcd',
  6: 'afgedc',
  7: 'abc',
  8: 'abcdefg',
  9: 'abcdfg',
  '-': 'g',
  '.': 'p',
};

export interface NumeralSize {
  /** The size of a digit. */
  width: number;
  height: number;
  stroke: number;
  gap: number;
}

function widthOf(sign: string, { width, stroke }: NumeralSize): number {
  if (sign === '.') return stroke;
  return sign === '-' ? width * 0.57 : width;
}

/** A number that reads upright where y runs downwards, around its middle. */
export function numeral(value: number, at: { x: number; y: number }, size: NumeralSize): Shape {
  const signs = [...String(value)];
  const { height, stroke, gap } = size;
  const width = signs.reduce((sum, sign) => sum + widthOf(sign, size), (signs.length - 1) * gap);
  let left = at.x - width / 2;
  const top = at.y - height / 2;
  const bottom = top + height;
  const shapes = signs.flatMap((sign) => {
    const right = left + widthOf(sign, size);
    const places: Record<string, Shape> = {
      a: box(left, top, right, top + stroke),
      b: box(right - stroke, top, right, at.y),
      c: box(right - stroke, at.y, right, bottom),
      d: box(left, bottom - stroke, right, bottom),
      e: box(left, at.y, left + stroke, bottom),
      f: box(left, top, left + stroke, at.y),
      g: box(left, at.y - stroke / 2, right, at.y + stroke / 2),
      p: box(left, bottom - stroke, right, bottom),
    };
    left = right + gap;
    return [...strokes[sign]!].map((place) => places[place]!);
  });
  return allOf(...shapes);
}
