/*
 * Makes the outlines of each kind of shape from random numbers, together with the fields that only
 * this kind has. The entries of one table build their lines in any convenient place; most then
 * pass them through a helper that moves them to a box starting at [0, 0] and measures their size.
 * Text takes its characters from a font file that is read once on loading, sets them in rows and
 * may bend these around a point. Curves end up as short straight lines, so callers only ever
 * handle points.
 */
import { readFileSync } from 'node:fs';
import { parse } from 'opentype.js/dist/opentype.mjs';
import type { Roll } from '@/canvas/testing/dice';
import { boxAround, chain, cornersOf, type Line, type Point, place, shift, turn } from './plane';
import type { Shape } from './random-shapes';

/**
 * No word may contain a blank: the middle of a character is measured from its outline, and a blank
 * has none.
 */
const WORDS = ['Zoe', 'HELLO', 'AVATAR', 'g8&', 'B'];

/** A font size of 72 points, in mm. */
const FONT_SIZE = 25.4;
const fontFile = readFileSync(
  new URL('../../node_modules/@fontsource/noto-sans/files/noto-sans-latin-400-normal.woff', import.meta.url),
);
/**
 * Copying the bytes gives a buffer with nothing but the font in it; the one behind a Node buffer
 * may be larger and start elsewhere.
 */
const font = parse(new Uint8Array(fontFile).buffer);

/** A shape as it is drawn at first. */
export type Drawn = Pick<Shape, 'width' | 'height' | 'lines'> &
  Partial<Pick<Shape, 'text' | 'photo' | 'fillRule' | 'fields'>>;

export const rectangle = (width: number, height: number): Line =>
  cornersOf({ left: 0, top: 0, right: width, bottom: height });

export function ellipse(width: number, height: number): Line {
  // One side per degree. At a radius of 25 mm the lines are off by about 0.001 mm. The extra point
  // at the end repeats the first and closes the outline.
  const sides = 360;
  return Array.from({ length: sides + 1 }, (_, at) => {
    const angle = (at / sides) * 2 * Math.PI;
    return [(width / 2) * (1 + Math.cos(angle)), (height / 2) * (1 + Math.sin(angle))];
  });
}

/**
 * The order and number of rolls belong to the result: one roll more or less changes everything
 * that the same seed gives afterwards.
 */
