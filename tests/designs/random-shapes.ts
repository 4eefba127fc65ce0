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
import { UNITING, type Uniting, unite } from './unite';

/** How a shape is burnt or printed, as far as this limits what can be drawn. */
export interface Pen {
  draws: 'line' | 'area' | 'photo';
}

/** Grey levels by row; a missing one is transparent. */
export type Photo = (number | undefined)[][];

export interface Shape<P extends Pen = Pen> {
  id: string;
  kind: 'RECT' | 'CIRCLE' | 'PATH' | 'STAR' | 'LINE' | 'PEN' | 'TEXT' | 'COMPONENT' | 'BITMAP';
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
  /** The part of a photo that is left. */
  mask?: Box;
  /** As `mask`, for a photo that was cut after all other steps: the edge of what is left, at its final place. */
  cut?: Line;
  isFill: boolean;
  fillRule: 'nonzero' | 'evenodd';
  colour: number;
  layer: string;
  /** The height of the material below it, in mm, if the user has entered one. */
  materialHeight?: number;
  pen: P;
  /** Why the shape is neither burnt nor printed, if so. */
  leftOut?: 'ignored' | 'hidden' | 'not chosen' | 'part of another';
  /** What is locked or hidden can't be selected. */
  isAside?: boolean;
  /** Copies are not drawn: a step makes them. */
  isCopy?: boolean;
  /** Moves its lines from its own box to their final place. */
  move: Move;
}

/** What the user does to some of the shapes. */
export type Step =
  | { kind: 'turn'; ids: string[]; degrees: number }
  | { kind: 'mirror'; ids: string[]; isX: boolean; isY: boolean }
  | { kind: 'stretch'; ids: string[]; factors: Point }
  | { kind: 'group'; ids: string[] }
  /** Hides the shapes one by one, or their whole layer. */
  | { kind: 'hide'; ids: string[]; layer?: string }
  | ({ kind: 'lay in a grid'; columns: number; rows: number; gap: number } & Copying)
  /** `off` is how far the centre of the ring lies from the middle. */
  | ({ kind: 'lay in a ring'; copies: number; degrees: number; isTurned: boolean; off: Point } & Copying)
  /** One path takes their place; a compound path is open where they overlap. */
  | { kind: 'unite'; ids: string[]; op: Uniting | 'compound path'; result: Shape }
  | { kind: (typeof RAISING)[number] | Unseen; ids: string[] };

interface Copying {
  ids: string[];
  /** How many shapes there were before: no copy gets the name of an older one. */
  known: number;
}

/** The first copy takes the place of the shape itself. */
export const copyId = (id: string, copy: number, { known }: Copying) =>
  copy > 0 ? `${id}.${known + copy}` : id;

/** Steps that don't change how the design looks. */
const UNSEEN = [
  ...(['take copies', 'make paths', 'save and open', 'undo and redo', 'lock'] as const),
  ...(['ungroup', 'look inside', 'type the same numbers'] as const),
] as const;
type Unseen = (typeof UNSEEN)[number];

/** These steps put their shapes next to each other in the order, whatever lay between them. */
export const REORDERING = ['group', 'take copies', 'lay in a grid', 'lay in a ring'] as const;

/** These steps keep the order of the selected shapes. */
export const RAISING = ['bring to the front', 'send to the back'] as const;

/** Shapes from the bottom up, and what is done to them after they were drawn. */
export interface Drawing<P extends Pen = Pen> {
  shapes: Shape<P>[];
  steps: Step[];
}

const LAYERS = ['#000000', '#fe0002', '#2366ff'];
interface DrawingOptions<P> {
  /** The side of the machine's bed, in mm. */
  bed: number;
  /** How far a design may reach on either axis; as far as the bed by default. */
  room?: Point;
  pens: P[];
  /** Some photos are cut. */
  hasMasks?: boolean;
  /** Straight lines may be filled: they look as ever. */
  hasFilledLines?: boolean;
  /** Steps that the user doesn't take. */
  without?: readonly Step['kind'][];
}

