import type { Box } from '@/gcode/job/types';

/** In mm. Shorter sides of a frame get arms, so that small designs can be seen, too. */
const MIN_SIDE = 30;
const PLAIN_SPEED = 24_000;
const CROSS_SPEED = 16_000;

type Point = readonly [x: number, y: number];

interface CrossBorderOptions {
  /** The arms stay within this area. */
  area: { width: number; height: number };
  /** From 0 to 1000. */
  power: number;
  /** The commands around every framing program of the model. */
  head: string;
  tail: string;
}

/** The middle one of three numbers. */
export const getMiddleNumber = (numbers: [number, number, number]) => numbers.sort((a, b) => a - b)[1]!;

const armLength = (side: number) => Math.max(0, Number(((MIN_SIDE - side) / 2).toFixed(3)));

/** Frames the rectangle. If it is too short in one direction, arms reach out in that direction. */
export function crossBorder(
  { x, y, width, height }: Box,
  { area, power, head, tail }: CrossBorderOptions,
): string {
  // The design may be damaged, or the machine's settings may not be numbers.
  if (![x, y, width, height, power].every(Number.isFinite)) throw new Error('the frame has no numbers');
  const across = armLength(width);
  const along = armLength(height);
  const middle = { x: x + width / 2, y: y + height / 2 };
  const vertical = (from: number, tip: number) =>
    arm(along, [middle.x, from], [middle.x, getMiddleNumber([0, area.height, tip])]);
  const horizontal = (from: number, tip: number) =>
    arm(across, [from, middle.y], [getMiddleNumber([0, area.width, tip]), middle.y]);
  const right = x + width;
  const bottom = y + height;
  const points: Point[] = [
    [x, y],
    ...vertical(y, y - along),
    [right, y],
    ...horizontal(right, right + across),
    [right, bottom],
    ...vertical(bottom, bottom + along),
    [x, bottom],
    ...horizontal(x, x - across),
    [x, y],
  ];

  const feed = (across || along ? CROSS_SPEED : PLAIN_SPEED) * 60;
  const lines = points.map(([px, py], at) => {
    const target = `${at === 0 ? 'G0' : 'G1'}X${px.toFixed(3)}Y${py.toFixed(3)}`;
    return at === 1 ? `${target}S${power}F${feed}` : target;
  });
  const config = `# blockConfig={"powerFactor": ${power / 1000}, "isVector": true}`;
  return `${head}\nG21\nG90\n${config}\n\n${lines.join('\n')}\n${tail}\n\n`;
}

/** A line to the tip and back. */
const arm = (length: number, from: Point, tip: Point) => (length > 0 ? [from, tip, from] : []);
