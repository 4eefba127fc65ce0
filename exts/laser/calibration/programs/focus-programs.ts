import { type NumeralSize, numeral } from './numerals';
import {
  accessoryLines,
  bitmapConfig,
  blockConfig,
  blockHead,
  blockTail,
  head,
  lightLine,
  moveZ,
  note,
  program,
  tail,
  timeConfig,
} from './program-parts';
import { mm, rasterLines } from './raster';
import { allOf, box, without } from './shapes';

// Marks that are engraved one height after the other, each with the number of its height. The user tells which one
// is the sharpest.

interface Area {
  left: number;
  top: number;
  width: number;
  height: number;
}

const SABLO = 'LR320';
const SQUARE = 5;
const PITCH = 6;
const sabloArea: Area = { left: 101.259, top: 97.116, width: 17, height: 17 };
const squareNumber: NumeralSize = { width: 1.5, height: 2.4, stroke: 0.35, gap: 0.4 };
const LOWEST = -5;

/** Nine squares with their numbers left out, from the lower right to the upper left. */
export function sabloMaxFocus(): string {
  const step = 0.05;
  const squares = Array.from({ length: 9 }, (_, index) => {
    const left = sabloArea.left + PITCH * (2 - (index % 3));
    const top = sabloArea.top + PITCH * (2 - Math.floor(index / 3));
    const middle = { x: left + SQUARE / 2 + 0.7, y: top + SQUARE / 2 + 0.7 };
    const shape = without(
      box(left, top, left + SQUARE, top + SQUARE),
      numeral(LOWEST + index, middle, squareNumber),
    );
    return [
      ...blockHead(SABLO, 'BITMAP'),
      'G91',
      ...moveZ(index ? 'G0Z1F600' : `G0Z${LOWEST}F600`),
      'G90',
      'G0F180000',
      'G4M1',
      lightLine.second,
      'G0Q30',
      'G4M1',
      'M523P40',
      blockConfig(bitmapConfig(1, '20.0000', 1000)),
      'G1F6000S0',
      ...rasterLines({ shape, top, rows: SQUARE / step, step }, 1000),
    ];
  });
  const { left: x, top: y, width: w, height: h } = sabloArea;
  return program(
    note({
      date: '2024_06_13_19_09_44',
      version: '2.0.85-beta',
      side: 220,
      facts: [{ renderSize: { x, y, w, h } }],
      timeConfig,
    }),
    head(SABLO),
    squares.flat(),
    // Moves the head back, so that another try begins at the same height.
    tail(SABLO, ['G91', ...moveZ(`G0Z${-(LOWEST + 8)}F600`), 'G90']),
  );
}

const UV = 'LR390-4';
const bar = { left: 90.647, right: 106.347, height: 1 };
const barNumber: NumeralSize = { width: 0.42, height: 0.77, stroke: 0.1, gap: 0.14 };
const NUMBERS_X = 108.16;
const HIGHEST = 5;

/** Where each bar begins; the first one belongs to the highest number. */
const barTops = [
  85.013, 86.346, 87.679, 89.012, 90.345, 91.719, 93.048, 94.381, 95.714, 97.048, 98.381, 99.714, 101.047,
  102.38, 103.713, 105.046, 106.38, 107.713, 109.046, 110.38, 111.713,
];

/** The values that {@link fillFocusProgram} puts into a program. */
interface FocusValues {
  /** In thousandths. */
  power: number;
  /** The height of the material's surface, in mm. */
  zOrigin: number;
}

