import { createDice, type Roll } from '@/canvas/testing/dice';
import {
  type Box,
  boxAround,
  centreOf,
  chain,
  cornersOf,
  inverse,
  type Line,
  type Move,
  mirror,
  type Point,
  place,
  shift,
  stretch,
  turn,
} from './plane';
import { DRAWN, rectangle } from './shape-kinds';

/** In which way a shape is made, as far as its drawing has to fit. */
export interface Pen {
  draws: 'line' | 'area' | 'photo';
}

/** Grey levels by row; a missing one is transparent. */
export type Photo = (number | undefined)[][];

export interface Shape<P extends Pen = Pen> {
  id: string;
  kind: 'RECT' | 'CIRCLE' | 'PATH' | 'STAR' | 'LINE' | 'PEN' | 'TEXT' | 'BITMAP';
  /** Where it is drawn at first, and how large. */
  at: Point;
  width: number;
  height: number;
  /** Within its own box. */
  lines: Line[];
  /** The corners of the box that the user sees around it. */
  frame: Line;
  /** What only its kind knows. */
  fields?: Record<string, unknown>;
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
  | { kind: 'group'; ids: string[] }
  | { kind: Unseen; ids: string[] };

/** What leaves everything as it looks. */
const UNSEEN = ['take copies', 'make paths', 'save and open', 'undo and redo'] as const;
type Unseen = (typeof UNSEEN)[number];

/** These bring their shapes together, whatever lay between them. */
export const isReordering = ({ kind }: Step) => kind === 'group' || kind === 'take copies';

/** Shapes from the bottom up, and what is done to them after they were drawn. */
export interface Drawing<P extends Pen = Pen> {
  shapes: Shape<P>[];
  steps: Step[];
}

const LAYERS = ['#000000', '#fe0002', '#2366ff'];
interface DrawingOptions<P> {
  /** Of the machine's bed, in mm. */
  bed: number;
  /** How far a design may reach on either axis; as far as the bed by default. */
  room?: Point;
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
  putOnBed(roll, shapes, options.room ?? [options.bed, options.bed]);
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
  const kind = one(KINDS[pen.draws]);
  const drawn = DRAWN[kind](roll, [side(), side()], pen.draws === 'area');
  const at: Point = [roll(bed / 2), roll(bed / 2)];
  return {
    ...{ id, kind, at, pen, fillRule: 'nonzero', frame: rectangle(drawn.width, drawn.height), ...drawn },
    isFill: pen.draws === 'area' || roll(3) === 0,
    colour: roll(0x1000000),
    layer: one(LAYERS),
    isIgnored: roll(8) === 0,
    move: shift(...at),
  };
}

const AREAS = ['RECT', 'CIRCLE', 'PATH', 'PATH', 'STAR', 'PEN', 'TEXT'] as const;
const KINDS = { line: [...AREAS, 'LINE'], area: AREAS, photo: ['BITMAP'] } as const;

// What the user does.

function randomStep(roll: Roll, shapes: readonly Shape[]): Step | undefined {
  const ids = shapes.filter(() => roll(2) === 0).map(({ id }) => id);
  if (ids.length === 0) return undefined;
  const kind = (['turn', 'mirror', 'mirror', 'stretch', 'group', ...UNSEEN] as const)[roll(9)]!;
  if (kind === 'turn') return { kind, ids, degrees: roll(360) };
  if (kind === 'mirror') return { kind, ids, isX: roll(2) === 0, isY: roll(2) === 0 };
  if (kind === 'stretch') return { kind, ids, factors: [0.5 + roll(100) / 100, 0.5 + roll(100) / 100] };
  return kind !== 'group' || ids.length > 1 ? { kind, ids } : undefined;
}

/** All of them turn about the middle of the box that is shown around them. */
function take(step: Step, shapes: readonly Shape[]): void {
  const chosen = shapes.filter(({ id }) => step.ids.includes(id));
  if (step.kind === 'make paths') for (const shape of chosen) standFrameUp(shape);
  if (!isMove(step)) return;
  const corners = chosen.flatMap(({ frame, move }) => frame.map((point) => place(move, point)));
  const change = changeOf(step, boxAround(corners));
  for (const shape of chosen) shape.move = chain(shape.move, change);
}

/** However a shape was turned, the path that is made of it is upright. */
function standFrameUp(shape: Shape): void {
  if (shape.photo) return;
  const back = inverse(shape.move);
  shape.frame = cornersOf(boxAround(outlinesOf(shape).flat())).map((corner) => place(back, corner));
}

type MovingStep = Exclude<Step, { kind: 'group' | Unseen }>;
const isMove = (step: Step): step is MovingStep => ['turn', 'mirror', 'stretch'].includes(step.kind);

function changeOf(step: MovingStep, box: Box): Move {
  if (step.kind === 'turn') return turn(step.degrees, centreOf(box));
  if (step.kind === 'mirror') return mirror(step.isX, step.isY, centreOf(box));
  return stretch(step.factors, [box.left, box.top]);
}

/** Somewhere on the bed, at its edges, or beyond them. */
function putOnBed(roll: Roll, shapes: readonly Shape[], [width, height]: Point): void {
  const box = boxOfJob(shapes);
  const offset = (side: number, low: number, high: number) => {
    const room = side - (high - low);
    const within = roll(Math.max(1, Math.floor(room)));
    const target = roll(20) === 0 ? roll(2 * side) - side / 2 : [0, room, within, within][roll(4)]!;
    return target - low;
  };
  const [x, y] = [offset(width, box.left, box.right), offset(height, box.top, box.bottom)];
  for (const shape of shapes) {
    shape.at = place(shift(x, y), shape.at);
    shape.move = chain(shape.move, shift(x, y));
  }
}
