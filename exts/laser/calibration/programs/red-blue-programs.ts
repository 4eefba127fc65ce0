/*
 * Puts together, as G-code text, the programs that burn the marks for aligning the two lights of a
 * laser. Each exported function takes no input and joins its parts in running order: notes and
 * preparation, head, one block per burning step, tail. Most marks begin as shapes that rasterLines
 * turns into rows; only the blue mark of the UV machines is a path of points. No state is kept, so
 * the same call gives the same text.
 */
import {
  accessoryLines,
  bitmapConfig,
  blockConfig,
  blockHead,
  blockTail,
  head,
  homeLines,
  lightLine,
  note,
  program,
  tail,
  timeConfig,
} from './program-parts';
import { mm, rasterLines } from './raster';
import { allOf, cross, ring, squareOutline } from './shapes';

// Each light engraves a cross of its own on a sheet of paper: the second one within a ring, the blue one within a square.
// With them, the camera sees where the lights really hit.

const ROW = 0.1;
/** The distance from the middle of a mark to the end of its cross, in mm. */
const ARM = 2;
/**
 * Rounded, as dividing by a decimal step can miss the whole number slightly. An arm of 2 gives 4 /
 * 0.1 = 40 rows.
 */
const rows = (length: number) => Math.round(length / ROW);

interface Place {
  x: number;
  y: number;
}

const markCross = (at: Place) => cross({ ...at, arm: ARM, width: 0.2 });
/**
 * At 0.05 mm from the middle row, only the column around 1.05 mm lies between both radii, so the
 * line there is one pixel wide.
 */
const markRing = (at: Place) => ring({ ...at, inner: 1, outer: 1.15, pixel: ROW });
const markSquare = ({ x, y }: Place) => squareOutline(x, y, 2, ROW);

/**
 * The arm is the longest part of the mark, so these rows also cover the ring or square. The first
 * row has to meet the shape, since rasterLines reads its first run unchecked.
 */
const wholeMark = ({ y }: Place) => ({ top: y - ARM, rows: rows(2 * ARM), step: ROW });

/** For a bed of 220 mm. */
export function sabloMaxRedBlue(): string {
  const tag = 'LR320';
  const red = { x: 110, y: 122 };
  const blue = { x: 110, y: 98 };
  // The factor is a share of 1000: 0.25 burns with S250. The feed has to be set before the rows,
  // as rasterLines writes none.
  const block = (
    before: string[],
    factor: number,
    feed: number,
    raster: Parameters<typeof rasterLines>[0],
  ) => [
    ...blockHead(tag, 'BITMAP'),
    'G4P1',
    ...before,
    'G4P1',
    'M523P40',
    blockConfig(bitmapConfig(factor, 10, factor * 1000)),
    `G1F${feed}S0`,
    ...rasterLines(raster, factor * 1000),
    ...blockTail(tag, 'BITMAP'),
  ];
  // Needs its own range: the rows of wholeMark would begin 1 mm above the square, where the first
  // row has no run and rasterLines would throw.
  const square = { shape: markSquare(blue), top: blue.y - 1, rows: rows(2), step: ROW };
  return program(
    note({
      date: '2025_05_12_16_16_11',
      version: '2.0.85-red-blue',
      algorithmVersion: '1.18.4-beta',
      side: 220,
    }),
    ['G4P1', 'M9064 B2', 'M9039 C2'],
    head(tag),
    block([lightLine.second, 'G0H200', 'G0Q48'], 0.25, 240_000, {
      shape: allOf(markCross(red), markRing(red)),
      ...wholeMark(red),
    }),
    block([lightLine.blue], 0.4, 150_000, { shape: markCross(blue), ...wholeMark(blue) }),
    block([lightLine.blue], 0.4, 150_000, square),
    tail(tag),
  );
}

/** For a bed of 115 mm. */
export function lr360RedBlue(): string {
  const tag = 'LR360';
  const power = 1000;
  const config = { powerFactor: 1, density: 10, power: [0, power], bitmapMode: 'grayscale', isVector: false };
  // Cross and outline become one shape, so where they overlap their runs are joined and burnt
  // once.
  const block = (light: string, at: Place, outline: (at: Place) => ReturnType<typeof cross>) => [
    ...blockHead(tag, 'BITMAP'),
    'G90',
    light,
    blockConfig(config),
    'G1F270000S0',
    ...rasterLines({ shape: allOf(markCross(at), outline(at)), ...wholeMark(at) }, power),
    ...blockTail(tag, 'BITMAP'),
  ];
  return program(
    note({
      date: '2025_07_18_15_10_17',
      version: '0.11.0-lr360',
      algorithmVersion: '',
      side: 115,
      timeConfig,
    }),
    ['G4P1', ...accessoryLines.fan, ...accessoryLines.purifier],
    head(tag),
    block(lightLine.second, { x: 67, y: 70 }, markRing),
    block(lightLine.blue, { x: 67, y: 46 }, markSquare),
    tail(tag, [], false),
  );
}

