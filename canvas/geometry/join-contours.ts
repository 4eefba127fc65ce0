import { reverseContour } from './contour-direction';
import { commandEndPoint, type PathCommand } from './path-command';
import type { PathData } from './path-data';
import { pointsNear } from './points';
import type { Point } from './types';

interface Piece {
  /** The first command moves to the start. */
  commands: PathCommand[];
  start: Point;
  end: Point;
  isUsed: boolean;
}

/**
 * Joins open contours whose ends lie within the tolerance, and closes those that return to their start. Drawings often
 * contain a shape as loose lines, and a laser would jump between them.
 */
export function joinContours(path: PathData, tolerance: number): PathCommand[] {
  const whole: PathCommand[] = [];
  const pieces: Piece[] = [];
  for (const commands of path.iterateContours()) {
    const start = commandEndPoint(commands[0]!)!;
    const end = commandEndPoint(commands.at(-1)!);
    if (end && !pointsNear(start, end, tolerance)) pieces.push({ commands, start, end, isUsed: false });
    else for (const command of end ? [...commands, CLOSE] : commands) whole.push(command);
  }

  const ends = new EndsNearby(pieces, tolerance);
  for (const piece of pieces) {
    if (piece.isUsed) continue;
    piece.isUsed = true;
    const line = reversePiece(ends.follow(reversePiece(ends.follow(piece))));
    for (const command of line.commands) whole.push(command);
    if (pointsNear(line.start, line.end, tolerance)) whole.push(CLOSE);
  }
  return whole;
}

const CELLS_A_ROW = 94_906_267;
const CLOSE: PathCommand = { type: 'Z', values: [] };

/** Finds pieces by their ends. The ends are sorted into cells four times as large as the tolerance. */
class EndsNearby {
  private readonly cells = new Map<number, Piece[]>();

  constructor(
    pieces: Piece[],
    private readonly tolerance: number,
  ) {
    for (const piece of pieces) {
      for (const point of [piece.start, piece.end]) {
        const key = this.keyOf(point.x, point.y);
        const cell = this.cells.get(key);
        if (cell) cell.push(piece);
        else this.cells.set(key, [piece]);
      }
    }
  }

  /** The piece together with all pieces that continue it at its end. */
  follow(piece: Piece): Piece {
    const commands = [...piece.commands];
    let { end } = piece;
    while (!pointsNear(piece.start, end, this.tolerance)) {
      const found = this.takeAt(end);
      if (!found) break;
      const next = pointsNear(found.start, end, this.tolerance) ? found : reversePiece(found);
      for (let at = 1; at < next.commands.length; at++) commands.push(next.commands[at]!);
      end = next.end;
    }
    return { ...piece, commands, end };
  }

  private takeAt(point: Point): Piece | undefined {
    const { tolerance } = this;
    // The area around the point touches four cells at most.
    for (let corner = 0; corner < 4; corner++) {
      const key = this.keyOf(
        point.x + (corner & 1 ? tolerance : -tolerance),
        point.y + (corner & 2 ? tolerance : -tolerance),
      );
      for (const piece of this.cells.get(key) ?? []) {
        if (piece.isUsed) continue;
        if (!pointsNear(piece.start, point, tolerance) && !pointsNear(piece.end, point, tolerance)) continue;
        piece.isUsed = true;
        return piece;
      }
    }
    return undefined;
  }

  /** Distant cells may have the same key, so the points have to be compared, too. */
  private keyOf(x: number, y: number): number {
    // The area around a point is half as wide as a cell. If it were as wide, a rounding error could skip the cell in its
    // middle.
    const side = 4 * this.tolerance;
    return Math.floor(x / side) * CELLS_A_ROW + Math.floor(y / side);
  }
}

function reversePiece(piece: Piece): Piece {
  return { ...piece, commands: reverseContour(piece.commands), start: piece.end, end: piece.start };
}
