import type { ProcessingAreaTable } from '../../../../device-config';
import type { ProcessingArea } from '../../../../job/types';
import { LaserPower } from '../../../../vocabulary';

/** The columns of the table. */
const POWERS = Object.values(LaserPower);

/**
 * Reads a table with a row for each mode and positioning light. A cell is a width and a height in mm, with "w"
 * where the canvas shows the area by its width. The keys are mode, light and power, as in "LASER_PLANE010".
 */
export function areaTable(base: ProcessingArea, rows: string): ProcessingAreaTable {
  const data = rows
    .trim()
    .split('\n')
    .flatMap((row) => {
      const [mode, light, ...cells] = row.split(/ +/);
      return cells.flatMap((cell, at) => {
        const [, width, height, byWidth] = /^([\d.]+)x([\d.]+)(w?)$/.exec(cell) ?? [];
        if (!width) return [];
        const area = { key: `${mode}${light}${POWERS[at]}`, width: Number(width), height: Number(height) };
        return [byWidth ? { ...area, scaleMode: 'width' as const } : area];
      });
    });
  return { base, data };
}