/** Random numbers for a seed. Neighbouring seeds give unrelated numbers. */
export function diceOf(seed: number): Roll {
  let state = seed;
  for (let turn = 0; turn < 3; turn++) state = Math.imul(state ^ (state >>> 16), 0x45d9f3b);
  return createDice(state);
}

/** Most drawings lie on the bed or at its edges, a few beyond them. */
export function randomDrawing<P extends Pen>(roll: Roll, options: DrawingOptions<P>): Drawing<P> {
  const count = 1 + roll(6);
  const shapes = Array.from({ length: count }, (_, at) => randomShape(roll, `shape${at}`, options));
  delete shapes[0]!.leftOut;
  const steps: Step[] = [];
  for (let count = roll(5); count > 0; count--) {
    const step = randomStep(roll, shapes, options, steps);
    if (!step) continue;
    take(step, shapes);
    steps.push(step);
  }
  putOnBed(roll, shapes, options.room ?? [options.bed, options.bed]);
  return { shapes, steps };
}

/** Whether this is the first shape, or a copy of it. */
const isFirst = ({ id }: Pick<Shape, 'id'>) => id.startsWith('shape0');

/** Lets the user choose only some shapes for the job: at least the first one. */
export function choosePart(roll: Roll, shapes: readonly Shape[]): string[] {
  const left = shapes.filter(({ leftOut }) => leftOut !== 'part of another');
  for (const shape of left) if (!isFirst(shape) && roll(2)) shape.leftOut = 'not chosen';
  return left.flatMap(({ id, leftOut }) => (leftOut === 'not chosen' ? [] : id));
}

/** The box around everything that is burnt or printed. */
export const boxOfJob = (shapes: readonly Shape[]): Box =>
  boxAround(shapes.flatMap((shape) => (shape.leftOut ? [] : outlinesOf(shape).flat())));

/** The box around everything that belongs to a shape, even where it shows nothing. */
export const boxOfShape = (shape: Shape): Box =>
  boxAround([...outlinesOf(shape).flat(), ...shape.frame.map((corner) => place(shape.move, corner))]);

/** Where the lines of a shape lie in the end. */
export const outlinesOf = ({ lines, move }: Shape): Line[] =>
  lines.map((line) => line.map((point) => place(move, point)));

function randomShape<P extends Pen>(
  roll: Roll,
  id: string,
  { bed, pens, hasMasks, hasFilledLines }: DrawingOptions<P>,
): Shape<P> {
  const one = <T>(list: readonly T[]) => list[roll(list.length)]!;
  const pen = one(pens);
  // Some are smaller than a millimetre.
  const side = () => (pen.draws === 'line' && roll(8) === 0 ? (1 + roll(9)) / 10 : 4 + roll(bed / 5));
  const kind = one(KINDS[hasFilledLines && pen.draws === 'area' ? 'line' : pen.draws]);
  const drawn = DRAWN[kind](roll, [side(), side()], pen.draws === 'area');
  const at: Point = [roll(bed / 2), roll(bed / 2)];
  const mask =
    hasMasks && !drawn.fields?.isInComponent && roll(2) === 0 ? randomMask(roll, drawn) : undefined;
  return {
    ...{ id, kind, at, pen, fillRule: 'nonzero', frame: rectangle(drawn.width, drawn.height), ...drawn },
    ...(mask && { mask, frame: cornersOf(mask) }),
    isFill: pen.draws === 'area' || roll(3) === 0,
    colour: roll(0x1000000),
    layer: one(LAYERS),
    leftOut: roll(8) === 0 ? 'ignored' : undefined,
    move: shift(...at),
  };
}

function randomMask(roll: Roll, { width, height }: { width: number; height: number }): Box {
  const part = (side: number, from: number) => (side * (from + roll(4))) / 10;
  return { left: part(width, 0), top: part(height, 0), right: part(width, 6), bottom: part(height, 6) };
}