const UV_TAG = 'LR390-4';
/**
 * These middles equal those in SUBSTEP_BASE, from which autoAlign measures the offsets. A mark
 * moved only here would look like a misaligned light.
 */
const UV_MARK = { x: 111, y: 122 };
const BLUE_MARK = { x: 111, y: 98 };

const uvStart = (version: string) => [
  ...note({ date: '2025_10_07_10_29_58', version, algorithmVersion: '', side: 200 }),
  'G4P5',
  ...accessoryLines.fan,
  ...accessoryLines.purifier,
  ...accessoryLines.filter,
  'G4P5',
  ...head(UV_TAG),
];

const uvBlockStart = (...light: string[]) => [
  ...blockHead(UV_TAG, 'VECTOR'),
  'G4P1',
  ...light,
  'G0Q40',
  'G4P1',
  'M523P40',
];

function uvBlock(): string[] {
  const step = 0.05;
  const arm = 3;
  const { x, y } = UV_MARK;
  // The ring's middle lies one row of 0.05 mm above that of the cross.
  const shape = allOf(
    cross({ ...UV_MARK, arm, width: 0.1 }),
    ring({ x, y: y - step, inner: 1.37, outer: 1.52, pixel: step }),
  );
  return [
    ...uvBlockStart(lightLine.second),
    blockConfig(bitmapConfig(1, 20, 1000)),
    'G1F12000S0',
    ...rasterLines({ shape, top: y - arm, rows: Math.round((2 * arm) / step), step }, 1000),
    ...blockTail(UV_TAG, 'BITMAP'),
  ];
}

const jump = ([x, y]: readonly number[]) => `G0X${mm(x!)}Y${mm(y!)}`;
/**
 * Writes neither power nor feed: the caller appends them to the first move, and they hold for
 * those that follow.
 */
const burn = ([x, y]: readonly number[]) => `G1X${mm(x!)}Y${mm(y!)}`;

/** Round a plus sign, from the lower left corner of its left arm on. */
function plusOutline({ x, y }: Place, arm: number, half: number): number[][] {
  // Twelve corners, then the first again to close the line.
  return [
    [x - arm, y - half],
    [x - arm, y + half],
    [x - half, y + half],
    [x - half, y + arm],
    [x + half, y + arm],
    [x + half, y + half],
    [x + arm, y + half],
    [x + arm, y - half],
    [x + half, y - half],
    [x + half, y - arm],
    [x - half, y - arm],
    [x - half, y - half],
    [x - arm, y - half],
  ];
}

function blueBlock(): string[] {
  const { x, y } = BLUE_MARK;
  const [start, first, ...rest] = plusOutline(BLUE_MARK, 3, 0.05) as [number[], number[], ...number[][]];
  // Half the side of the square around the cross: it runs from 109.5 to 112.5 in x and from 96.5
  // to 99.5 in y.
  const [low, high] = [-1.5, 1.5];
  const corner = [x + low, y + low];
  const config = blockConfig({ powerFactor: 1, isVector: true, crossDot: false });
  // The home lines at the end set S0 and return to the origin before the next block switches to
  // the other light.
  return [
    ...uvBlockStart(lightLine.blue, 'G90'),
    config,
    config,
    jump(start),
    `${burn(first)}S700F960`,
    ...rest.map(burn),
    jump(corner),
    `${burn([x + high, y + low])}S700`,
    ...[[x + high, y + high], [x + low, y + high], corner, corner].map(burn),
    jump([x + low + 0.075, y + low + 0.075]),
    ...homeLines,
  ];
}

/** For machines with a UV laser. */
export const lr390RedBlue = () =>
  program(uvStart('1.1.5-lr390-z-offset'), blueBlock(), uvBlock(), tail(UV_TAG));

/** Only the UV mark: the blue light then traces its own while the camera looks. */
export const lr390Light = () => program(uvStart('1.1.5-lr390-z-offset v2'), uvBlock(), tail(UV_TAG));
