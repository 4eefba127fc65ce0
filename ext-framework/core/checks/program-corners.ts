/** Matches a coordinate in a program. To be used in other expressions. */
export const COORDINATE = '(-?(?:\\d+\\.?\\d*|\\.\\d+))';

/** The corners of the rectangle that contains all moves of the program, in mm. Empty for a program with relative moves. */
export function cornersOf(program: string): { x: number; y: number }[] {
  if (/^\s*G91/im.test(program)) return [];
  const placesOn = (axis: string) => {
    const moves = program.matchAll(new RegExp(`^\\s*G0?[01](?!\\d).*?${axis}\\s*${COORDINATE}`, 'gim'));
    return Array.from(moves, ([, place]) => Number(place));
  };
  const [columns, rows] = [placesOn('X'), placesOn('Y')];
  return [Math.min, Math.max].map((outer) => {
    const endOf = (places: number[]) => places.reduce((end, place) => outer(end, place), 0);
    return { x: endOf(columns), y: endOf(rows) };
  });
}
