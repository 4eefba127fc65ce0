import { computed, type KitCommand, kitPathFromCommands, PathVerb, withKitPaths } from '../kit/path-kit';
import type { CurveOptions } from './curve-settings';
import { kitPathText } from './kit-path-text';
import {
  offsetPathString,
  pathDataToKitPath,
  type StrokeOptions,
  toKitStrokeOptions,
  toKitTransform,
} from './kit-paths';
import { strokeKitPath } from './kit-strokes';
import { log } from './log';
import { CommandCounter, ControlPointBounds, CurveBounds } from './measuring-recorders';
import { commandEndPoint, type PathCommand } from './path-command';
import { PathContours } from './path-contours';
import { type PathTextOptions, writePath } from './path-text';
import { PathCommandWalker, type WalkerOptions } from './path-walker';
import { type Pair, pointsNear } from './points';
import { boundsToRect } from './rects';
import { drawRoundedRect } from './rounded-rect';
import { LineRecorder, PointCollector, PointCounter } from './sampling-recorders';
import {
  arcToCurves,
  movedCommands,
  type ParsedPath,
  parsedPathCommands,
  type TransformPathOptions,
  transformPath,
} from './svg-path';
import type { Matrix, Point, Rect } from './types';

export interface PathDataOptions {
  /** Converts arcs to curves when they are added. On by default. */
  unArc?: boolean;
}

const VERBS: Partial<Record<PathCommand['type'], number>> = {
  M: PathVerb.moveTo,
  L: PathVerb.lineTo,
  Q: PathVerb.quadraticCurveTo,
  C: PathVerb.bezierCurveTo,
  Z: PathVerb.closePath,
};

/** In millimetres. A contour whose ends are this near to each other is closed. */
const MEETING_ENDS = 0.0001;

/** The path type of the whole canvas. It has only absolute commands: M, L, Q, C, Z, and A if arcs are kept. */
export class PathData {
  readonly commands: PathCommand[] = [];
  readonly options: Required<PathDataOptions>;
  _startPt?: Pair;
  _currentPt?: Pair;
  /** The last command of a converted arc. A smooth curve after it doesn't mirror its control point. */
  private arcEnd?: PathCommand;

  constructor({ unArc = true }: PathDataOptions = {}) {
    this.options = { unArc };
  }

  static fromCommands(commands: Iterable<PathCommand>): PathData {
    return new PathData().addCommands(commands);
  }

  clone(): PathData {
    return new PathData(this.options).addCommands(this.commands);
  }

  moveTo(x: number, y: number): void {
    this.commands.push({ type: 'M', values: [x, y] });
    this._startPt = [x, y];
    this._currentPt = [x, y];
  }

  lineTo(x: number, y: number): void {
    this.commands.push({ type: 'L', values: [x, y] });
    this._currentPt = [x, y];
  }

  quadraticCurveTo(cx: number, cy: number, x: number, y: number): void {
    this.commands.push({ type: 'Q', values: [cx, cy, x, y] });
    this._currentPt = [x, y];
  }

  bezierCurveTo(c1x: number, c1y: number, c2x: number, c2y: number, x: number, y: number): void {
    this.commands.push({ type: 'C', values: [c1x, c1y, c2x, c2y, x, y] });
    this._currentPt = [x, y];
  }

  ellipticalArcTo(
    rx: number,
    ry: number,
    rotation: number,
    largeArc: number,
    sweep: number,
    x: number,
    y: number,
  ): void {
    const arc: PathCommand = { type: 'A', values: [rx, ry, rotation, largeArc, sweep, x, y] };
    this.commands.push(...(this.options.unArc ? arcToCurves(arc, this.currentPoint) : [arc]));
    this.arcEnd = this.commands.at(-1);
    this._currentPt = [x, y];
  }

  closePath(): void {
    this.commands.push({ type: 'Z', values: [] });
    this._currentPt = this._startPt;
  }

  addCommand(command: PathCommand): this {
    const { type, values } = command;
    const { x, y } = this.currentPoint;
    const [a = 0, b = 0, c = 0, d = 0] = values;
    switch (type) {
      case 'L':
      case 'Q':
      case 'C':
        // Commands never change, so paths can share them.
        this.commands.push(command);
        this._currentPt = [values.at(-2)!, values.at(-1)!];
        break;
      case 'M':
        this.moveTo(a, b);
        break;
      case 'Z':
        this.closePath();
        break;
      case 'A':
        this.ellipticalArcTo(...(values as Parameters<PathData['ellipticalArcTo']>));
        break;
      case 'H':
        this.lineTo(a, y);
        break;
      case 'V':
        this.lineTo(x, a);
        break;
      case 'T':
        this.quadraticCurveTo(...this.mirroredControl('Q'), a, b);
        break;
      case 'S':
        this.bezierCurveTo(...this.mirroredControl('C'), a, b, c, d);
        break;
      default:
        log.error('Invalid Command:', type, values);
    }
    return this;
  }