const AREAS = ['RECT', 'CIRCLE', 'PATH', 'PATH', 'STAR', 'PEN', 'TEXT', 'TEXT', 'COMPONENT'] as const;
const KINDS = { line: [...AREAS, 'LINE'], area: AREAS, photo: ['BITMAP'] } as const;

// What the user does.

const KINDS_OF_STEP = [
  ...['turn', 'mirror', 'mirror', 'stretch', 'group', 'hide', 'lay in a grid', 'lay in a ring', 'unite'],
  ...RAISING,
  ...UNSEEN,
] as Step['kind'][];

function randomStep(
  roll: Roll,
  shapes: readonly Shape[],
  { bed, without = [] }: Pick<DrawingOptions<Pen>, 'bed' | 'without'>,
  before: readonly Step[],
): Step | undefined {
  const chosen = shapes.filter(({ isAside }) => !isAside && roll(2) === 0);
  const ids = chosen.map(({ id }) => id);
  const kinds = KINDS_OF_STEP.filter((kind) => !without.includes(kind));
  const kind = kinds[roll(kinds.length)]!;
  if (ids.length === 0) return undefined;
  if (kind === 'turn') return { kind, ids, degrees: roll(360) };
  if (kind === 'mirror') return { kind, ids, isX: roll(2) === 0, isY: roll(2) === 0 };
  if (kind === 'stretch') return { kind, ids, factors: [0.5 + roll(100) / 100, 0.5 + roll(100) / 100] };
  if (kind === 'lay in a grid' || kind === 'lay in a ring') {
    const { left, top, right, bottom } = boxOfSelection(chosen);
    const room = Math.floor((0.8 * bed) / Math.max(right - left, bottom - top));
    // The box around a single skewed shape is turned with it.
    if (room < 2 || (chosen.length === 1 && isSkewed(chosen[0]!))) return undefined;
    const known = shapes.length;
    const [one, other] = [1 + roll(Math.min(3, room)), 1 + roll(Math.min(3, room))];
    if (kind === 'lay in a grid') return { kind, ids, known, columns: one, rows: other, gap: roll(40) / 10 };
    const off: Point = [roll(20), roll(20)];
    return { kind, ids, known, copies: one + 1, degrees: roll(180), isTurned: roll(2) === 0, off };
  }
  if (kind === 'unite') {
    // The result is like the lowest one.
    const isInOrder = !before.some((step) => (REORDERING as readonly string[]).includes(step.kind));
    return isInOrder ? randomUnion(roll, chosen, shapes) : undefined;
  }
  if (kind === 'make paths') {
    // Photos have no paths.
    const drawn = chosen.filter(({ photo }) => !photo).map(({ id }) => id);
    return drawn.length > 0 ? { kind, ids: drawn } : undefined;
  }
  // The first shape stays visible, so that something is left.
  if (kind === 'hide') {
    const layer = roll(2) === 0 ? chosen[0]!.layer : undefined;
    const hidden = layer ? shapes.filter((shape) => shape.layer === layer) : chosen;
    return hidden.some(isFirst) ? undefined : { kind, ids: hidden.map(({ id }) => id), layer };
  }
  return kind !== 'group' || ids.length > 1 ? { kind, ids } : undefined;
}

/** These shapes can't be united: lines may be open, and photos have no outlines. */
const LINES: readonly Shape['kind'][] = ['LINE', 'PEN', 'BITMAP'];

function randomUnion(
  roll: Roll,
  chosen: readonly Shape[],
  shapes: readonly Shape[],
): Extract<Step, { kind: 'unite' }> | undefined {
  const parts = chosen.filter(({ kind }) => !LINES.includes(kind));
  const [lowest] = parts;
  if (!lowest || parts.length < 2) return undefined;
  const op = [...UNITING, 'compound path' as const][roll(UNITING.length + 1)]!;
  const areas = parts.map((shape) => ({ ...shape, lines: outlinesOf(shape) }));
  const lines = op === 'compound path' ? areas.flatMap((area) => area.lines) : unite(op, areas);
  if (lines.length === 0) return undefined;
  const isFill =
    { difference: lowest.isFill, 'compound path': parts.some((part) => part.isFill) }[op as string] ??
    parts.every((part) => part.isFill);
  const pen = parts.find((part) => isFill || part.pen.draws === 'line')?.pen;
  if (!pen) return undefined;
  const namesake = parts.find(isFirst) ?? lowest;
  const result: Shape = {
    ...{ ...lowest, lines, kind: 'PATH', fillRule: 'evenodd', isCopy: true, move: shift(0, 0) },
    ...{ id: `${namesake.id}.${shapes.length}`, pen, isFill, leftOut: namesake.leftOut },
    frame: cornersOf(boxAround(lines.flat())),
  };
  return { kind: 'unite', ids: parts.map(({ id }) => id), op, result };
}

