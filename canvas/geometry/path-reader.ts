/**
 * A command of SVG path data: a letter and its values. With a small letter they are relative to the end of the command
 * before.
 */
export type PathSegment = [letter: string, ...values: number[]];

const VALUE_COUNTS: Record<string, number> = { M: 2, L: 2, H: 1, V: 1, C: 6, S: 4, Q: 4, T: 2, A: 7, Z: 0 };

const LETTER = /\s*([MLHVCSQTAZ])\s*/iy;
const NUMBER = /([+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?)\s*(,?)\s*/iy;
/** No separator is needed after the flags of an arc. */
const FLAG = /([01])\s*(,?)\s*/y;

/**
 * Reads up to the first mistake, as browsers do. The time grows only in proportion to the text's length, even if thousands
 * of values follow one letter.
 */
export function readPathSegments(text: string): PathSegment[] {
  const segments: PathSegment[] = [];
  let at = 0;
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at;
    const match = pattern.exec(text);
    if (match) at = pattern.lastIndex;
    return match;
  };

  for (let found = take(LETTER); found; found = take(LETTER)) {
    let letter = found[1]!;
    if (segments.length === 0 && letter.toUpperCase() !== 'M') return [];
    const count = VALUE_COUNTS[letter.toUpperCase()]!;
    let isMoreExpected = count > 0;
    if (!isMoreExpected) segments.push([letter]);
    while (isMoreExpected || (count > 0 && isNumberAt(text, at))) {
      const segment: PathSegment = [letter];
      for (let index = 0; index < count; index++) {
        const value = take(count === 7 && (index === 3 || index === 4) ? FLAG : NUMBER);
        if (!value) return segments;
        segment.push(Number(value[1]));
        isMoreExpected = value[2] === ',';
      }
      segments.push(segment);
      // Further points after a move are lines.
      if (letter === 'M') letter = 'L';
      if (letter === 'm') letter = 'l';
    }
  }
  // The first move is always absolute.
  if (segments.length > 0) segments[0]![0] = 'M';
  return segments;
}

const isNumberAt = (text: string, at: number) => at < text.length && '+-.0123456789'.includes(text[at]!);
