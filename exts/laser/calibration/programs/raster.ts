import type { Shape } from './shapes';

export interface Raster {
  shape: Shape;
  /** Where the first row lies, in mm. */
  top: number;
  rows: number;
  step: number;
}

/** In thousandths; undefined to keep the power that the program has set before. */
type Power = number | undefined;

export const mm = (value: number) => value.toFixed(3);

/** Burns a shape row by row, from left to right and back. */
export function rasterLines({ shape, top, rows, step }: Raster, power: Power): string[] {
  const [jump, off, on] = power === undefined ? ['G0', '', ''] : ['G1', 'S0', `S${power}`];
  const lines: string[] = [];
  let at = '';
  for (let row = 0; row < rows; row++) {
    const y = top + row * step;
    const runs = shape(y + step / 2).map((run) => run.map(mm));
    if (row % 2) runs.reverse().forEach((run) => void run.reverse());
    if (row) lines.push(`${jump}Y${mm(y)}${off}`);
    else lines.push(`G0X${runs[0]![0]}Y${mm(y)}`);
    for (const [index, [from, to]] of runs.entries()) {
      // After the step to the next row, the laser is already off.
      if (index) lines.push(`${jump}X${from}${off}`);
      else if (row && from !== at) lines.push(`${jump}X${from}`);
      lines.push(`G1X${to}${on}`);
      at = to!;
    }
  }
  return lines;
}
