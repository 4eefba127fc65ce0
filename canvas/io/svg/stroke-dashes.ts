import { type PathData, parsePathString } from '../../geometry/path-data';
import { cutDashes, normalizeDashArray } from '../../path/dashes';
import { areBareLines, type Contour, outlineOf } from '../../path/outline';

/** In millimetres. */
const TOLERANCE = 0.005;
/** With more dashes, a drawing would take minutes to be shown and engraved. */
const MOST_DASHES = 10_000;

function lengthOf(line: Contour): number {
  let length = 0;
  for (let at = 2; at < line.length; at += 2) {
    length += Math.hypot(line[at]! - line[at - 2]!, line[at + 1]! - line[at - 1]!);
  }
  return length;
}

/**
 * A dash without length is a dot, drawn only by its caps. To be followed by a laser, it gets the dot's width as its length.
 * The gaps on both sides are shortened, so that it stays in place.
 */
function widenDots(lengths: number[], dot: number): { pattern: number[]; start: number } {
  const even = lengths.length % 2 === 0 ? lengths : [...lengths, ...lengths];
  const halfDot = (at: number) => (even[at % even.length] === 0 ? dot / 2 : 0);
  const pattern = even.map((part, at) =>
    at % 2 === 0 ? part + 2 * halfDot(at) : part - halfDot(at - 1) - halfDot(at + 1),
  );
  return { pattern, start: halfDot(0) };
}

/** Whether all dashes are dots. Their paths are as long as the dots are wide, so with caps they would touch. */
export const isDotted = ({ strokeDasharray }: CSSStyleDeclaration): boolean =>
  strokeDasharray !== 'none' &&
  strokeDasharray.split(/[\s,]+/).every((length, at) => at % 2 === 1 || Number.parseFloat(length) === 0);

/**
 * The dashes of a line as a path of their own. A laser follows paths, so without this it would cut through a dashed line
 * that marks a fold. Undefined for solid lines and filled shapes. `scale` converts the element's units to millimetres.
 */
export function dashesOf(
  path: PathData,
  element: Element,
  { fill, stroke, strokeDasharray, strokeDashoffset, strokeLinecap, strokeWidth }: CSSStyleDeclaration,
  { scale, dashScale }: { scale: number; dashScale: number },
): PathData | undefined {
  if (stroke === 'none' || strokeDasharray === 'none') return undefined;
  const told = strokeDasharray
    .split(/[\s,]+/)
    .map((length) => (length.endsWith('%') ? Number.NaN : parseFloat(length)));
  const lines = outlineOf(path, TOLERANCE / scale).contours;
  // Without a fill in the drawing, SVG fills lines with black. They are treated as lines anyway.
  if (fill !== 'none' && !areBareLines(lines)) return undefined;
  const length = lines.reduce((sum, line) => sum + lengthOf(line), 0);
  const toldLength = Number.parseFloat(element.getAttribute('pathLength') ?? '');
  const unit = toldLength > 0 ? length / toldLength : dashScale;
  const dot = strokeLinecap === 'butt' ? 0 : (Number.parseFloat(strokeWidth) || 0) * dashScale;
  const { pattern, start } = widenDots(normalizeDashArray(told.map((part) => part * unit)), dot);
  // With a negative gap the dots touch, so the line is solid. Dots without caps aren't drawn, but the dashes between them
  // are.
  const hasGap = pattern.some((part, at) => at % 2 === 1 && part > 0);
  if (!hasGap || pattern.some((part) => part < 0)) return undefined;
  const round = pattern.reduce((sum, part) => sum + part, 0);
  if (!((length / round) * pattern.length < MOST_DASHES)) return undefined;
  const offset = start + (Number.parseFloat(strokeDashoffset) || 0) * unit;
  const dashes = lines
    .flatMap((line) => cutDashes(line, pattern, offset))
    .filter((dash) => lengthOf(dash) > 0);
  if (dashes.length === 0) return undefined;
  return parsePathString(dashes.map((dash) => `M${dash.join(' ')}`).join(''));
}