  private addCommands(commands: Iterable<PathCommand>): this {
    for (const command of commands) this.addCommand(command);
    return this;
  }

  private get currentPoint() {
    const [x, y] = this._currentPt ?? [0, 0];
    return { x, y };
  }

  /** The first control point of a smooth curve: the last one of the curve before, mirrored, if that has the same type. */
  private mirroredControl(type: 'Q' | 'C'): [number, number] {
    const { x, y } = this.currentPoint;
    const last = this.commands.at(-1);
    const isSmooth = last?.type === type && last !== this.arcEnd;
    return isSmooth ? [2 * x - last.values.at(-4)!, 2 * y - last.values.at(-3)!] : [x, y];
  }

  rect(x: number, y: number, w: number, h: number): void {
    this.moveTo(x, y);
    this.lineTo(x + w, y);
    this.lineTo(x + w, y + h);
    this.lineTo(x, y + h);
    this.closePath();
  }

  roundRect(x: number, y: number, w: number, h: number, r: number | Pair): void {
    const [rx, ry] = typeof r === 'number' ? [r, r] : r;
    drawRoundedRect(this, x, y, w, h, rx, ry);
  }

  circle(cx: number, cy: number, r: number): void {
    this.ellipse(cx, cy, r, r);
  }

  ellipse(cx: number, cy: number, rx: number, ry: number): void {
    if (rx === 0) {
      // SVG has no arcs that end where they begin.
      this.moveTo(cx, cy - ry);
      this.lineTo(cx, cy + ry);
    } else {
      this.moveTo(cx - rx, cy);
      this.ellipticalArcTo(rx, ry, 0, 1, 1, cx + rx, cy);
      this.ellipticalArcTo(rx, ry, 0, 1, 1, cx - rx, cy);
    }
    this.closePath();
  }

  clear(): void {
    this.commands.length = 0;
  }

  addString(text: string, matrix?: Matrix): this {
    parsePathString(text, { matrix, pathData: this });
    return this;
  }

  transform(matrix?: Matrix, options?: TransformPathOptions): this {
    return this.replace(movedCommands(this.commands, matrix, options));
  }

  unArc(): this {
    return this.replace([...this.iterateCommands({ unArc: true })]);
  }

  private replace(commands: PathCommand[]): this {
    this.clear();
    return this.addCommands(commands);
  }

  /** If options are given, only their `unArc` counts, else the path's own. */
  *iterateCommands({ unArc = false }: PathDataOptions = this.options): Generator<PathCommand> {
    let start = { x: 0, y: 0 };
    let from: typeof start | undefined;
    for (const command of this.commands) {
      if (unArc && command.type === 'A' && from) yield* arcToCurves(command, from);
      else yield command;
      from = commandEndPoint(command) ?? start;
      if (command.type === 'M') start = from;
    }
  }

  /** The contours, each from a move to a close or the next move. Contours with only one command are left out. */
  *iterateContours(options?: PathDataOptions): Generator<PathCommand[]> {
    let contour: PathCommand[] = [];
    let start: PathCommand | undefined;
    for (const command of this.iterateCommands(options)) {
      if (command.type === 'M') {
        if (contour.length >= 2) yield contour;
        contour = [];
        start = command;
      } else if (contour.length === 0) {
        if (command.type === 'Z') continue;
        // After a close, drawing continues at the start of the closed contour.
        if (start) contour.push(start);
      }
      contour.push(command);
      if (command.type === 'Z' && contour.length >= 2) {
        yield contour;
        contour = [];
      }
    }
    if (contour.length >= 2) yield contour;
  }

  *iterateContoursAsPathData(options?: PathDataOptions): Generator<PathData> {
    for (const contour of this.iterateContours(options)) yield PathData.fromCommands(contour);
  }

  toString(options?: PathTextOptions): string {
    return writePath(this.commands, options);
  }

  toPathKitCmds(): KitCommand[] {
    const list: KitCommand[] = [];
    for (const { type, values } of this.iterateCommands({ unArc: true })) {
      const verb = VERBS[type];
      if (verb !== undefined) list.push([verb, ...values]);
    }
    return list;
  }

  fromPathKitCmds(list: KitCommand[]): this {
    return this.addString(withKitPaths((keep) => kitPathText(keep(kitPathFromCommands(list)))));
  }

  runOn(walker: PathCommandWalker | WalkerOptions): PathCommandWalker {
    const run = walker instanceof PathCommandWalker ? walker : new PathCommandWalker(walker);
    for (const command of this.iterateCommands()) run.nextCommand(command);
    run.doneCommand();
    return run;
  }

  trimOpenedContour(): this {
    const isClosed = (contour: PathCommand[]) =>
      contour.at(-1)!.type === 'Z' ||
      pointsNear(commandEndPoint(contour[0]!), commandEndPoint(contour.at(-1)!));
    return this.replace([...this.iterateContours()].filter(isClosed).flat());
  }