export const DRAWN: Record<Shape['kind'], (roll: Roll, size: Point, isClosed: boolean) => Drawn> = {
  RECT: (_, [width, height]) => ({ width, height, lines: [rectangle(width, height)] }),
  CIRCLE: (_, [width, height]) => ({ width, height, lines: [ellipse(width, height)] }),
  PATH(roll, [width, height]) {
    // A polygon around the middle, and perhaps a hole in it.
    const corners = 3 + roll(6);
    const star = Array.from({ length: corners }, (_, at): Point => {
      // Each corner strays by less than half a step, so the angles keep rising. Even with three
      // corners the widest gap is 1.49 / 3 of a turn, about 179 degrees, so the middle stays
      // inside.
      const angle = ((at + roll(50) / 100) / corners) * 2 * Math.PI;
      const reach = 0.6 + roll(40) / 100;
      return [(width / 2) * (1 + reach * Math.cos(angle)), (height / 2) * (1 + reach * Math.sin(angle))];
    });
    const outer = [...star, star[0]!];
    const middle: Point = [width / 2, height / 2];
    // Halfway between each corner and the middle, so the hole is the same polygon at half the size
    // and can't cross the outer one.
    const hole = outer.map(([x, y]): Point => [(x + middle[0]) / 2, (y + middle[1]) / 2]);
    const isEvenOdd = roll(2) === 0;
    // Both rules leave the hole open: two outlines in the same direction count 2, which is even,
    // and a reversed one brings the count back to 0.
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
    // These keep the size that was asked for, while the box is measured. With 3 tips and a depth
    // of 0.3, a star of height 20 only reaches from 0 to 15.
    const fields = { count: tips, starInnerScale: depth, oWidth: width, oHeight: height };
    return { ...withinOwnBox([star]), fields };
  },
  LINE(roll, [width, height]) {
    // Horizontal, vertical or slanting.
    const ends: Point[] = [
      [width, height],
      [width, -height],
      [width, 0],
      [0, height],
    ];
    const end = ends[roll(ends.length)]!;
    return { ...withinOwnBox([[[0, 0], end]]), fields: { endPoint: { x: end[0], y: end[1] } } };
  },
  PEN(roll, [width, height], isClosed) {
    const someone = (): Point => [roll(10 * width) / 10, roll(10 * height) / 10];
    const anchors = Array.from({ length: 3 + roll(3) }, someone);
    // A line without any length would not be drawn.
    if (new Set(anchors.map(String)).size === 1) anchors[0] = [width, height];
    // A corner has no handles.
    const handles = anchors.map(() => (roll(2) ? [someone(), someone()] : undefined));
    const isClosePath = isClosed || roll(2) === 0;
    const line = [anchors[0]!];
    for (let to = 1; to < anchors.length + Number(isClosePath); to++) {
      const next = to % anchors.length;
      // A pair holds the handle towards the previous anchor, then the one towards the next. A
      // stretch thus has two to four points: a straight line, or a curve with one or two handles.
      const by = [handles[to - 1]?.[1], handles[next]?.[0]].flatMap((handle) => (handle ? [handle] : []));
      line.push(...bend([anchors[to - 1]!, ...by, anchors[next]!], 60));
    }
    const asRecord = ([x, y]: Point) => ({ x, y });
    const controlPoints = Object.fromEntries(
      handles.flatMap((pair, at) => (pair ? [[at, pair.map(asRecord)]] : [])),
    );
    return { ...withinOwnBox([line]), fields: { points: anchors.map(asRecord), controlPoints, isClosePath } };
  },
  TEXT(roll, _, isArea) {
    const word = () => WORDS[roll(WORDS.length)]!;
    const text = roll(3) === 0 ? `${word()}\n${word()}` : word();
    const style: TextStyle = {
      align: (['left', 'center', 'right'] as const)[roll(3)]!,
      letterSpacing: roll(3) === 0 ? roll(5) : 0,
      leading: roll(3) === 0 ? roll(5) : 0,
      curveX: 40 + roll(40),
      curveY: roll(3) === 0 ? roll(60) - 30 : 0,
    };
    // Not for a bent text of lines: where its characters overlap, welding would remove lines.
    const isWeld = (isArea || style.curveY === 0) && roll(3) === 0;
    // The box comes from the turned boxes of the characters, not from their ink, so a bent text
    // may have some room around its lines.
    return { ...withinOwnBox(...linesOfText(text, style)), text, fields: { ...style, isWeld } };
  },
  COMPONENT(roll, [width, height], isFill) {
    // The gap also picks the variant: 1 is a grid whose part takes its width from `props`, 2 a
    // grid of nested components, 3 a ring of nested components.
    const [columns, rows, gap] = [1 + roll(2), 1 + roll(2), 1 + roll(3)];
    const [ownWidth, ownHeight] = [width / columns, height / rows];
    const isRound = roll(2) === 0;
    const part = isRound ? ellipse(ownWidth, ownHeight) : rectangle(ownWidth, ownHeight);
    // The centre lies 1 mm beyond the part's far corner. Up to four quarter turns therefore put
    // each copy into a quadrant of its own, and none overlap.
    const [copies, step, middle] = [columns * rows, 90, [ownWidth + 1, ownHeight + 1] as const];
    const isRing = gap > 2;
    const moves = Array.from({ length: copies }, (_, at) =>
      isRing
        ? turn(at * step, middle)
        : shift((at % columns) * (ownWidth + gap), Math.floor(at / columns) * (ownHeight + gap)),
    );
    const copiesOf = (line: Line) => moves.map((move) => line.map((point) => place(move, point)));
    const box = copiesOf(rectangle(ownWidth, ownHeight)).flat();
    // Copies in a ring may reach below zero. Four parts of 4 by 10 around [5, 11] begin at -6, so
    // `offsetX` becomes 6.
    const { left, top } = boxAround(box);
    const shape = { type: isRound ? 'CIRCLE' : 'RECT', height: ownHeight, offsetX: 0, offsetY: 0, isFill };
    // A component may contain another one.
    const template = [{ ...shape, id: 'inner', width: ownWidth }];
    const item =
      gap > 1 ? { type: 'COMPONENT', offsetX: 0, offsetY: 0, template } : { ...shape, width: '{{width}}' };
    const ring = { copies, step, x: middle[0], y: middle[1], rotateSelf: true };
    const grid = { colNum: columns, rowNum: rows, colSpace: gap, rowSpace: gap };
    const fields = {
      ...{ offsetX: -left, offsetY: -top },
      props: { width: { value: ownWidth } },
      template: [{ ...item, id: 'part' }],
      operations: [isRing ? { key: 'radialArray', params: ring } : { key: 'linearArray', params: grid }],
    };
    return { ...withinOwnBox(copiesOf(part), box), fields };
  },
  BITMAP(roll, [width, height]) {
    const [columns, rows] = [1 + roll(4), 1 + roll(4)];
    const cell = () => [0, 0, 128, 255, undefined][roll(5)];
    const photo = Array.from({ length: rows }, () => Array.from({ length: columns }, cell));
    // One black cell is certain, so a photo is never wholly white or transparent.
    photo[0]![0] = 0;
    return {
      width,
      height,
      lines: [rectangle(width, height)],
      photo,
      fields: { isInComponent: roll(5) === 0 },
    };
  },
};

/**
 * Pass `within` if the box should be measured from other points than the lines themselves; the
 * lines are moved by the same amount either way.
 */
function withinOwnBox(lines: readonly Line[], within: readonly Point[] = lines.flat()): Drawn {
  const { left, top, right, bottom } = boxAround(within);
  const moved = lines.map((line) => line.map((point) => place(shift(-left, -top), point)));
  return { width: right - left, height: bottom - top, lines: moved };
}

