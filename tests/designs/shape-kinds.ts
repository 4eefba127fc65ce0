import { readFileSync } from 'node:fs';
import { parse } from 'opentype.js/dist/opentype.mjs';
import type { Roll } from '@/canvas/testing/dice';
import { boxAround, cornersOf, type Line, type Point, place, shift } from './plane';
import type { Shape } from './random-shapes';

const WORDS = ['Zoe', 'HELLO', 'AVATAR', 'g8&', 'B'];

/** In mm, of 72 points. */
const FONT_SIZE = 25.4;
const fontFile = readFileSync(
  new URL('../../node_modules/@fontsource/noto-sans/files/noto-sans-latin-400-normal.woff', import.meta.url),
);
const font = parse(new Uint8Array(fontFile).buffer);

/** A shape as it is drawn at first. */
export type Drawn = Pick<Shape, 'width' | 'height' | 'lines'> &
  Partial<Pick<Shape, 'text' | 'photo' | 'fillRule' | 'fields'>>;

export const rectangle = (width: number, height: number): Line =>
  cornersOf({ left: 0, top: 0, right: width, bottom: height });

export function ellipse(width: number, height: number): Line {
  const sides = 360;
  return Array.from({ length: sides + 1 }, (_, at) => {
    const angle = (at / sides) * 2 * Math.PI;
    return [(width / 2) * (1 + Math.cos(angle)), (height / 2) * (1 + Math.sin(angle))];
  });
}

export const DRAWN: Record<Shape['kind'], (roll: Roll, size: Point, isClosed: boolean) => Drawn> = {
  RECT: (_, [width, height]) => ({ width, height, lines: [rectangle(width, height)] }),
  CIRCLE: (_, [width, height]) => ({ width, height, lines: [ellipse(width, height)] }),
  PATH(roll, [width, height]) {
    // A polygon around the middle, and perhaps a hole in it.
    const corners = 3 + roll(6);
    const star = Array.from({ length: corners }, (_, at): Point => {
      const angle = ((at + roll(50) / 100) / corners) * 2 * Math.PI;
      const reach = 0.6 + roll(40) / 100;
      return [(width / 2) * (1 + reach * Math.cos(angle)), (height / 2) * (1 + reach * Math.sin(angle))];
    });
    const outer = [...star, star[0]!];
    const middle: Point = [width / 2, height / 2];
    const hole = outer.map(([x, y]): Point => [(x + middle[0]) / 2, (y + middle[1]) / 2]);
    const isEvenOdd = roll(2) === 0;
    const lines = roll(2) === 0 ? [outer] : [outer, isEvenOdd ? hole : hole.reverse()];
    return { ...withinOwnBox(lines), fillRule: isEvenOdd ? 'evenodd' : 'nonzero' };
  },
  STAR(roll, [width, height]) {
    const [tips, depth] = [3 + roll(6), 0.3 + roll(6) / 10];
    const reachOf = (at: number) => (at % 2 ? depth : 1) / 2;
    const star = Array.from({ length: 2 * tips + 1 }, (_, at): Point => {
      const angle = (at / tips) * Math.PI;
      return [width * (0.5 + reachOf(at) * Math.sin(angle)), height * (0.5 - reachOf(at) * Math.cos(angle))];
    });
    const fields = { count: tips, starInnerScale: depth, oWidth: width, oHeight: height };
    return { ...withinOwnBox([star]), fields };
  },
  LINE(roll, [width, height]) {
    const end: Point = [width, roll(2) ? height : -height];
    return { ...withinOwnBox([[[0, 0], end]]), fields: { endPoint: { x: end[0], y: end[1] } } };
  },
  PEN(roll, [width, height], isClosed) {
    const someone = (): Point => [roll(10 * width) / 10, roll(10 * height) / 10];
    const anchors = Array.from({ length: 3 + roll(3) }, someone);
    // A corner has none.
    const handles = anchors.map(() => (roll(2) ? [someone(), someone()] : undefined));
    const isClosePath = isClosed || roll(2) === 0;
    const line = [anchors[0]!];
    for (let to = 1; to < anchors.length + Number(isClosePath); to++) {
      const next = to % anchors.length;
      const by = [handles[to - 1]?.[1], handles[next]?.[0]].flatMap((handle) => (handle ? [handle] : []));
      line.push(...bend([anchors[to - 1]!, ...by, anchors[next]!], 60));
    }
    const asRecord = ([x, y]: Point) => ({ x, y });
    const controlPoints = Object.fromEntries(
      handles.flatMap((pair, at) => (pair ? [[at, pair.map(asRecord)]] : [])),
    );
    return { ...withinOwnBox([line]), fields: { points: anchors.map(asRecord), controlPoints, isClosePath } };
  },
  TEXT(roll) {
    const text = WORDS[roll(WORDS.length)]!;
    return { ...withinOwnBox(linesOfText(text)), text };
  },
  BITMAP(roll, [width, height]) {
    const [columns, rows] = [1 + roll(4), 1 + roll(4)];
    const cell = () => [0, 0, 128, 255, undefined][roll(5)];
    const photo = Array.from({ length: rows }, () => Array.from({ length: columns }, cell));
    photo[0]![0] = 0;
    return { width, height, lines: [rectangle(width, height)], photo };
  },
};

function withinOwnBox(lines: readonly Line[]): Drawn {
  const { left, top, right, bottom } = boxAround(lines.flat());
  const moved = lines.map((line) => line.map((point) => place(shift(-left, -top), point)));
  return { width: right - left, height: bottom - top, lines: moved };
}

/** The signs stand side by side, as wide as the font says. */
function linesOfText(text: string): Line[] {
  const lines: Point[][] = [];
  let start = 0;
  for (const sign of text) {
    const glyph = font.charToGlyph(sign);
    for (const { type, x = 0, y = 0, x1 = 0, y1 = 0 } of glyph.getPath(start, 0, FONT_SIZE)
      .commands as Command[]) {
      const line = lines.at(-1);
      if (type === 'M') lines.push([[x, y]]);
      else if (type === 'Z') line!.push(line![0]!);
      else if (type === 'L') line!.push([x, y]);
      else line!.push(...bend([line!.at(-1)!, [x1, y1], [x, y]]));
    }
    start += (glyph.advanceWidth! / font.unitsPerEm) * FONT_SIZE;
  }
  return lines;
}

/** The font has quadratic curves only. */
type Command = { type: 'M' | 'L' | 'Q' | 'Z' } & Partial<Record<'x' | 'y' | 'x1' | 'y1', number>>;

/** A curve from the first to the last point, drawn by those between; without its start. */
function bend(points: readonly Point[], parts = 12): Point[] {
  const between = ([x, y]: Point, [toX, toY]: Point, part: number): Point => [
    x + part * (toX - x),
    y + part * (toY - y),
  ];
  return Array.from({ length: parts }, (_, at) => {
    let left = points;
    while (left.length > 1)
      left = left.slice(1).map((to, from) => between(left[from]!, to, (at + 1) / parts));
    return left[0]!;
  });
}