  /** Closes contours whose ends meet. Otherwise the kit would cut a notch into their stroke. */
  closeMeetingEnds(): this {
    const commands: PathCommand[] = [];
    let start: Point | undefined;
    let end: Point | undefined;
    const closeLoop = () => {
      if (end && pointsNear(end, start, MEETING_ENDS)) commands.push({ type: 'Z', values: [] });
    };
    for (const command of this.iterateCommands()) {
      const isMove = command.type === 'M';
      if (isMove) closeLoop();
      commands.push(command);
      const point = commandEndPoint(command);
      if (isMove) start = point;
      end = isMove ? undefined : point;
    }
    closeLoop();
    return this.replace(commands);
  }

  /** Turns a path without width or height into a short slanted line, which can be drawn and scaled. */
  convertZeroSizePath({ minSize = 0.001, enabled = true, maxCmds = 10 } = {}): this {
    if (!enabled || this.commands.length >= maxCmds) return this;
    const { x, y, width, height } = this.getCurveBounds();
    if (width !== 0 && height !== 0) return this;
    return this.replace([
      { type: 'M', values: [x, y] },
      { type: 'L', values: width === 0 ? [x + minSize, y + height] : [x + width, y + minSize] },
    ]);
  }

  toPathEditData(): PathContours {
    return new PathContours().fromPathData(this);
  }

  getPoints(options?: CurveOptions): number[] {
    const path = new PointCollector(options);
    this.runOn({ path });
    return path.points;
  }

  /** Each command with its points, starting at the end of the command before. */
  *getCommandInfos(options?: CurveOptions): Generator<{ cmd: PathCommand; points: number[] }> {
    const path = new PointCollector(options);
    const walker = new PathCommandWalker({ path });
    for (const cmd of this.iterateCommands()) {
      const before = path.points.length;
      walker.nextCommand(cmd);
      yield { cmd, points: path.points.slice(cmd.type === 'M' ? before : Math.max(0, before - 2)) };
    }
  }

  countPoints(options?: CurveOptions): number {
    const path = new PointCounter(options);
    this.runOn({ path });
    return path.pointsNum;
  }

  toPathInfo(): CommandCounter {
    const counter = new CommandCounter();
    counter.run(this);
    return counter;
  }

  /** A box that is quick to compute, but may be too large. Callers read its `bounds`. */
  getApproximateBounds(): ControlPointBounds {
    const path = new ControlPointBounds();
    this.runOn({ path });
    return path;
  }

  /** The box of the drawn curve. All values are 0 if the path draws nothing. */
  getCurveBounds(): Rect {
    const path = new CurveBounds();
    this.runOn({ path });
    return path.bounds.minX > path.bounds.maxX
      ? { x: 0, y: 0, width: 0, height: 0 }
      : boundsToRect(path.bounds);
  }

  convertToLines(options?: CurveOptions): this {
    const path = new LineRecorder(options);
    this.runOn({ path });
    return this.replace(path.cmds);
  }

  /** Replaces the path by the outline of its stroke. With width 0, nothing is left. */
  stroke({ simplifyIntersect = false, ...options }: StrokeOptions & { simplifyIntersect?: boolean }): this {
    // The kit would take 0 for a missing width, and use 1.
    if (options.width === 0) return this.replace([]);
    const text = withKitPaths((keep) => {
      const path = strokeKitPath(keep(pathDataToKitPath(this)), this._toSkStrokeOpts(options), keep);
      if (simplifyIntersect) computed(path.simplify(), 'simplify');
      return kitPathText(path);
    });
    this.clear();
    return this.addString(text);
  }

  _toSkStrokeOpts(options: StrokeOptions) {
    return toKitStrokeOptions(options);
  }

  /** Returns a new path, grown by the offset or, if that is negative, shrunk. */
  offsetPath(offset = 0, strokeOptions: StrokeOptions = {}, matrix?: Matrix): PathData {
    return parsePathString(
      offsetPathString(this.clone().closeMeetingEnds(), {
        offset,
        matrix: matrix && toKitTransform(matrix),
        strokeOptions: this._toSkStrokeOpts(strokeOptions),
      }),
    );
  }
}

/** Reads SVG path text into the given path, or into a new one. */
export function parsePathString(
  text: string,
  {
    matrix,
    pathData,
    getMatrixOptions,
  }: { matrix?: Matrix; pathData?: PathData; getMatrixOptions?: TransformPathOptions } = {},
): PathData {
  return appendParsedPath(transformPath(text, matrix, getMatrixOptions), pathData ?? new PathData());
}

export function appendParsedPath(parsed: ParsedPath, pathData: PathData): PathData {
  for (const command of parsedPathCommands(parsed)) pathData.addCommand(command);
  return pathData;
}

/** The same box that a browser computes for an SVG path. */
export function measureSvgPathBBox(text: string): Rect {
  return parsePathString(text).getCurveBounds();
}
