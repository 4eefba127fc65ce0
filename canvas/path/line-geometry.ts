import { type Contour, isClosedPointList } from './outline';

export interface LineStyle {
  width: number;
  cap: CanvasLineCap;
  join: CanvasLineJoin;
  miterLimit: number;
  /** With 1, the whole stroke lies to the left of the line's direction, with 0 to the right. */
  alignment: number;
}

/** The vertices are a flat list of coordinates. Each triangle has three indices. */
export interface TriangleLists {
  vertices: number[];
  indices: number[];
}

interface Vector {
  x: number;
  y: number;
}

/** Triangles are left out if their doubled area is smaller than this. */
const EMPTY_TRIANGLE = 1e-8;
/** The sine of an angle. A corner with a smaller turn counts as straight. */
const STRAIGHT = 0.001;

/** Adds the stroke of an open polyline. */
export function buildLineGeometry(points: Contour, style: LineStyle, geometry: TriangleLists): void {
  const line = withoutRepeats(points);
  if (line.length >= 4) new LineBuilder(line, style, geometry).build();
}

/** Adds the stroke of a contour. If that is closed, the stroke has no caps. */
export function buildContourLine(contour: Contour, style: LineStyle, geometry: TriangleLists): void {
  if (isClosedPointList(contour)) {
    buildLineGeometry(openInClosingEdge(contour), { ...style, cap: 'butt' }, geometry);
  } else {
    buildLineGeometry(contour, style, geometry);
  }
}

/** Opens a closed contour in the middle of its last edge, so that no corner becomes an end. */
export function openInClosingEdge(contour: Contour): Contour {
  const points = isClosedPointList(contour) ? contour.slice(0, -2) : contour;
  const middle = [(points[0]! + points.at(-2)!) / 2, (points[1]! + points.at(-1)!) / 2];
  return [...middle, ...points, ...middle];
}

/** Builds a strip of triangles along a line, from pairs of vertices on both sides. */
class LineBuilder {
  private readonly half: number;
  private readonly right: number;
  private readonly left: number;

  constructor(
    private readonly line: Contour,
    private readonly style: LineStyle,
    private readonly geometry: TriangleLists,
  ) {
    this.half = style.width / 2;
    this.right = (1 - style.alignment) * 2;
    this.left = style.alignment * 2;
  }

  build(): void {
    const { line, geometry } = this;
    const firstVertex = geometry.vertices.length / 2;
    const last = line.length - 2;
    const start = this.normalAt(0);
    this.addCap(0, start, true);
    this.addPair(0, start, start);
    for (let at = 2; at < last; at += 2) this.addJoin(at);
    const end = this.normalAt(last - 2);
    this.addPair(last, end, end);
    this.addCap(last, end, false);
    addStripIndices(geometry, firstVertex);
  }

  /** The vector from the line to the stroke's left edge, for the segment that begins here. */
  private normalAt(at: number): Vector {
    const dx = this.line[at + 2]! - this.line[at]!;
    const dy = this.line[at + 3]! - this.line[at + 1]!;
    const scale = this.half / Math.hypot(dx, dy);
    return { x: dy * scale, y: -dx * scale };
  }

  private lengthAt(at: number): number {
    return Math.hypot(this.line[at + 2]! - this.line[at]!, this.line[at + 3]! - this.line[at + 1]!);
  }

  private addPair(at: number, toRight: Vector, toLeft: Vector, ahead: Vector = { x: 0, y: 0 }): void {
    const x = this.line[at]! + ahead.x;
    const y = this.line[at + 1]! + ahead.y;
    const { right, left } = this;
    this.geometry.vertices.push(x - toRight.x * right, y - toRight.y * right);
    this.geometry.vertices.push(x + toLeft.x * left, y + toLeft.y * left);
  }

  private addCap(at: number, normal: Vector, isStart: boolean): void {
    if (this.style.cap === 'square') {
      const sign = isStart ? 1 : -1;
      this.addPair(at, normal, normal, { x: sign * normal.y, y: -sign * normal.x });
    } else if (this.style.cap === 'round') {
      this.addArc(at, (this.left - this.right) / 2, [normal, -this.right], [normal, this.left], isStart);
    }
  }

