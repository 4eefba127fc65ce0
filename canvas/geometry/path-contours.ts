import { BezierNodeFitter } from './bezier-node-fitter';
import { commandControlPoint, commandEndPoint, type PathCommand, toCubicCurve } from './path-command';
import { PathData } from './path-data';
import { type PathTextOptions, writePath } from './path-text';
import { anglesCollinear, POINT_TOLERANCE, pointAngle, pointDistance, pointsNear } from './points';
import type { Point } from './types';

/** How the two handles of an anchor depend on each other. */
export const AnchorType = {
  STRAIGHT: 'STRAIGHT',
  NO_MIRRORING: 'NO_MIRRORING',
  MIRROR_ANGLE: 'MIRROR_ANGLE',
  MIRROR_ANGLE_AND_LENGTH: 'MIRROR_ANGLE_AND_LENGTH',
} as const;
export type AnchorType = (typeof AnchorType)[keyof typeof AnchorType];

export interface ContourNode {
  position: Point;
  /** The handles towards the anchor before and after. A handle at the position itself means that there is none. */
  controlPoints?: [Point, Point];
  cpType?: AnchorType;
}

/** The fields of an anchor that are needed to write a path. While it is edited, an anchor may have a single handle. */
export interface ContourAnchor {
  readonly position: Readonly<Point>;
  readonly controlPoints?: readonly [Point | undefined, Point | undefined];
}

export function anchorMirrorType({ position, controlPoints }: ContourNode): AnchorType | undefined {
  if (!controlPoints) return undefined;
  const [inHandle, outHandle] = controlPoints;
  if (!anglesCollinear(pointAngle(position, inHandle), pointAngle(position, outHandle))) {
    return AnchorType.NO_MIRRORING;
  }
  const difference = pointDistance(position, inHandle) - pointDistance(position, outHandle);
  return Math.abs(difference) < POINT_TOLERANCE
    ? AnchorType.MIRROR_ANGLE_AND_LENGTH
    : AnchorType.MIRROR_ANGLE;
}

/** A path in the form that vector editors use. A closed contour ends with a copy of its first anchor. */
export class PathContours {
  contours: ContourNode[][] = [];

  fromPathData(path: PathData): this {
    let anchors: ContourNode[] = [];
    let start: Point | undefined;
    let end: Point | undefined;
    let before: PathCommand | undefined;
    let previous: PathCommand | undefined;
    const flush = () => {
      mergeClosingNode(anchors);
      if (anchors.length >= 2) this.contours.push(anchors);
      anchors = [];
    };

    for (const command of lastingCurves(path)) {
      if (anchors.length === 0 && start && !'MZ'.includes(command.type)) {
        // After a close, drawing continues at the start of the closed contour.
        anchors.push({ position: { ...start } });
        previous = { type: 'M', values: [start.x, start.y] };
      }
      assignNodeHandles(anchors, previous, before, command, end);
      const position = commandEndPoint(command);
      if (position) {
        if (command.type === 'M') {
          flush();
          start = position;
        }
        anchors.push({ position });
        end = position;
      } else if (start) {
        if (!pointsNear(end, start)) anchors.push({ position: { ...start } });
        flush();
        end = start;
      }
      before = previous;
      previous = command;
    }
    assignNodeHandles(anchors, previous, before, undefined, end);
    flush();
    return this;
  }

  generateCommands(): Generator<PathCommand> {
    return contourCommands(this.contours);
  }

  toPathData(): PathData {
    return PathData.fromCommands(this.generateCommands());
  }

  toString(options?: PathTextOptions): string {
    return writePath(this.generateCommands(), options);
  }

  getPoints(): ContourNode[][] {
    return this.contours;
  }

  setPoints(contours: ContourNode[][]): void {
    if (Array.isArray(contours)) this.contours = contours;
  }
}

