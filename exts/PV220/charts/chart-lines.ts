import type { Ink } from './ink-pixels';

/** In mm, on the plate. */
export interface ChartLine {
  x: number;
  y: number;
  width: number;
  height: number;
  ink: Ink;
}

const THIN = 0.3;
const range = (count: number) => Array.from({ length: count }, (_, at) => at);

/** A head that can print charts. */
export type ChartHead = 'uv1' | 'uv2' | 'dtg';
const inksOf: Readonly<Record<ChartHead, readonly Ink[]>> = {
  uv1: ['C', 'M', 'Y', 'K', 'V', 'W'],
  uv2: ['VY', 'VR', 'SW', 'HW'],
  dtg: ['C', 'M', 'Y', 'K', 'W'],
};
const STAIRS = 16;
const STAIR = { width: 4, height: 1.5 };
const ROW_HEIGHT = 30;

/**
 * A staircase for each ink, in which a blocked nozzle leaves a gap. Each head and each try has a row of its own, as other
 * lines would fill the gap.
 */
export function nozzleLines(head: ChartHead, position: number): ChartLine[] {
  const row = 2 * (position - 1) + Number(head !== 'uv1');
  return inksOf[head].flatMap((ink, column) =>
    range(STAIRS).map((stair) => ({
      x: 10 + column * 50 + (stair % 8) * STAIR.width,
      y: row * ROW_HEIGHT + 5 + stair * STAIR.height,
      width: STAIR.width,
      height: THIN,
      ink,
    })),
  );
}

/** A comb by which the sensor finds where the head prints. */
export const printheadLines = (): ChartLine[] =>
  range(20).map((at) => ({ x: 100 + at * 5, y: 20, width: THIN, height: at % 5 ? 8 : 14, ink: 'K' }));

const MARKS = { columns: 7, rows: 5, size: 6 };

/** Crosses all over a plate, by which the sensor's picture is straightened. */
export function plateLines({ width, height }: { width: number; height: number }): ChartLine[] {
  const { columns, rows, size } = MARKS;
  const place = (at: number, count: number, length: number) =>
    size + (at * (length - 2 * size)) / (count - 1);
  return range(rows).flatMap((row) =>
    range(columns).flatMap((column): ChartLine[] => {
      const x = place(column, columns, width);
      const y = place(row, rows, height);
      return [
        { x: x - size / 2, y: y - THIN / 2, width: size, height: THIN, ink: 'K' },
        { x: x - THIN / 2, y: y - size / 2, width: THIN, height: size, ink: 'K' },
      ];
    }),
  );
}

/** The user's readings lie between -10 and 10. */
const READINGS = 21;
const TICK = 8;
const PITCH = { first: 5, second: 5.05 };

/** One scale for each head. Their ticks meet at the number by which the second head is off. */
export function dualHeadLines(axis: 'x' | 'y'): ChartLine[] {
  const middle = { x: 165, y: 210 };
  const scales = [
    { pitch: PITCH.first, ink: 'K', at: -TICK },
    { pitch: PITCH.second, ink: 'VR', at: 0 },
  ] as const;
  return scales.flatMap(({ pitch, ink, at }) =>
    range(READINGS).map((tick): ChartLine => {
      const along = (tick - (READINGS - 1) / 2) * pitch;
      return axis === 'x'
        ? { x: middle.x + along, y: middle.y + at, width: THIN, height: TICK, ink }
        : { x: middle.x + at, y: middle.y + along, width: TICK, height: THIN, ink };
    }),
  );
}
