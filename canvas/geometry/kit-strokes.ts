import type { KitPath, KitStrokeOptions } from 'pathkit-wasm';
import {
  computed,
  type KeepKitPath,
  type KitCommand,
  kitPathFromCommands,
  PathVerb,
  pathKit,
  withKitPaths,
} from '../kit/path-kit';

/**
 * Paths are enlarged by this before they are stroked: the kit is only exact to a quarter of a pixel, but cut parts have to
 * fit.
 */
const ZOOM = 16;

const enlargement = (by: number) => [by, 0, 0, 0, by, 0, 0, 0, 1];

/** The outline of the stroke of a path in millimetres. */
export function strokeKitPath(
  path: KitPath,
  { width = 1, ...options }: KitStrokeOptions,
  keep: KeepKitPath,
): KitPath {
  const line = keep(path.copy()).transform(...enlargement(ZOOM));
  const stroke = strokeContours(line, { ...options, ...cornersOf(options), width: width * ZOOM }, keep);
  return stroke.transform(...enlargement(1 / ZOOM));
}

/**
 * At each join the kit's own bevel, which it also uses for a miter limit of 1, turns to the middle of the line and back. Where
 * a curve goes on smoothly, areas get lost by that. A miter that is always too long is cut off in the same way.
 */
function cornersOf({ join, miter_limit: limit }: KitStrokeOptions): KitStrokeOptions {
  const { StrokeJoin } = pathKit();
  if (join === StrokeJoin.BEVEL) return { join: StrokeJoin.MITER, miter_limit: 1.001 };
  return limit === 1 ? { miter_limit: 1.001 } : {};
}

/**
 * If a closed curve is smaller than its stroke is wide, the kit leaves a hole in the middle. So only the outer loop is used,
 * which is the whole stroke.
 */
function strokeContours(
  path: KitPath,
  options: KitStrokeOptions & { width: number },
  keep: KeepKitPath,
): KitPath {
  const isSmall = (contour: KitCommand[]) => {
    const { fLeft, fTop, fRight, fBottom } = boxOf(contour);
    return Math.max(fRight - fLeft, fBottom - fTop) < options.width;
  };
  const strokeOf = (line: KitPath) => computed(keep(line).stroke(options), 'stroke');
  const contours = contoursOf(path);
  const small = new Set(contours.filter(isSmall));
  if (small.size === 0) return strokeOf(path.copy());
  const loops = contours.flatMap((contour) => {
    const own = contoursOf(strokeOf(kitPathFromCommands(clockwise(contour))));
    return small.has(contour) ? withoutInner(own) : own;
  });
  return keep(kitPathFromCommands(loops.flat()));
}

function contoursOf(path: KitPath): KitCommand[][] {
  const contours: KitCommand[][] = [];
  for (const command of path.toCmds()) {
    if (command[0] === PathVerb.moveTo) contours.push([]);
    contours.at(-1)?.push(command);
  }
  return contours;
}

/**
 * Turns a polygon clockwise. The kit keeps a rectangle's direction in its stroke, but strokes all else clockwise. Where
 * strokes with different directions overlap, there would be a hole.
 */
function clockwise(contour: KitCommand[]): KitCommand[] {
  const points = contour.slice(0, -1);
  if (contour.at(-1)![0] !== PathVerb.closePath || points.some(({ length }) => length !== 3)) return contour;
  const doubledArea = points.reduce((sum, [, x, y], at) => {
    const [, fromX, fromY] = points.at(at - 1)!;
    return sum + fromX! * y! - x! * fromY!;
  }, 0);
  if (doubledArea >= 0) return contour;
  const turned = points.reverse().map(([, x, y], at) => [at > 0 ? PathVerb.lineTo : PathVerb.moveTo, x!, y!]);
  return [...turned, [PathVerb.closePath]];
}

const boxOf = (contour: KitCommand[]) =>
  withKitPaths((keep) => keep(kitPathFromCommands(contour)).getBounds());

/**
 * Drops loops that lie inside of another one. If a curve crosses itself, both of its loops are kept, as neither lies in the
 * other.
 */
function withoutInner(loops: KitCommand[][]): KitCommand[][] {
  const boxes = loops.map(boxOf);
  return loops.filter((_, at) => {
    const { fLeft, fTop, fRight, fBottom } = boxes[at]!;
    return !boxes.some(
      (box) => box.fLeft < fLeft && box.fTop < fTop && box.fRight > fRight && box.fBottom > fBottom,
    );
  });
}