/** The commands of the contours. A contour whose ends meet is closed. */
export function* contourCommands(contours: Iterable<readonly ContourAnchor[]>): Generator<PathCommand> {
  for (const contour of contours) {
    const first = contour[0]!;
    yield { type: 'M', values: [first.position.x, first.position.y] };
    for (let index = 1; index < contour.length; index++) {
      yield segmentCommand(contour[index - 1]!, contour[index]!);
    }
    if (pointsNear(contour.at(-1)!.position, first.position)) yield { type: 'Z', values: [] };
  }
}

/**
 * The path's commands, with some quadratic curves converted to cubic ones. A quadratic curve has one handle for two anchors.
 * This works only next to other quadratic curves, and not for the curve that closes a contour.
 */
function* lastingCurves(path: PathData): Generator<PathCommand> {
  let contour: PathCommand[] = [];
  let start: Point = { x: 0, y: 0 };
  for (const command of path.iterateCommands({ unArc: true })) {
    if (command.type === 'M') {
      yield* raiseCurves(contour, start);
      contour = [];
      start = commandEndPoint(command)!;
    }
    contour.push(command);
    if (command.type === 'Z') {
      yield* raiseCurves(contour, start);
      contour = [];
    }
  }
  yield* raiseCurves(contour, start);
}

function* raiseCurves(contour: PathCommand[], start: Point): Generator<PathCommand> {
  const last = contour.findLast(({ type }) => type !== 'Z');
  const isClosedByCurve = last?.type === 'Q' && pointsNear(commandEndPoint(last), start);
  const isRaised = isClosedByCurve || contour.some(({ type }) => type === 'C');
  let from = start;
  for (const command of contour) {
    yield isRaised && command.type === 'Q' ? toCubicCurve(from, command) : command;
    from = commandEndPoint(command) ?? start;
  }
}

/**
 * Sets the handles that belong to the previous command, once the next one is known. The control point of a quadratic curve
 * goes to only one anchor, at its start or its end.
 */
function assignNodeHandles(
  anchors: ContourNode[],
  previous: PathCommand | undefined,
  before: PathCommand | undefined,
  next: PathCommand | undefined,
  end: Point | undefined,
): void {
  const last = anchors.at(-1);
  if (!previous || !last) return;
  const start = anchors.at(-2);
  const inHandle = commandControlPoint(previous, 2, end)!;
  const outHandle = next ? commandControlPoint(next, 1, end)! : end!;
  const isNextCurve = next?.type === 'Q' || next?.type === 'C';

  if (previous.type === 'C' || next?.type === 'C') {
    if (!last.controlPoints) setHandles(last, inHandle, outHandle);
  } else if (previous.type === 'Q' && start && !start.controlPoints) {
    if (before?.type === 'M' && !isNextCurve) setHandles(start, start.position, inHandle);
    else setHandles(last, inHandle, outHandle);
  }
}

function setHandles(anchor: ContourNode, inHandle: Point, outHandle: Point): void {
  anchor.controlPoints = [{ ...inHandle }, { ...outHandle }];
  anchor.cpType = anchorMirrorType(anchor);
}

/** Makes the last anchor of a closed contour a copy of the first one, which takes over the handle of the closing curve. */
function mergeClosingNode(anchors: ContourNode[]): void {
  const first = anchors[0];
  const last = anchors.at(-1);
  if (!first || !last || first === last || !pointsNear(first.position, last.position)) return;
  if (last.controlPoints) {
    setHandles(first, last.controlPoints[0], first.controlPoints?.[1] ?? first.position);
  }
  anchors[anchors.length - 1] = structuredClone(first);
}

/** The simplest command that fits the handles between two anchors. */
export function segmentCommand(from: ContourAnchor, to: ContourAnchor): PathCommand {
  const { x, y } = to.position;
  const out = from.controlPoints?.[1];
  const arriving = to.controlPoints?.[0];
  const points = [from.position, out, arriving, to.position].filter((point) => point !== undefined);
  if (points.length < 3 || BezierNodeFitter.isBezierDegenerateToLine(points)) {
    return { type: 'L', values: [x, y] };
  }
  const handles = points.slice(1, -1).flatMap((handle) => [handle.x, handle.y]);
  return { type: points.length === 4 ? 'C' : 'Q', values: [...handles, x, y] };
}
