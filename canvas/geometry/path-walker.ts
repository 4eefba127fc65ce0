import { log } from './log';
import type { PathCommand } from './path-command';
import { arcToCurves } from './svg-path';

/** Receives the commands of a path. The walker knows the start of the present segment and of its contour. */
export interface PathRecorder {
  moveTo(x: number, y: number, walker: PathCommandWalker): void;
  lineTo(x: number, y: number, walker: PathCommandWalker): void;
  quadraticCurveTo(cx: number, cy: number, x: number, y: number, walker: PathCommandWalker): void;
  bezierCurveTo(
    c1x: number,
    c1y: number,
    c2x: number,
    c2y: number,
    x: number,
    y: number,
    walker: PathCommandWalker,
  ): void;
  closePath(walker: PathCommandWalker): void;
  /** Only called if the walker keeps arcs. */
  ellipticalArcTo?(
    rx: number,
    ry: number,
    rotation: number,
    largeArc: number,
    sweep: number,
    x: number,
    y: number,
    walker: PathCommandWalker,
  ): void;
}

export interface WalkerOptions {
  path: PathRecorder;
  /** Converts arcs to curves. On by default. */
  unArc?: boolean;
}

type Values = [number, number, number, number, number, number, number];

/** Sends stored commands to a recorder. */
export class PathCommandWalker {
  startX = 0;
  startY = 0;
  fromX = 0;
  fromY = 0;
  /** The number of contours so far. A contour needs a move and at least one drawing command. */
  contourIndex = 0;

  private readonly path: PathRecorder;
  private readonly unArc: boolean;
  private commandsInContour = 0;

  constructor({ path, unArc = true }: WalkerOptions) {
    this.path = path;
    this.unArc = unArc;
  }

  nextCommand(command: PathCommand): void {
    const { type, values } = command;
    if (type === 'M') {
      this.startContour(values[0]!, values[1]!);
      return;
    }
    if (type === 'Z') {
      this.close();
      return;
    }
    if (!'LQCA'.includes(type)) {
      log.error('Invalid Command:', type, values);
      return;
    }
    // Without a move, drawing continues at the start of the last contour.
    if (this.commandsInContour === 0) this.startContour(this.startX, this.startY);
    if (type === 'A' && this.unArc) {
      for (const piece of arcToCurves(command, { x: this.fromX, y: this.fromY })) this.draw(piece);
    } else {
      this.draw(command);
    }
  }

  doneCommand(): void {
    if (this.commandsInContour >= 2) this.contourIndex++;
    this.commandsInContour = 0;
  }

  private startContour(x: number, y: number): void {
    this.doneCommand();
    this.startX = x;
    this.startY = y;
    this.path.moveTo(x, y, this);
    this.advance(x, y);
  }

  private draw({ type, values }: PathCommand): void {
    const x = values.at(-2)!;
    const y = values.at(-1)!;
    const [a, b, c, d, e] = values as Values;
    if (type === 'L') {
      if (x === this.fromX && y === this.fromY) return;
      this.path.lineTo(x, y, this);
    } else if (type === 'Q') this.path.quadraticCurveTo(a, b, x, y, this);
    else if (type === 'C') this.path.bezierCurveTo(a, b, c, d, x, y, this);
    else this.path.ellipticalArcTo?.(a, b, c, d, e, x, y, this);
    this.advance(x, y);
  }

  private close(): void {
    if (this.commandsInContour === 0) return;
    this.path.closePath(this);
    this.advance(this.startX, this.startY);
    this.doneCommand();
  }

  private advance(x: number, y: number): void {
    this.fromX = x;
    this.fromY = y;
    this.commandsInContour++;
  }
}
