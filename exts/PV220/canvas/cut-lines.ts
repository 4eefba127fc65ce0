// Where a roll is cut after it was printed: places along the roll, in mm from the top of the work area.

/** From the edges of the work area. */
export const CUT_LINE_EDGE_MARGIN = 2;
const MIN_CUT_LINE_SPACING = 10;
/** The last line, above the lower edge of the work area. */
const LAST_CUT_MARGIN = 4;

/** The project's setting in which the lines are stored. */
export const CUT_LINES = 'knifeCutPosition';

export const cutLinesOf = ({ [CUT_LINES]: lines }: Record<string, unknown>): number[] =>
  Array.isArray(lines) ? lines.filter(Number.isFinite) : [];

export interface CutLineEntry {
  index: number;
  position: number;
}

export type SingleCutResult =
  | { success: true }
  | { success: false; errorType: 'exceed-height'; position: number; maxHeight: number }
  | { success: false; errorType: 'no-gap' };

/** What keeps a dragged line from staying where it is: another line, or an edge, which has no position. */
export interface CutLineLimit {
  position: number | null;
}

export interface SingleCutSpace {
  /** How much space there must be between two lines for another one. */
  minGap: number;
  /** How far below the upper line the new one is put. */
  offsetFromTop: number;
}

/** Finds the first place from the top where one more line fits. The space below the last line doesn't count. */
export function findSingleCut(
  lines: readonly number[],
  maxHeight: number,
  { minGap = 40, offsetFromTop = 20 }: Partial<SingleCutSpace> = {},
): { position: number; result: SingleCutResult } | { position?: undefined; result: SingleCutResult } {
  const ends = [0, ...lines].sort((a, b) => a - b);
  const start = ends.find((end, at) => at + 1 < ends.length && ends[at + 1]! - end > minGap);
  if (start === undefined) return { result: { success: false, errorType: 'no-gap' } };
  const position = start + offsetFromTop;
  if (position <= maxHeight) return { position, result: { success: true } };
  return { result: { success: false, errorType: 'exceed-height', position, maxHeight } };
}

export function batchOfCuts(interval: number, height: number): number[] {
  // With lengths in inches, 342.9 / 38.1 is a little less than 9.
  const count = interval > 0 ? Math.floor(height / interval + 1e-6) : 0;
  return Array.from({ length: count }, (_, at) => Math.min(interval * (at + 1), height));
}

export const lastCutOf = (height: number): number => height - LAST_CUT_MARGIN;

/** The last line follows the lower end of the work area. Lines beyond that end are removed. */
export function fitCuts(lines: readonly number[], height: number, heightBefore = height): number[] {
  const last = lastCutOf(height);
  const isSame = height === heightBefore || !lines.includes(lastCutOf(heightBefore));
  if (isSame && lines.every((line) => line <= height)) return [...lines];
  const kept = lines.filter(
    (line) => line !== lastCutOf(heightBefore) && line <= last - MIN_CUT_LINE_SPACING,
  );
  return [...kept, last];
}

/** Rounds to a tenth of a mm. */
export const withinEdges = (position: number, height: number): number =>
  Math.min(height - CUT_LINE_EDGE_MARGIN, Math.max(CUT_LINE_EDGE_MARGIN, Math.round(position * 10) / 10));

/** A line may pass others, as long as it ends far enough from its neighbours. */
export function findLimit(lines: readonly number[], index: number, height: number): CutLineLimit | undefined {
  const position = lines[index]!;
  const others = lines.filter((_, at) => at !== index);
  const above = others.filter((line) => line <= position);
  const below = others.filter((line) => line >= position);
  const first = above.length ? Math.max(...above) + MIN_CUT_LINE_SPACING : CUT_LINE_EDGE_MARGIN;
  const last = below.length ? Math.min(...below) - MIN_CUT_LINE_SPACING : height - CUT_LINE_EDGE_MARGIN;
  if (position < first) return { position: above.length ? Math.max(...above) : null };
  if (position > last) return { position: below.length ? Math.min(...below) : null };
  return undefined;
}
