import type { Roll } from '@/canvas/testing/dice';
import { type Box, chain, type Line, type Point, place, shift, turn } from './plane';
import { boxOfJob, choosePart, type Drawing, diceOf, type Pen, randomDrawing } from './random-shapes';
import { ellipse, rectangle } from './shape-kinds';

/** How displays are burnt. Each pen of a design has a speed of its own, by which its lines are known. */
export interface LaserPen extends Pen {
  type: string;
  speed: number;
  params: Record<string, unknown>;
  /** What the material offers in place of the user's own values. */
  official?: Record<string, unknown>;
  isOfficial: boolean;
}

export interface Mask {
  at: Point;
  width: number;
  height: number;
  degrees: number;
  isRound: boolean;
  /** Where it lies in the end. */
  lines: Line[];
}

export interface LaserDesign extends Drawing<LaserPen> {
  seed: number;
  laser: string;
  /** The side of its bed. */
  bed: number;
  mode: string;
  /** The job is made from the canvas of a page, and not by the native screens. */
  isOnPage: boolean;
  /** The shapes that are burnt, if not all. */
  chosen?: string[];
  settings: Record<string, unknown>;
  mask?: Mask;
  /** Where the user has dragged the axis of the rotary attachment, in mm from the top. */
  axis: number;
}

const BEDS: Record<string, number> = {
  ...{ SabloMax: 220, LR330: 220, LR360: 115, LR380: 220, LR390: 200, 'LR390-CLASS-4': 200, FennowMax: 300 },
};
/** These lasers have no attachments, and no reliefs. */
const FLAT_LASERS = ['LR360', 'FennowMax'];
/** Attachments take longer pieces, in mm. */
const ROOM: Record<string, (bed: number) => Point> = {
  LASER_CYLINDER: (bed) => [bed, 375],
  CONVEYOR_EXTENSION: (bed) => [610, bed],
};
const MODES = ['LASER_PLANE', 'LASER_PLANE', 'LASER_CYLINDER', 'CONVEYOR_EXTENSION', 'RELIEF_PROCESS'];
/** The same design for the same seed. */
export function randomLaserDesign(seed: number): LaserDesign {
  const roll = diceOf(seed);
  const one = <T>(list: readonly T[]) => list[roll(list.length)]!;
  const laser = one(Object.keys(BEDS));
  const mode = FLAT_LASERS.includes(laser) ? 'LASER_PLANE' : one(MODES);
  const bed = BEDS[laser]!;
  const pens = Array.from({ length: 2 + roll(4) }, (_, at) => randomPen(roll, { laser, mode, at }));
  const drawing = randomDrawing(roll, { bed, pens, room: ROOM[mode]?.(bed), hasFilledLines: true });
  const isOnPage = roll(3) === 0;
  const isPart = !isOnPage && laser !== 'FennowMax' && roll(4) === 0;
  const chosen = isPart ? choosePart(roll, drawing.shapes) : undefined;
  const isOnBed = mode === 'LASER_PLANE' || mode === 'RELIEF_PROCESS';
  const hasHeights = !isOnPage && laser !== 'FennowMax' && isOnBed && roll(4) === 0;
  for (const shape of hasHeights ? drawing.shapes : []) {
    const height = [0, 3, 3, 12.5][roll(4)];
    if (shape.leftOut !== 'ignored') shape.materialHeight = height;
  }
  const design = {
    seed,
    laser,
    bed,
    mode,
    isOnPage,
    chosen,
    axis: isOnPage && mode === 'LASER_CYLINDER' ? 20 * (seed % 5) : 0,
    settings: {
      ...randomSettings(roll, mode),
      ...(laser === 'FennowMax' && { focalLen: [null, Math.max(0, roll(35) - 5)][roll(2)] }),
    },
    ...drawing,
  };
  return roll(5) === 0 ? { ...design, mask: randomMask(roll, boxOfJob(drawing.shapes)) } : design;
}

/** The processing types of each mode, and what they make of a shape. */
const TYPES: Record<string, [type: string, draws: Pen['draws']][]> = {
  LASER_PLANE: [
    ['VECTOR_ENGRAVING', 'line'],
    ['FILL_VECTOR_ENGRAVING', 'area'],
    ['VECTOR_CUTTING', 'line'],
    ['BITMAP_ENGRAVING', 'photo'],
  ],
  RELIEF_PROCESS: [
    ['VECTOR_ENGRAVING', 'line'],
    ['INTAGLIO', 'area'],
    ['RELIEF', 'photo'],
  ],
};
const ATTACHED = TYPES.LASER_PLANE!.filter(([type]) => type !== 'VECTOR_CUTTING');