  private addJoin(at: number): void {
    const before = this.normalAt(at - 2);
    const after = this.normalAt(at);
    const sine = (before.x * after.y - before.y * after.x) / this.half ** 2;
    const cosine = (before.x * after.x + before.y * after.y) / this.half ** 2;
    if (Math.abs(sine) < STRAIGHT) {
      this.addPair(at, before, before);
      // If the line turns back, its left and right sides are exchanged.
      if (cosine < 0) this.addPair(at, after, after);
      return;
    }
    const turnsLeft = sine < 0;
    const addSides = (inside: Vector, outside: Vector) =>
      turnsLeft ? this.addPair(at, outside, inside) : this.addPair(at, inside, outside);

    // Leads from the corner to the point where the edges of both segments meet.
    const miter = { x: (before.x + after.x) / (1 + cosine), y: (before.y + after.y) / (1 + cosine) };
    const miterLength = Math.hypot(miter.x, miter.y);
    // Next to short segments, the inner edges would meet too far away. The strip is folded at the corner instead.
    const insideWeight = turnsLeft ? this.left : this.right;
    const shortest = Math.min(this.lengthAt(at - 2), this.lengthAt(at));
    const isFolded = insideWeight * Math.sqrt(miterLength ** 2 - this.half ** 2) > shortest;
    const insideBefore = isFolded ? before : miter;
    const insideAfter = isFolded ? after : miter;

    if (this.style.join === 'miter' && miterLength <= this.half * this.style.miterLimit) {
      addSides(insideBefore, miter);
      if (isFolded) addSides(insideAfter, miter);
      return;
    }
    addSides(insideBefore, before);
    if (this.style.join === 'round') {
      const weight = turnsLeft ? -this.right : this.left;
      this.addArc(at, 0, [before, weight], [after, weight], !turnsLeft);
    }
    addSides(insideAfter, after);
  }

  /**
   * Adds a fan between two points on the edge, each given by a normal and its weight. The fan's centre lies on the first
   * normal.
   */
  private addArc(
    at: number,
    centreWeight: number,
    [fromNormal, fromWeight]: [Vector, number],
    [toNormal, toWeight]: [Vector, number],
    isClockwise: boolean,
  ): void {
    const x = this.line[at]!;
    const y = this.line[at + 1]!;
    buildRoundArc(
      x + fromNormal.x * centreWeight,
      y + fromNormal.y * centreWeight,
      x + fromNormal.x * fromWeight,
      y + fromNormal.y * fromWeight,
      x + toNormal.x * toWeight,
      y + toNormal.y * toWeight,
      this.geometry.vertices,
      isClockwise,
    );
  }
}

/** Adds the arc of a round join or cap as pairs for the strip. Returns twice the number of pairs between its ends. */
export function buildRoundArc(
  cx: number,
  cy: number,
  sx: number,
  sy: number,
  ex: number,
  ey: number,
  vertices: number[],
  isClockwise: boolean,
): number {
  let from = Math.atan2(sx - cx, sy - cy);
  let to = Math.atan2(ex - cx, ey - cy);
  if (isClockwise && from < to) from += 2 * Math.PI;
  else if (!isClockwise && from > to) to += 2 * Math.PI;
  const sweep = to - from;
  const radius = Math.hypot(sx - cx, sy - cy);
  const segments = Math.floor((15 * Math.abs(sweep) * Math.sqrt(radius)) / Math.PI) + 1;

  const add = (x: number, y: number) =>
    isClockwise ? vertices.push(cx, cy, x, y) : vertices.push(x, y, cx, cy);
  add(sx, sy);
  for (let index = 1; index < segments; index++) {
    const angle = from + (index * sweep) / segments;
    add(cx + radius * Math.sin(angle), cy + radius * Math.cos(angle));
  }
  add(ex, ey);
  return 2 * segments;
}

function addStripIndices({ vertices, indices }: TriangleLists, first: number): void {
  for (let at = first; at < vertices.length / 2 - 2; at++) {
    const [x0, y0, x1, y1, x2, y2] = vertices.slice(2 * at, 2 * at + 6) as [
      number,
      number,
      number,
      number,
      number,
      number,
    ];
    const doubledArea = Math.abs(x0 * (y1 - y2) + x1 * (y2 - y0) + x2 * (y0 - y1));
    if (doubledArea >= EMPTY_TRIANGLE) indices.push(at, at + 1, at + 2);
  }
}

function withoutRepeats(points: Contour): Contour {
  const line: Contour = [];
  for (let at = 0; at < points.length; at += 2) {
    const x = points[at]!;
    const y = points[at + 1]!;
    if (at === 0 || x !== line.at(-2) || y !== line.at(-1)) line.push(x, y);
  }
  return line;
}