/** Bars with their numbers beside them. */
export function lr390Focus(): string {
  const step = 1 / 30;
  const bars = barTops.flatMap((top, index) => {
    const middle = { x: NUMBERS_X, y: top + bar.height / 2 };
    const shape = allOf(
      box(bar.left, top, bar.right, top + 31 * step),
      numeral(HIGHEST - index / 2, middle, barNumber),
    );
    const height = index
      ? ['G102', 'G91', 'G0Z-0.5', 'G90', 'G103']
      : ['G102', 'G90', 'G0Z{{Z_ORIGIN}}', 'G91', `G0Z${HIGHEST}`, 'G90', 'G103', 'G1F60000S{{POWER}}'];
    return [
      ...blockHead(UV, 'BITMAP'),
      'G4P1',
      lightLine.second,
      'G0Q40',
      'G4P1',
      'M523P40',
      ...height,
      'G104 P2',
      blockConfig(bitmapConfig(0.8, 30, 800)),
      ...rasterLines({ shape, top, rows: 31, step }, undefined),
      'G105',
      ...blockTail(UV, 'BITMAP'),
    ];
  });
  return program(
    note({
      date: '2025_12_11_19_42_14',
      version: '1.3.1',
      algorithmVersion: '1.3.4',
      side: 200,
      axes: { is3DMode: false },
    }),
    ['G4P5', ...accessoryLines.fan, ...accessoryLines.purifier, ...accessoryLines.filter, 'G4P5'],
    head(UV, 2),
    bars,
    // The lowest mark is burnt below the surface, so the head moves up again.
    tail(UV, ['G102', 'G91', `G0Z${HIGHEST}`, 'G90', 'G103']),
  );
}

export const fillFocusProgram = (text: string, { power, zOrigin }: FocusValues) =>
  text.replace('{{POWER}}', String(power)).replace('{{Z_ORIGIN}}', String(zOrigin));

/** Once round the area, in pieces of at most `step`. */
function outline({ left, top, width, height }: Area, step: number, start: string): string[] {
  const side = (letter: 'X' | 'Y', from: number, length: number) => {
    const pieces = Math.max(1, Math.ceil(Math.abs(length) / step));
    return Array.from({ length: pieces }, (_, at) => `G1${letter}${mm(from + (length * (at + 1)) / pieces)}`);
  };
  const [first, ...rest] = [
    ...side('X', left, width),
    ...side('Y', top, height),
    ...side('X', left + width, -width),
    ...side('Y', top + height, -height),
  ];
  return [`G0X${mm(left)}Y${mm(top)}`, first + start, ...rest];
}

/** The outline of the squares. */
export const sabloMaxFocusBorder = () =>
  program(
    [''],
    [`# ${SABLO} HEAD`, 'G0 F177600', 'M4 S0', 'G1 F180000', 'M114 S1'],
    [...blockHead(SABLO, 'VECTOR'), 'G4M1', lightLine.blue, 'G90', 'G0Q30', 'G4M1', 'M523P40'],
    ['# blockConfig={"powerFactor": 0.064, "isVector": true, "crossDot": false} '],
    outline(sabloArea, Number.POSITIVE_INFINITY, 'S64F1440000'),
    tail(SABLO),
  );

interface UvBorder {
  tag: 'LR390-1' | 'LR390-4';
  /** The camera looks through the laser's lenses, with the origin in the middle. */
  isPassThrough: boolean;
  /** As the program writes them. */
  powerFactor: string;
  power: number;
}

/** An outline round the bars. */
export function lr390FocusBorder({ tag, isPassThrough, powerFactor, power }: UvBorder): string {
  const middle = isPassThrough ? 0 : 100;
  const area = { left: middle - 12.5, top: middle - 15, width: 25, height: 30 };
  const only = (line: string) => (isPassThrough ? [line] : []);
  return program(
    [`# ${tag} HEAD`, 'G0 F180000', 'M4 S0', 'G1 F180000', 'M114 S1', ...only('M599 S1')],
    [...blockHead(tag, 'VECTOR'), lightLine.blue, 'G90', ...only('G0Q30')],
    [`# blockConfig={"powerFactor":${powerFactor},"isVector":true,"crossDot":false}`],
    outline(area, isPassThrough ? 5 : Number.POSITIVE_INFINITY, `S${power}F1440000`),
    blockTail(tag, 'VECTOR'),
    tail(tag, only('M599 S0')),
  );
}
