type Point = [x: number, y: number];
/** A line or curve from one point to another, with its control points between them. */
type Stroke = Point[];

const NUMBER = /[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?/g;
const UNKNOWN = /[^\sMLQCZ\d.,e+-]/;
/** How many points a stroke has, besides its start. */
const DEGREES: Record<string, number> = { M: 1, L: 1, Q: 2, C: 3 };
/** The commands of strokes, by their degree. */
const COMMANDS = ['', 'L', 'Q', 'C'];
/** How many straight pieces replace a curve. */
const CHORDS = 12;
/** In mm. Anything thinner has no area: the points of drawings are rounded, so they never lie exactly on a slanted line. */
const NO_THICKNESS = 0.01;

/**
 * Gives lines without an area the width of one engraved line, as they would otherwise be missing from an engraving. Straight
 * lines have no area, and neither have the letters of some fonts, which are drawn there and back.
 */
export function withWidth(pathData: string, width: number, letters?: readonly Letter[]): string {
  return partsOf(pathData, letters)
    .map((part) => partWithWidth(part, width))
    .join('');
}

/** For letters that are burnt as lines: where they are drawn there and back, the laser would burn them twice. */
export const withoutWayBack = (pathData: string): string => pathData.replace(/M[^M]*/g, oneWay);

function oneWay(contour: string): string {
  const known = new Set<string>();
  let end = '';
  let text = '';
  for (const stroke of bareStrokes(contour)) {
    const [start, ...points] = stroke;
    const isPoint = String(start) === String(points);
    if (isPoint || known.has(String(stroke)) || known.has(backwards(stroke))) continue;
    known.add(String(stroke));
    if (end !== String(start)) text += `M${start}`;
    text += `${COMMANDS[points.length]}${points.join(' ')}`;
    end = String(points.at(-1));
  }
  return text || contour;
}

/** A letter of a text. The letters are in the order of the text's path. */
export interface Letter {
  dPath?: string;
}

const contoursIn = (pathData: string) => pathData.split('M').slice(1);

/**
 * Splits the path of a text into its contours. In one font, some letters may have an area and others not, or a letter may
 * have a bare stem below a round dot. Other paths, and welded texts, stay whole.
 */
function partsOf(pathData: string, letters: readonly Letter[] = []): string[] {
  const contours = contoursIn(pathData);
  const count = letters.reduce((sum, { dPath = '' }) => sum + contoursIn(dPath).length, 0);
  // A path with relative commands contains no such contours.
  const isText = count > 0 && count === contours.length;
  return isText ? contours.map((contour) => `M${contour}`) : [pathData];
}

function partWithWidth(pathData: string, width: number): string {
  const strokes = bareStrokes(pathData).filter(isForth);
  return strokes.flatMap((stroke) => band(stroke, width)).join('') || pathData;
}

/** The strokes of a path without an area, each of them there and back. Of other paths none. */
function bareStrokes(pathData: string): Stroke[] {
  const contours = contoursIn(pathData);
  // Most shapes show their area at once. One that doesn't may still be an eight, whose halves cancel each other out.
  const hasArea = contours.some((contour) => thicknessOf(numbersIn(contour)) > NO_THICKNESS);
  if (hasArea || UNKNOWN.test(pathData)) return [];
  const strokes = contours.flatMap((contour) => straightened(strokesOf(`M${contour}`)));
  return areThereAndBack(strokes) ? strokes : [];
}

export const numbersIn = (text: string) => (text.match(NUMBER) ?? []).map(Number);

/** How thick a shape is: the area within a line through its points, divided by how far they reach. */
function thicknessOf(numbers: readonly number[]): number {
  const [startX, startY] = [numbers[0]!, numbers[1]!];
  let doubledArea = 0;
  let reach = 0;
  let [x, y] = [numbers.at(-2)!, numbers.at(-1)!];
  for (let at = 0; at + 1 < numbers.length; at += 2) {
    const [toX, toY] = [numbers[at]!, numbers[at + 1]!];
    doubledArea += x * toY - y * toX;
    reach = Math.max(reach, Math.hypot(toX - startX, toY - startY));
    [x, y] = [toX, toY];
  }
  return reach && Math.abs(doubledArea) / reach;
}

/** The strokes of a contour, with the one that closes it. */
function strokesOf(contour: string): Stroke[] {
  const strokes: Stroke[] = [];
  let at: Point | undefined;
  for (const [, command, text] of contour.matchAll(/([MLQC])([^MLQCZ]*)/g)) {
    const numbers = numbersIn(text!);
    const points = numbers.flatMap((x, index): Point[] => (index % 2 ? [] : [[x, numbers[index + 1]!]]));
    const degree = DEGREES[command!]!;
    for (let next = 0; next < points.length; next += degree) {
      const to = points.slice(next, next + degree);
      if (at) strokes.push([at, ...to]);
      at = to.at(-1);
    }
  }
  return strokes.length > 0 ? [...strokes, [at!, strokes[0]![0]!]] : [];
}

const distance = ([x, y]: Point, [toX, toY]: Point) => Math.hypot(toX - x, toY - y);

/** Drawings may have points and handles in the middle of a straight line: then one stroke from end to end replaces them. */
function straightened(strokes: Stroke[]): Stroke[] {
  const nodes = strokes.map(([start]) => start!);
  const farthestFrom = (from: Point) =>
    nodes.reduce((best, node) => (distance(from, node) > distance(from, best) ? node : best), from);
  if (!nodes[0]) return strokes;
  const start = farthestFrom(nodes[0]);
  const end = farthestFrom(start);
  const length = distance(start, end);
  const isBetween = (point: Point) => {
    const beside = thicknessOf([...start, ...end, ...point]);
    const beyond = Math.max(distance(start, point), distance(point, end)) - length;
    return Math.max(beside, beyond) < NO_THICKNESS;
  };
  const whole: Stroke = [start, end];
  return strokes.flat().every(isBetween) ? [whole, [end, start]] : strokes;
}

const backwards = (stroke: Stroke) => String([...stroke].reverse());
/** Picks one of two strokes that run the same way there and back. */
const isForth = (stroke: Stroke) => String(stroke) > backwards(stroke);

function areThereAndBack(strokes: readonly Stroke[]): boolean {
  const excess = new Map<string, number>();
  const add = (way: string, count: number) => excess.set(way, (excess.get(way) ?? 0) + count);
  for (const stroke of strokes) {
    add(String(stroke), 1);
    add(backwards(stroke), -1);
  }
  return ![...excess.values()].some(Boolean);
}

function band(stroke: Stroke, width: number): string[] {
  const chords = stroke.length > 2 ? CHORDS : 1;
  const points = Array.from({ length: chords + 1 }, (_, at) => pointOn(stroke, at / chords));
  return points.slice(1).map(([toX, toY], at) => {
    const [x, y] = points[at]!;
    const half = width / 2 / (Math.hypot(toX - x, toY - y) || 1);
    const [dx, dy] = [(y - toY) * half, (toX - x) * half];
    return `M${x + dx},${y + dy}L${toX + dx},${toY + dy}L${toX - dx},${toY - dy}L${x - dx},${y - dy}Z`;
  });
}

function pointOn(stroke: Stroke, part: number): Point {
  if (stroke.length === 1) return stroke[0]!;
  const between = stroke.slice(1).map(([x, y], at): Point => {
    const [fromX, fromY] = stroke[at]!;
    return [fromX + part * (x - fromX), fromY + part * (y - fromY)];
  });
  return pointOn(between, part);
}
