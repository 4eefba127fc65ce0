import type { KitPath } from 'pathkit-wasm';
import { PathVerb } from '../kit/path-kit';

const LETTERS: Record<number, string> = {
  [PathVerb.moveTo]: 'M',
  [PathVerb.lineTo]: 'L',
  [PathVerb.quadraticCurveTo]: 'Q',
  [PathVerb.bezierCurveTo]: 'C',
  [PathVerb.closePath]: 'Z',
};

/** How far a quadratic curve may deviate from the conic that it replaces. */
const TOLERANCE = 1 / 1024;
const MOST_SPLITS = 5;

/**
 * The kit path as text with all digits. The kit's own text has only six, so the result of an operation would no longer touch
 * the original shapes, and the next operation would fail.
 */
export function kitPathText(path: KitPath): string {
  let text = '';
  let move = '';
  let [x, y, startX, startY] = [0, 0, 0, 0];
  for (const [verb, ...numbers] of path.toCmds() as [number, ...number[]][]) {
    if (verb === PathVerb.moveTo) {
      // Written only when a line or curve follows.
      move = `M${points(numbers)}`;
    } else {
      text += move;
      move = '';
      if (verb === PathVerb.conicTo) text += conicText(x, y, numbers as Conic);
      else text += LETTERS[verb]! + points(numbers);
    }
    const end = verb === PathVerb.conicTo ? 4 : numbers.length;
    [x, y] = end === 0 ? [startX, startY] : [numbers[end - 2]!, numbers[end - 1]!];
    if (verb === PathVerb.moveTo) [startX, startY] = [x, y];
  }
  return text;
}

function points(numbers: readonly number[]): string {
  let text = '';
  for (let at = 0; at < numbers.length; at++) text += (at > 0 ? ' ' : '') + shortest(numbers[at]!);
  return text;
}

/** The shortest text for the same number. The kit's numbers have 32 bits. */
function shortest(number: number): string {
  if (Number.isInteger(number)) return String(number);
  for (const digits of [7, 8]) {
    const short = Number(number.toPrecision(digits));
    if (Math.fround(short) === number) return String(short);
  }
  return String(Number(number.toPrecision(9)));
}

type Conic = [cx: number, cy: number, x: number, y: number, weight: number];

/** Converts a conic to quadratic curves, as path texts have no conics. The kit uses conics for round joins and caps. */
function conicText(fromX: number, fromY: number, [cx, cy, x, y, weight]: Conic): string {
  const bend = (weight - 1) / (4 * (1 + weight));
  let error = Math.abs(bend) * Math.hypot(fromX - 2 * cx + x, fromY - 2 * cy + y);
  let splits = 0;
  for (; error > TOLERANCE && splits < MOST_SPLITS; splits++) error /= 4;
  return splitText(fromX, fromY, [cx, cy, x, y, weight], splits);
}

function splitText(fromX: number, fromY: number, [cx, cy, x, y, weight]: Conic, splits: number): string {
  if (splits === 0) return `Q${points([cx, cy, x, y].map(Math.fround))}`;
  const scale = 1 / (1 + weight);
  const half = Math.sqrt((1 + weight) / 2);
  const middleX = (fromX + 2 * weight * cx + x) * scale * 0.5;
  const middleY = (fromY + 2 * weight * cy + y) * scale * 0.5;
  const first: Conic = [(fromX + weight * cx) * scale, (fromY + weight * cy) * scale, middleX, middleY, half];
  const second: Conic = [(weight * cx + x) * scale, (weight * cy + y) * scale, x, y, half];
  return splitText(fromX, fromY, first, splits - 1) + splitText(middleX, middleY, second, splits - 1);
}