const DITHERS = ['Bayer', 'Floyd', 'Stucki', 'Atkinson', 'Jarvis', 'Sierra'];

function randomPen(roll: Roll, { laser, mode, at }: { laser: string; mode: string; at: number }): LaserPen {
  const types = TYPES[mode] ?? ATTACHED;
  const [type, draws] = types[roll(types.length)]!;
  const speed = 10 + 13 * at + roll(10);
  const values = () => ({
    power: 10 + roll(80),
    speed,
    repeat: 1 + roll(3),
    processingLightSource: laser === 'FennowMax' ? 'blue' : ['blue', 'blue', 'red'][roll(3)],
    density: [20, 30, 50][roll(3)],
    ...(type === 'FILL_VECTOR_ENGRAVING' && {
      scanAngle: [0, 0, 30, 90][roll(4)],
      angleType: 1 + roll(2),
      crossAngle: mode === 'LASER_PLANE' && roll(2) === 0,
    }),
    // Lines stay where they are drawn, whatever is asked for.
    ...(type === 'VECTOR_CUTTING' &&
      roll(3) === 0 && { enableKerf: true, kerfDistance: 0.5, enableBreakPoint: true, breakPointSize: 2 }),
    // For a picture that is burnt in dots, only the resolution counts.
    ...(type === 'BITMAP_ENGRAVING' &&
      roll(2) === 0 && {
        ...{ bitmapEngraveMode: 'dot', dotDuration: 100, dpi: [50, 75, 125][roll(3)], density: 100 },
      }),
    ...(draws === 'photo' && {
      ...{
        bitmapMode: type === 'RELIEF' ? 'grayscale' : ['grayscale', DITHERS[roll(DITHERS.length)]][roll(2)],
      },
      powerMinMaxRange: [1 + roll(9), 20 + roll(70)],
    }),
    ...(mode === 'RELIEF_PROCESS' && {
      ...{ sliceNumber: 2 + roll(5), processAngle: [0, 15][roll(2)], zAxisMove: roll(3) > 0 },
      ...{ zLayers: 1 + roll(3), zDecline: 0.1 + roll(5) / 10 },
    }),
  });
  const pen = { type, draws, speed, params: values(), isOfficial: roll(4) === 0 };
  return pen.isOfficial && roll(2) === 0 ? { ...pen, official: values() } : pen;
}

/** The values with which the pen burns. */
export const valuesOf = ({ isOfficial, official, params }: LaserPen): Record<string, unknown> =>
  (isOfficial && official) || params;

/** The blue light of an LR390 only frames. */
export const lightOf = (pen: LaserPen, { laser }: Pick<LaserDesign, 'laser'>): 'blue' | 'second' =>
  !laser.startsWith('LR390') && valuesOf(pen).processingLightSource === 'blue' ? 'blue' : 'second';

function randomMask(roll: Roll, { left, top, right, bottom }: Box): Mask {
  const [width, height] = [5 + roll(right - left), 5 + roll(bottom - top)];
  const at: Point = [left + roll(right - left), top + roll(bottom - top)];
  const degrees = [0, 0, 30, 90][roll(4)]!;
  const isRound = roll(2) === 0;
  const line = isRound ? ellipse(width, height) : rectangle(width, height);
  // The mask turns around its corner.
  const move = chain(shift(...at), turn(degrees, at));
  return { at, width, height, degrees, isRound, lines: [line.map((point) => place(move, point))] };
}

function randomSettings(roll: Roll, mode: string): Record<string, unknown> {
  return {
    pathPlanning: ['auto', 'custom', undefined][roll(3)],
    fillPlanning: ['separate', 'group'][roll(2)],
    processPath: ['layer', undefined][roll(2)],
    isProcessByLayer: roll(2) === 0,
    scanDirection: ['topToBottom', 'bottomToTop'][roll(2)],
    ...(mode === 'LASER_CYLINDER' &&
      (roll(2) === 0
        ? { rotaryAttachmentType: 'roller' }
        : { rotaryAttachmentType: 'catch', perimeter: 60 + roll(200) })),
  };
}
