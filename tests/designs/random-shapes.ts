import { readFileSync } from 'node:fs';
import { parse } from 'opentype.js/dist/opentype.mjs';
import { createDice, type Roll } from '@/canvas/testing/dice';
import {
  type Box,
  boxAround,
  centreOf,
  chain,
  cornersOf,
  type Line,
  type Move,
  mirror,
  type Point,
  place,
  shift,
  stretch,
  turn,
} from './plane';

/** In which way a shape is made, as far as its drawing has to fit. */
export interface Pen {
  draws: 'line' | 'area' | 'photo';
}

/** Grey levels by row; a missing one is transparent. */
export type Photo = (number | undefined)[][];

export interface Shape<P extends Pen = Pen> {
  id: string;
  kind: 'RECT' | 'CIRCLE' | 'PATH' | 'TEXT' | 'BITMAP';
  /** Where it is drawn at first, and how large. */
  at: Point;
  width: number;
  height: number;
  /** Within its own box. */
  lines: Line[];
  text?: string;
  photo?: Photo;
  isFill: boolean;
  fillRule: 'nonzero' | 'evenodd';
  colour: number;
  layer: string;
  pen: P;
  isIgnored: boolean;
  /** From its own box to where it lies in the end. */
  move: Move;
}

/** What the user does to some of the shapes. */
export type Step =
  | { kind: 'turn'; ids: string[]; degrees: number }
  | { kind: 'mirror'; ids: string[]; isX: boolean; isY: boolean }
  | { kind: 'stretch'; ids: string[]; factors: Point }
  | { kind: 'group'; ids: string[] };

/** Shapes from the bottom up, and what is done to them after they were drawn. */
export interface Drawing<P extends Pen = Pen> {
  shapes: Shape<P>[];
  steps: Step[];
}

const LAYERS = ['#000000', '#fe0002', '#2366ff'];
const WORDS = ['Zoe', 'HELLO', 'AVATAR', 'g8&', 'B'];

/** In mm, of 72 points. */
const FONT_SIZE = 25.4;
const fontFile = readFileSync(
  new URL('../../node_modules/@fontsource/noto-sans/files/noto-sans-latin-400-normal.woff', import.meta.url),
);
const font = parse(new Uint8Array(fontFile).buffer);

interface DrawingOptions<P> {
  /** Of the machine's bed, in mm. */
  bed: number;
  pens: P[];
}

/** Neighbours among the seeds have nothing in common. */
export function diceOf(seed: number): Roll {
  let state = seed;
  for (let turn = 0; turn < 3; turn++) state = Math.imul(state ^ (state >>> 16), 0x45d9f3b);
  return createDice(state);
}

/** Most drawings lie on the bed or at its edges, a few beyond them. */
export function randomDrawing<P extends Pen>(roll: Roll, options: DrawingOptions<P>): Drawing<P> {
  const count = 1 + roll(6);
  const shapes = Array.from({ length: count }, (_, at) => randomShape(roll, `shape${at}`, options));
  shapes[0]!.isIgnored = false;
  const steps = Array.from({ length: roll(5) }, () => randomStep(roll, shapes)).flatMap((step) => step ?? []);
  for (const step of steps) take(step, shapes);
  putOnBed(roll, shapes, options.bed);
  return { shapes, steps };
}

/** Around all that is made. */
export const boxOfJob = (shapes: readonly Shape[]): Box =>
  boxAround(shapes.flatMap((shape) => (shape.isIgnored ? [] : outlinesOf(shape).flat())));

/** Where the lines of a shape lie in the end. */
export const outlinesOf = ({ lines, move }: Shape): Line[] =>
  lines.map((line) => line.map((point) => place(move, point)));

function randomShape<P extends Pen>(roll: Roll, id: string, { bed, pens }: DrawingOptions<P>): Shape<P> {
  const one = <T>(list: readonly T[]) => list[roll(list.length)]!;
  const pen = one(pens);
  const side = () => 4 + roll(bed / 5);
  const kind = pen.draws === 'photo' ? 'BITMAP' : one(['RECT', 'CIRCLE', 'PATH', 'PATH', 'TEXT'] as const);
  const drawn = DRAWN[kind](roll, [side(), side()]);
  const at: Point = [roll(bed / 2), roll(bed / 2)];
  return {
    ...{ id, kind, at, pen, fillRule: 'nonzero', ...drawn },
    isFill: pen.draws === 'area' || roll(3) === 0,
    colour: roll(0x1000000),
    layer: one(LAYERS),
    isIgnored: roll(8) === 0,
    move: shift(...at),
  };
}