const isSkewed = ({ move: [a, b, c, d] }: Shape) => Math.abs(a * c + b * d) > 1e-6;

const boxOfSelection = (chosen: readonly Shape[]): Box =>
  boxAround(chosen.flatMap(({ frame, move }) => frame.map((point) => place(move, point))));

/** Applies a step to its shapes. They turn around the middle of the box that is shown around all of them. */
function take(step: Step, shapes: Shape[]): void {
  const chosen = shapes.filter(({ id }) => step.ids.includes(id));
  if (step.kind === 'make paths') for (const shape of chosen) standFrameUp(shape);
  if (step.kind === 'hide') for (const shape of chosen) shape.leftOut ??= 'hidden';
  if (step.kind === 'hide' || step.kind === 'lock') for (const shape of chosen) shape.isAside = true;
  if (step.kind === 'bring to the front' || step.kind === 'send to the back') {
    const others = shapes.filter((shape) => !chosen.includes(shape));
    const order = step.kind === 'send to the back' ? [...chosen, ...others] : [...others, ...chosen];
    shapes.splice(0, shapes.length, ...order);
  }
  if (step.kind === 'unite') {
    // A compound path lies where the highest one was.
    const place = step.op === 'compound path' ? chosen.at(-1)! : chosen[0]!;
    shapes.splice(shapes.indexOf(place), 0, step.result);
    for (const shape of chosen) Object.assign(shape, { leftOut: 'part of another', isAside: true });
    return;
  }
  const box = boxOfSelection(chosen);
  const [first, ...others] = changesOf(step, box);
  if ('known' in step) {
    for (const [at, change] of others.entries()) {
      const copies = chosen.map((shape) => ({
        ...{ ...shape, id: copyId(shape.id, at + 1, step), isCopy: true },
        move: chain(shape.move, change),
      }));
      shapes.push(...copies);
    }
  }
  if (first) for (const shape of chosen) shape.move = chain(shape.move, first);
}
/** A path that is made of a turned shape has an upright frame. */
function standFrameUp(shape: Shape): void {
  if (shape.photo) return;
  const back = inverse(shape.move);
  shape.frame = cornersOf(boxAround(outlinesOf(shape).flat())).map((corner) => place(back, corner));
}

/** The moves of the selected shapes: several if they are copied. */
function changesOf(step: Step, box: Box): Move[] {
  const centre = centreOf(box);
  if (step.kind === 'turn') return [turn(step.degrees, centre)];
  if (step.kind === 'mirror') return [mirror(step.isX, step.isY, centre)];
  if (step.kind === 'stretch') return [stretch(step.factors, [box.left, box.top])];
  if (step.kind === 'lay in a grid') {
    const { columns, rows, gap } = step;
    const [width, height] = [box.right - box.left + gap, box.bottom - box.top + gap];
    return Array.from({ length: columns * rows }, (_, at) =>
      shift((at % columns) * width, Math.floor(at / columns) * height),
    );
  }
  if (step.kind !== 'lay in a ring') return [];
  const { copies, degrees, isTurned, off } = step;
  return Array.from({ length: copies }, (_, at) => {
    const turned = turn(at * degrees, place(shift(...off), centre));
    if (isTurned) return turned;
    const [x, y] = place(turned, centre);
    return shift(x - centre[0], y - centre[1]);
  });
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
