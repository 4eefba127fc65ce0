/*
 * Turns a centre point into star-shaped rings and the rings into G-code. The rings of designAt go
 * to writeJob, which writes them as a program for burning or printing, while frameProgram derives
 * its path from the same centre and radius, so that frame and design match.
 */
import { strToU8, zipSync } from 'fflate';
import { writeFile } from '../phone-line';

export interface Point {
  x: number;
  y: number;
}

export interface Ring {
  colour: string;
  points: Point[];
}

const BURNT = '#3b2314';
/** The colours of the rings, from the outside in. */
const INKS = ['#00a0e9', '#e4007f', '#fff100', '#1a1a1a'];
const RADIUS = 30;
const TIPS = 5;
const GAP = 5;

function star({ x, y }: Point, radius: number): Point[] {
  // Five tips and five notches make ten corners; the eleventh repeats the first and closes the
  // outline. Even corners reach the full radius, odd ones half of it, and the first lies at y -
  // radius.
  return Array.from({ length: 2 * TIPS + 1 }, (_, corner) => {
    const angle = (Math.PI * corner) / TIPS - Math.PI / 2;
    const reach = corner % 2 ? radius / 2 : radius;
    return { x: x + reach * Math.cos(angle), y: y + reach * Math.sin(angle) };
  });
}

/** A star: one that the laser burns, or one for each ink. */
export function designAt(centre: Point, isPrint: boolean): Ring[] {
  const colours = isPrint ? INKS : [BURNT];
  // For print, the radii are 30, 25, 20 and 15, one for each ink; a burnt star has just the first.
  return colours.map((colour, at) => ({ colour, points: star(centre, RADIUS - GAP * at) }));
}

/**
 * The margin is added on each side: 30 gives a square of 120, and 0 one of 60 that just holds the
 * largest star.
 */
export const boxOf = ({ x, y }: Point, margin = 30) => {
  const side = 2 * (RADIUS + margin);
  return { x: x - side / 2, y: y - side / 2, width: side, height: side };
};

const at = ({ x, y }: Point) => `X${x.toFixed(2)}Y${y.toFixed(2)}`;

function programOf(rings: Ring[], isPrint: boolean): string {
  // Each ring travels to its first point with G0 and draws to the others with G1, so a ring needs
  // at least one point.
  const parts = rings.map(({ colour, points: [first, ...others] }) =>
    [
      ...(isPrint ? [`# ink=${colour}`] : []),
      'G90',
      `G0${at(first!)}`,
      ...others.map((point) => `G1${at(point)}S600F3000`),
    ].join('\n'),
  );
  return `${parts.join('\n')}\n`;
}

/** Puts the job where the native editor leaves it. */
export async function writeJob(rings: Ring[], isPrint: boolean): Promise<void> {
  const program = programOf(rings, isPrint);
  // A burning job is a single text file; a print job is written both as text and as a zip with the
  // same program.
  if (!isPrint) return writeFile('task/gcode.txt', program);
  await writeFile('task/print_gcode.txt', program);
  await writeFile('task/print_gcode.zip', new Blob([zipSync({ 'print_gcode.txt': strToU8(program) })]));
}

/** The program that leads the head once around the design. */
export function frameProgram(centre: Point): string {
  const { x, y, width, height } = boxOf(centre, 0);
  const [right, bottom] = [x + width, y + height];
  const corners = [
    { x, y },
    { x: right, y },
    { x: right, y: bottom },
    { x, y: bottom },
    { x, y },
  ];
  // Only the first point gets G0, the others G1. Around (50, 50) it begins with G0X20.00Y20.00 and
  // G1X80.00Y20.00.
  return corners.map((point, index) => `G${Math.min(index, 1)}${at(point)}\n`).join('');
}