type Drawn = Pick<Shape, 'width' | 'height' | 'lines'> & Partial<Pick<Shape, 'text' | 'photo' | 'fillRule'>>;

export const rectangle = (width: number, height: number): Line =>
  cornersOf({ left: 0, top: 0, right: width, bottom: height });

export function ellipse(width: number, height: number): Line {
  const sides = 360;
  return Array.from({ length: sides + 1 }, (_, at) => {
    const angle = (at / sides) * 2 * Math.PI;
    return [(width / 2) * (1 + Math.cos(angle)), (height / 2) * (1 + Math.sin(angle))];
  });
}

const DRAWN: Record<Shape['kind'], (roll: Roll, size: Point) => Drawn> = {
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
      else line!.push(...curve(line!.at(-1)!, [x1, y1], [x, y]));
    }
    start += (glyph.advanceWidth! / font.unitsPerEm) * FONT_SIZE;
  }
  return lines;
}

/** The font has quadratic curves only. */
type Command = { type: 'M' | 'L' | 'Q' | 'Z' } & Partial<Record<'x' | 'y' | 'x1' | 'y1', number>>;

function curve(from: Point, by: Point, to: Point): Point[] {
  const parts = 12;
  return Array.from({ length: parts }, (_, at) => {
    const part = (at + 1) / parts;
    const [start, middle, end] = [(1 - part) ** 2, 2 * part * (1 - part), part ** 2];
    return [start * from[0] + middle * by[0] + end * to[0], start * from[1] + middle * by[1] + end * to[1]];
  });
}

// What the user does.

function randomStep(roll: Roll, shapes: readonly Shape[]): Step | undefined {
  const ids = shapes.filter(() => roll(2) === 0).map(({ id }) => id);
  if (ids.length === 0) return undefined;
  const kind = (['turn', 'mirror', 'mirror', 'stretch', 'group'] as const)[roll(5)]!;
  if (kind === 'turn') return { kind, ids, degrees: roll(360) };
  if (kind === 'mirror') return { kind, ids, isX: roll(2) === 0, isY: roll(2) === 0 };
  if (kind === 'stretch') return { kind, ids, factors: [0.5 + roll(100) / 100, 0.5 + roll(100) / 100] };
  return ids.length > 1 ? { kind, ids } : undefined;
}

/** All of them turn about the middle of the box that is shown around them. */
function take(step: Step, shapes: readonly Shape[]): void {
  if (step.kind === 'group') return;
  const chosen = shapes.filter(({ id }) => step.ids.includes(id));
  const corners = chosen.flatMap(({ width, height, move }) =>
    rectangle(width, height).map((point) => place(move, point)),
  );
  const change = changeOf(step, boxAround(corners));
  for (const shape of chosen) shape.move = chain(shape.move, change);
}

function changeOf(step: Exclude<Step, { kind: 'group' }>, box: Box): Move {
  if (step.kind === 'turn') return turn(step.degrees, centreOf(box));
  if (step.kind === 'mirror') return mirror(step.isX, step.isY, centreOf(box));
  return stretch(step.factors, [box.left, box.top]);
}

/** Somewhere on the bed, at its edges, or beyond them. */
function putOnBed(roll: Roll, shapes: readonly Shape[], bed: number): void {
  const box = boxOfJob(shapes);
  const offset = (low: number, high: number) => {
    const room = bed - (high - low);
    const within = roll(Math.max(1, Math.floor(room)));
    const target = roll(20) === 0 ? roll(2 * bed) - bed / 2 : [0, room, within, within][roll(4)]!;
    return target - low;
  };
  const [x, y] = [offset(box.left, box.right), offset(box.top, box.bottom)];
  for (const shape of shapes) {
    shape.at = place(shift(x, y), shape.at);
    shape.move = chain(shape.move, shift(x, y));
  }
}