/** Spacings are tenths of the font size. */
interface TextStyle {
  align: 'left' | 'center' | 'right';
  letterSpacing: number;
  leading: number;
  /** A point of the circle that bends the text, from the text's middle. */
  curveX: number;
  curveY: number;
}

interface Sign {
  lines: Line[];
  /** Its middle, at which it stands on a circle. */
  middle: number;
  row: number;
}

const em = (units: number) => (units / font.unitsPerEm) * FONT_SIZE;

/** Draws a text: its characters stand side by side, as wide as the font says. */
function linesOfText(text: string, style: TextStyle): [lines: Line[], within: Point[]] {
  const { align, letterSpacing, leading } = style;
  const gap = (letterSpacing * FONT_SIZE) / 10;
  const rows = text.split('\n');
  // Starting at minus one gap cancels the one after the last character: three characters with a
  // gap of 2.54 mm get 5.08 mm in total.
  const widthOf = (row: string) =>
    [...row].reduce((sum, sign) => sum + em(font.charToGlyph(sign).advanceWidth!) + gap, -gap);
  const widest = Math.max(...rows.map(widthOf));
  const signs = rows.flatMap((row, at) => {
    const free = widest - widthOf(row);
    let start = { left: 0, center: free / 2, right: free }[align];
    return [...row].map((sign): Sign => {
      const lines = linesOfSign(sign, start, at * pitchOf(leading));
      const { left, right } = boxAround(lines.flat());
      // Characters advance by their own widths, without kerning between pairs. As this changes
      // `start`, they must be handled from left to right.
      start += em(font.charToGlyph(sign).advanceWidth!) + gap;
      return { lines, middle: (left + right) / 2, row: at };
    });
  });
  const bent = bendText(signs, style);
  return [bent.flatMap(({ lines }) => lines), bent.flatMap(({ corners }) => corners)];
}

/** The distance from line to line. */
function pitchOf(leading: number): number {
  const { ascender, descender, tables } = font as unknown as FontHeights;
  // The descender is negative below the baseline, so subtracting it adds to the height.
  return em(ascender - descender + (tables.hhea?.lineGap ?? 0)) + (leading * FONT_SIZE) / 10;
}
interface FontHeights {
  ascender: number;
  descender: number;
  tables: { hhea?: { lineGap: number }; os2: { sCapHeight: number } };
}

/** All lines lie around one point below or above the text. */
function bendText(signs: readonly Sign[], { align, leading, curveX, curveY }: TextStyle) {
  const { left, top, right, bottom } = boxAround(signs.flatMap(({ lines }) => lines.flat()));
  const x = { left, center: (left + right) / 2, right }[align];
  const side = Math.sign(curveY);
  // The circle passes through the text's middle and the curve point. For 40 and 20 this is (1600 +
  // 400) / 40 = 50. Without a bend it is infinite, but then `side` is 0 and nothing uses it.
  const radius = (curveX ** 2 + curveY ** 2) / (2 * Math.abs(curveY));
  const centre: Point = [x, (top + bottom) / 2 + side * radius];
  const capitals = em((font as unknown as FontHeights).tables.os2.sCapHeight);
  return signs.map(({ lines, middle, row }) => {
    // By its foot or by its head, which is nearer to the centre.
    const foot = row * pitchOf(leading) - (side > 0 ? 0 : capitals);
    // The distance along the row becomes an arc of the same length: 10 mm from `x`, at 50 mm from
    // the centre, is 0.2 radians or about 11.5 degrees.
    const degrees = ((side * (middle - x)) / Math.abs(centre[1] - foot)) * (180 / Math.PI);
    // The character first goes straight above or below the centre, and only the turn takes it
    // sideways. Without the shift its distance would count twice.
    const move = side ? chain(shift(x - middle, 0), turn(degrees, centre)) : shift(0, 0);
    const bend = (line: Line) => line.map((point) => place(move, point));
    return { lines: lines.map(bend), corners: bend(cornersOf(boxAround(lines.flat()))) };
  });
}

function linesOfSign(sign: string, left: number, baseline: number): Line[] {
  const lines: Point[][] = [];
  const { commands } = font.charToGlyph(sign).getPath(left, baseline, FONT_SIZE);
  for (const { type, x = 0, y = 0, x1 = 0, y1 = 0 } of commands as Command[]) {
    const line = lines.at(-1);
    // An outline must be opened by "M" before the other commands can add to it. Letters with holes
    // give several outlines.
    if (type === 'M') lines.push([[x, y]]);
    else if (type === 'Z') line!.push(line![0]!);
    else if (type === 'L') line!.push([x, y]);
    else line!.push(...bend([line!.at(-1)!, [x1, y1], [x, y]]));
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
    // Each round replaces neighbouring points by one between them until a single point is left.
    // Halfway along [0, 0], [2, 4], [4, 0] this gives [1, 2] and [3, 2], then [2, 2].
    let left = points;
    while (left.length > 1)
      left = left.slice(1).map((to, from) => between(left[from]!, to, (at + 1) / parts));
    return left[0]!;
  });
}
