import type { Helper, HelperEntity } from 'dxf';
import type { Point } from '@/canvas/geometry/types';
import type { InsertEntity } from './drawing';

/**
 * How many shapes blocks may add to a drawing. With a few lines a file can repeat blocks a thousand million times, in one
 * grid or by blocks within blocks. No phone has enough memory for that.
 */
export const MOST_SHAPES = 1_000_000;

function assertFew(count: number, most: number): void {
  if (count > most) throw new Error('The drawing repeats a block too often');
}

/**
 * The offsets of the rows and columns of an insertion. Copies without a distance are left out, as they would be burnt on top
 * of each other.
 */
export function gridOf(
  { position, columnCount, columnSpacing, rowCount, rowSpacing }: InsertEntity,
  mostCopies: number,
): Point[] {
  const countOf = (count = 1, spacing = 0) => (position && spacing ? Math.max(1, count) : 1);
  const columns = countOf(columnCount, columnSpacing);
  const copies = columns * countOf(rowCount, rowSpacing);
  assertFew(copies, mostCopies);
  return Array.from({ length: copies }, (_, at) => ({
    x: (at % columns) * (columnSpacing ?? 0),
    y: Math.floor(at / columns) * (rowSpacing ?? 0),
  }));
}

/**
 * Needed because the library copies blocks until the memory is full. A block that contains itself counts as infinitely many
 * shapes.
 */
export function assertFewShapes({ blocks, entities }: Helper['parsed']): void {
  const contents = new Map(blocks.map((block) => [block.name, block.entities]));
  const counts = new Map<string, number>();
  const countOf = (list: HelperEntity[]): number =>
    list.reduce((sum, { type, block, rowCount = 1, columnCount = 1 }) => {
      if (type !== 'INSERT') return sum + 1;
      // Infinity times 0 is NaN, and a comparison with the limit would never fail.
      if (!(rowCount > 0 && columnCount > 0)) return sum;
      return sum + rowCount * columnCount * (1 + countOfBlock(block ?? ''));
    }, 0);
  const countOfBlock = (name: string): number => {
    if (!counts.has(name)) {
      counts.set(name, Number.POSITIVE_INFINITY);
      counts.set(name, countOf(contents.get(name) ?? []));
    }
    return counts.get(name)!;
  };
  assertFew(countOf(entities) - entities.length, MOST_SHAPES);
}
