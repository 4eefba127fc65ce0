/*
 * Turns the text of a drawing into one SVG string by walking its entities and writing paths and
 * groups for them. The same walk widens the bounds, so the entities are drawn before the size and
 * offset of the document are written. Insertions draw their block by recursion: they replace the
 * matrix, layer and color around them for its contents and put them back afterwards. Paths keep
 * the coordinates of their own block, because nested groups carry the transforms. The matrix
 * repeats those transforms to find the bounds, the line width and the number of decimals.
 */
import {
  applyMatrix,
  IDENTITY,
  matrixOf,
  multiplyMatrices,
  rotation,
  scaling,
  translation,
} from '@/canvas/geometry/matrix';
import type { Bounds, Matrix, Point } from '@/canvas/geometry/types';
import { arcExtremes, bulgeArc, type EllipseArc, FULL_TURN, transformArc } from './arcs';
import { type ControlPoint, interpolateBSpline } from './b-spline';
import { gridOf, MOST_SHAPES } from './block-copies';
import type {
  ArcEntity,
  Block,
  CircleEntity,
  Drawing,
  EllipseEntity,
  Entity,
  HatchEntity,
  InsertEntity,
  LineEntity,
  PolylineEntity,
  SolidEntity,
  SplineEntity,
} from './drawing';
import { curveThrough } from './fitted-curve';
import { fixed, fixedPair, hatchPathData } from './path-text';
import { readDrawing } from './read-drawing';
import { millimetresPerUnit } from './units';

const WHITE = 0xffffff;
const BLACK = '#000000';
/** In mm. */
const LINE_WIDTH = 0.5;
const SAME_ANGLE = 1e-9;
/** The precision of the coordinates in the paths. */
const LAST_DIGIT = 1e-5;
/** Splines with more control points get fewer samples for each span. */
const MANY_POINTS = 40;

const fixedTokens = ({ x, y }: Point) => `${fixed(x)} ${fixed(y)}`;
const radiansToDegrees = (radians: number) => (radians * 180) / Math.PI;

/** Weights are ignored if some are missing or invalid, as in a broken file. */
function weighted({ controlPoints = [], weights = [] }: SplineEntity): ControlPoint[] {
  // The comparison also fails for NaN and missing weights. One bad weight drops them all, so
  // weighted and unweighted points are not mixed.
  const isWhole = weights.length === controlPoints.length && weights.every((weight) => weight > 0);
  return isWhole ? controlPoints.map((point, at) => ({ ...point, weight: weights[at] })) : controlPoints;
}

/** Converts a drawing to an SVG document in millimetres, with y pointing down. */
export class DxfToSvgConverter {
  private drawing: Drawing = {};
  private millimetres = 1;
  /**
   * In drawing units, not millimetres, and undefined until the first point is measured.
   */
  private bounds: Bounds | undefined;
  /** Transforms the block that is being drawn to the drawing's coordinates. */
  private matrix: Matrix = IDENTITY;
  /** The layer of the insertion that is being drawn. Entities of its block on layer "0" belong to it. */
  private layerAround = '0';
  private colorAround: number | undefined;
  /**
   * Shared by all insertions of a drawing, nested ones included, so copies within copies use up
   * the same budget.
   */
  private shapesLeft = MOST_SHAPES;

  /** Returns the empty text if `text` is no drawing. */
  parse(text: string): string {
    // Only a failure to read the text leads to the empty text. Errors thrown while drawing, for
    // example for an unknown block, reach the caller.
    try {
      this.drawing = readDrawing(text);
    } catch (error) {
      console.warn('The drawing could not be read:', error);
      return '';
    }
    const { entities, header } = this.drawing;
    if (!entities) throw new Error('The drawing has no entities');
    this.bounds = undefined;
    this.matrix = IDENTITY;
    this.shapesLeft = MOST_SHAPES;
    this.millimetres = millimetresPerUnit(header?.$INSUNITS);
    // Entities on a sheet are only used if there are no others.
    const inModel = entities.filter(({ inPaperSpace }) => !inPaperSpace);
    const shown = inModel.length > 0 ? inModel : entities;
    const fragments = shown.map((entity) => this.parseEntitle(entity)).join('');
    const { minX, minY, maxX, maxY } = this.bounds ?? { minX: 0, minY: 0, maxX: 0, maxY: 0 };
    const s = this.millimetres;
    // The corner (minX, maxY) moves to the origin and y is flipped. With x from 10 to 30, y from 5
    // to 15 and a scale of 1, the size is 20 by 10, y = 15 lands on 0 and y = 5 on 10.
    return (
      '<?xml version="1.0" encoding="UTF-8" standalone="no"?>' +
      `<svg xmlns="http://www.w3.org/2000/svg" version="1.1" width="${(maxX - minX) * s}mm" height="${(maxY - minY) * s}mm">` +
      `<g transform="translate(${-minX * s},${maxY * s}) scale(${s},${-s})" style="fill:none;">${fragments}</g></svg>`
    );
  }

  /**
   * Also called by `insert` for the contents of a block, which is how insertions nest. Types
   * without a case draw nothing and leave the bounds alone.
   */
  parseEntitle(entity: Entity): string {
    if (!this.isShown(entity)) return '';
    switch (entity.type) {
      case 'LINE':
        return this.line(entity);
      case 'LWPOLYLINE':
      case 'POLYLINE':
        return this.polyline(entity);
      case 'ARC':
        return this.stroked(entity, this.drawArcByRadiusDeg(entity));
      case 'CIRCLE':
        return this.circle(entity);
      case 'ELLIPSE':
        return this.ellipseOrArc(entity);
      case 'SPLINE':
        return this.spline(entity);
      case 'SOLID':
        return this.solid(entity);
      case 'HATCH':
        return this.hatch(entity);
      case 'INSERT':
        return this.parseInsert(entity);
      default:
        return '';
    }
  }

  private layerOf({ layer = '0' }: Entity): string {
    return layer === '0' ? this.layerAround : layer;
  }

  /** If a block's own layer is switched off, its entities on other layers are still shown. */
  private isShown(entity: Entity): boolean {
    const layers = this.drawing.tables?.layer?.layers ?? {};
    const name = this.layerOf(entity);
    const layer = Object.hasOwn(layers, name) ? layers[name]! : {};
    if (entity.visible === false || layer.frozen) return false;
    // A frozen layer hides an insertion with all its contents. One that is merely switched off
    // lets the insertion pass, and its entities are then checked one by one.
    return layer.visible !== false || entity.type === 'INSERT';
  }

  private line(entity: LineEntity): string {
    const [from, to] = entity.vertices;
    if (!from || !to) return '';
    this.checkLimits(from);
    this.checkLimits(to);
    return this.stroked(entity, `M ${fixedTokens(from)} L ${fixedTokens(to)}`);
  }

  private polyline(entity: PolylineEntity): string {
    const isLight = entity.type === 'LWPOLYLINE';
    const { vertices } = entity;
    const isClosed = entity.closed || entity.shape;
    const tokens: string[] = [];
    vertices.forEach((vertex, index) => {
      this.checkLimits(vertex);
      const letter = index === 0 ? 'M' : 'L';
      const { bulge } = vertex;
      const place = bulge ? this.arcEnd(vertex) : fixedTokens(vertex);
      tokens.push(isLight ? `${letter} ${place}` : `${letter}${vertex.x}, ${vertex.y}`);
      // In a closed polyline the last arc leads back to the first vertex. In an open one the last
      // vertex has no successor, so its bulge is ignored.
      const next = vertices[index + 1] ?? (isClosed ? vertices[0] : undefined);
      if (!bulge || !next) return;
      // An arc can reach beyond both of its vertices, so measuring only these would make the
      // bounds too small.
      this.checkArc(bulgeArc(vertex, next, bulge));
      // The bulge is the tangent of a quarter of the arc's angle, so this is half the chord
      // divided by the sine of half the angle. From (0, 0) to (2, 0) with bulge 1, it is 1 /
      // sin(90°) = 1, a half circle. A negative bulge gives a negative radius, of which SVG uses
      // the absolute value.
      const radius = Math.hypot(next.x - vertex.x, next.y - vertex.y) / 2 / Math.sin(2 * Math.atan(bulge));
      const turn = radiansToDegrees(bulge % FULL_TURN);
      // A bulge of 1 is exactly half a circle, so anything beyond it in either direction takes the
      // long way round.
      const large = Math.abs(bulge) > 1 ? 1 : 0;
      const sweep = bulge > 0 ? 1 : 0;
      tokens.push(
        isLight
          ? `A${this.arcNumber(radius)},${this.arcNumber(radius)},${fixed(turn)} ${large} ${sweep} ${next.x} ${next.y}`
          : `A${radius},${radius},${turn}, ${large},${sweep},${next.x},${next.y}`,
      );
    });
    return this.stroked(entity, tokens.join(' ') + (isClosed ? 'z' : ''));
  }

  /** The path data of a circular arc. */
  drawArcByRadiusDeg({
    center,
    radius,
    startAngle,
    endAngle,
    angleLength,
    extrusionDirectionZ,
  }: Omit<ArcEntity, 'type'>): string {
    // A negative direction mirrors the arc in x. The angles stay as they are, in radians, and `at`
    // mirrors the resulting points. Mirroring also reverses the sense of rotation, hence the sweep
    // flag of 0 in `arcTo`.
    const side = extrusionDirectionZ || 1;
    const at = (angle: number) => ({
      x: side * (center.x + radius * Math.cos(angle)),
      y: center.y + radius * Math.sin(angle),
    });
    // Adding a turn brings a negative length into range: an arc across the zero angle with a
    // length of -340° becomes 20°.
    const turn = Math.abs(angleLength + FULL_TURN) % FULL_TURN;
    // A length of exactly one turn has become 0 by the remainder and is restored here. A length
    // that was 0 from the start stays 0.
    const length = angleLength && turn < SAME_ANGLE ? FULL_TURN : turn;
    this.checkArc({
      center: { x: side * center.x, y: center.y },
      u: { x: side * radius, y: 0 },
      v: { x: 0, y: radius },
      start: startAngle,
      sweep: length,
    });
    const arcTo = (angle: number, large = 0) =>
      `A ${this.arcNumber(radius)} ${this.arcNumber(radius)} 0 ${large} ${side < 0 ? 0 : 1} ${this.arcEnd(at(angle))}`;
    const start = this.arcEnd(at(startAngle));
    // If start and end are the same, SVG draws nothing, so a full circle needs two arcs.
    const isWhole = radius * (FULL_TURN - length) < LAST_DIGIT;
    if (isWhole) return `M ${start} ${arcTo(startAngle + Math.PI)} ${arcTo(startAngle)}`;
    return `M ${start} ${arcTo(endAngle, length > Math.PI ? 1 : 0)}`;
  }

  private circle(entity: CircleEntity): string {
    const { radius: r, directionZ } = entity;
    const x = entity.center.x * (directionZ || 1);
    const { y } = entity.center;
    this.checkArc({ center: { x, y }, u: { x: r, y: 0 }, v: { x: 0, y: r }, start: 0, sweep: FULL_TURN });
    // Starts at the leftmost point and draws two half circles with relative ends. With center (10,
    // 0) and radius 5 it starts at (5, 0), goes 10 to the right and then 10 back.
    return this.stroked(entity, `M${x - r} ${y}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0 ${-2 * r} 0z`);
  }

  ellipseOrArc(entity: EllipseEntity): string {
    const { center, majorAxisEndPoint: major, axisRatio, extrusionDirectionZ } = entity;
    let { startAngle: start = 0, endAngle: end = FULL_TURN } = entity;
    // Seen from the other side, the angles run backwards, so both are negated and swapped. An arc
    // from 0° to 90° becomes one from 270° to 0°, which the sweep below counts as 90° again.
    if (extrusionDirectionZ === -1) {
      [start, end] = [(FULL_TURN - end) % FULL_TURN, (FULL_TURN - start) % FULL_TURN];
    }
    const tilt = Math.atan2(major.y, major.x);
    const degrees = radiansToDegrees(tilt);
    const longRadius = Math.hypot(major.x, major.y);
    const shortRadius = axisRatio * longRadius;
    // Full means equal angles or an end one turn after the start. The swap above reduces 0 and a
    // full turn both to 0, so the first test is needed too.
    const isFull = Math.abs(start - end) < SAME_ANGLE || Math.abs(start - end + FULL_TURN) < SAME_ANGLE;
    const sweep = isFull ? FULL_TURN : (end < start ? end + FULL_TURN : end) - start;
    const arc: EllipseArc = {
      center,
      u: major,
      v: { x: -major.y * axisRatio, y: major.x * axisRatio },
      start,
      sweep,
    };
    this.checkArc(arc);
    const style = this.strokeStyle(entity);
    // The full ellipse is written with level axes as two halves, and the group tilts it around its
    // center. The bounds already include the tilt through `u` and `v`.
    if (isFull) {
      const radii = `${longRadius},${shortRadius}`;
      const left = `${center.x - longRadius},${center.y}`;
      const right = `${center.x + longRadius},${center.y}`;
      const data = `M${left}A${radii} 0,1,1 ${right}A${radii} 0,1,1 ${left}`;
      return `<g transform="rotate(${degrees} ${center.x}, ${center.y})"><path d="${data}" ${style}/></g>`;
    }
    const at = (angle: number) => {
      const matrix = matrixOf(rotation(tilt), translation(center.x, center.y));
      const { x, y } = applyMatrix(matrix, {
        x: longRadius * Math.cos(angle),
        y: shortRadius * Math.sin(angle),
      });
      return `${x} ${y}`;
    };
    const large = sweep < Math.PI ? 0 : 1;
    return `<path d="M ${at(start)} A ${longRadius} ${shortRadius} ${degrees} ${large} 1 ${at(end)}" ${style}/>`;
  }

  private spline(entity: SplineEntity): string {
    const { controlPoints = [], numberOfControlPoints = 0, knotValues = [], degreeOfSplineCurve } = entity;
    if (controlPoints.length < numberOfControlPoints) throw new Error('A spline lacks some of its points');
    const { fitPoints: points = [], startTangent, endTangent, closed: isClosed } = entity;
    // Keeps the path of a long spline short. The larger of the two counts decides, as either kind
    // of point may be used.
    const samplesPerSpan = Math.max(controlPoints.length, points.length) < MANY_POINTS ? 20 : 10;
    // Fit points are only used if there are no control points.
    const samples = controlPoints.length
      ? interpolateBSpline(weighted(entity), degreeOfSplineCurve, knotValues, samplesPerSpan)
      : curveThrough({ points, isClosed, startTangent, endTangent }, samplesPerSpan);
    if (samples.length === 0) return '';
    for (const point of samples) this.checkLimits(point);
    const data = samples.map((point, index) => (index === 0 ? 'M' : 'L') + fixedPair(point)).join(' ');
    return this.stroked(entity, data + (entity.closed || entity.shape ? 'z' : ''));
  }

  private solid(entity: SolidEntity): string {
    const corners = entity.points.filter(Boolean);
    let data = '';
    if (corners.length === 4) {
      for (const point of corners) this.checkLimits(point);
      const [a, b, c, d] = corners.map(fixedTokens);
      // The corners of a solid run in a zigzag, not around its edge, so it is filled as two
      // triangles sharing the side from b to c. Corners (0, 0), (1, 0), (0, 1), (1, 1) fill the
      // whole square.
      data = `M ${a} L ${b} L ${c} Z M ${b} L ${c} L ${d} Z`;
    }
    return `<path d='${data}' style='fill:${this.colorOf(entity)};stroke:none;${this.dashesOf(entity)}'/>`;
  }

  private hatch(entity: HatchEntity): string {
    const data = hatchPathData(entity, (point) => this.checkLimits(point));
    // `evenodd`, because the holes may run in the same direction as the edge.
    return data && `<path d='${data}' fill='${this.colorOf(entity)}' fill-rule='evenodd'/>`;
  }

  parseInsert(entity: InsertEntity): string {
    const { blocks = {} } = this.drawing;
    if (!Object.hasOwn(blocks, entity.name)) throw new Error(`The drawing has no block "${entity.name}"`);
    const block = blocks[entity.name]!;
    if (!block.entities?.length) return '';
    const { length } = block.entities;
    // The limit is in copies of the whole block: with 1000 shapes left, a block of 10 entities may
    // have 100.
    const offsets = gridOf(entity, this.shapesLeft / length);
    // Must happen before the copies are drawn, so that insertions inside the block see the reduced
    // budget.
    this.shapesLeft -= offsets.length * length;
    return offsets.map((offset) => this.insert(block, entity, offset)).join('');
  }

  /** The offset is rotated together with the block, but not scaled. */
  private insert({ entities = [], position: base }: Block, entity: InsertEntity, offset: Point): string {
    const { position, rotation: degrees = 0, xScale, yScale } = entity;
    // A file may lack one of the scales. With a scale of 0 nothing would be visible.
    const [sx, sy] = [xScale || 1, yScale || 1];
    const steps: string[] = [];
    // Kept in local variables because insertions nest. Without restoring them below, the entities
    // after this insertion would be drawn and measured as if they were inside it.
    const { matrix: around, layerAround, colorAround } = this;
    this.colorAround = this.colorNumberOf(entity);
    this.layerAround = this.layerOf(entity);
    if (position) {
      steps.push(`translate(${fixed(position.x)}, ${fixed(position.y)})`);
      if (degrees) steps.push(`rotate(${degrees},0,0)`);
      if (offset.x || offset.y) steps.push(`translate(${fixed(offset.x)}, ${fixed(offset.y)})`);
      if (xScale || yScale) steps.push(`scale(${sx},${sy})`);
      // The same steps as in the `transform` text, but in reverse order: `matrixOf` applies its
      // first argument first, while SVG applies the last one first. Change both together, or the
      // bounds no longer fit what is drawn.
      const placed = matrixOf(
        scaling(sx, sy),
        translation(offset.x, offset.y),
        rotation((degrees / 180) * Math.PI),
        translation(position.x, position.y),
      );
      this.matrix = multiplyMatrices(around, placed);
      // The block's base point, which is placed on the insertion point.
      if (base?.x || base?.y) {
        steps.push(`translate(${fixed(-base.x)}, ${fixed(-base.y)})`);
        this.matrix = multiplyMatrices(this.matrix, translation(-base.x, -base.y));
      }
    }
    const inside = entities.map((inner) => this.parseEntitle(inner)).join('');
    this.matrix = around;
    this.layerAround = layerAround;
    this.colorAround = colorAround;
    return `<g${steps.length > 0 ? ` transform="${steps.join(' ')}"` : ''}>${inside}</g>`;
  }

  /** Extends the bounds by a point of the block that is being drawn. */
  checkLimits(point: Point): void {
    this.widen(applyMatrix(this.matrix, point));
  }

  private checkArc(arc: EllipseArc): void {
    // The arc is transformed before its extremes are sought, since a rotated block has its
    // outermost points at other places on the arc.
    for (const point of arcExtremes(transformArc(arc, this.matrix))) this.widen(point);
  }

  private widen({ x, y }: Point): void {
    // A single NaN would pass through `Math.min` and `Math.max` and spoil the size of the whole
    // document.
    if (!Number.isFinite(x) || !Number.isFinite(y)) throw new Error('A part of the drawing has no place');
    this.bounds ??= { minX: x, minY: y, maxX: x, maxY: y };
    const { bounds } = this;
    bounds.minX = Math.min(bounds.minX, x);
    bounds.minY = Math.min(bounds.minY, y);
    bounds.maxX = Math.max(bounds.maxX, x);
    bounds.maxY = Math.max(bounds.maxY, y);
  }

  private stroked(entity: Entity, data: string): string {
    return `<path d='${data}' ${this.strokeStyle(entity)}/>`;
  }

  /** The size of a unit of the block that is being drawn, in millimetres. */
  private get unitSize(): number {
    // The root of the determinant is the mean scale, unaffected by rotation and mirroring. A block
    // scaled by 2 and 8 gives 4, and at 25.4 mm per unit the result is 101.6.
    const { a, b, c, d } = this.matrix;
    return this.millimetres * Math.sqrt(Math.abs(a * d - b * c));
  }

  /** Units like inches need more decimals here: half a circle whose ends are rounded inwards is visibly flatter. */
  private arcNumber(value: number): string {
    return this.unitSize > 2 ? value.toFixed(8) : fixed(value);
  }

  private arcEnd({ x, y }: Point): string {
    return `${this.arcNumber(x)} ${this.arcNumber(y)}`;
  }

  /** All lines get the same width, also in drawings in inches and in enlarged blocks. */
  private strokeStyle(entity: Entity): string {
    // The groups around the path enlarge its line too, so the width is divided by that scale
    // first: at 25.4 mm per unit it is 0.019685. This relies on the matrix still being that of the
    // entity's block.
    const width = LINE_WIDTH / this.unitSize;
    return `style='stroke:${this.colorOf(entity)};stroke-width:${width.toPrecision(5)}px;${this.dashesOf(entity)}'`;
  }

  private colorOf(entity: Entity): string {
    const shown = this.colorNumberOf(entity);
    return shown ? this.toRGB(shown) : BLACK;
  }

  private colorNumberOf(entity: Entity): number | undefined {
    const { color, colorIndex } = entity;
    // Color index 0 takes the color of the insertion. If that has none, the color of the layer is
    // used as for other entities.
    if (!color && colorIndex === 0 && this.colorAround) return this.colorAround;
    const layers = this.drawing.tables?.layer?.layers ?? {};
    const name = this.layerOf(entity);
    return color || (Object.hasOwn(layers, name) ? layers[name]!.color : undefined);
  }

  /** White lines were drawn for a black screen, so they become black. */
  toRGB(color: number): string {
    // Padding keeps the leading zeros: 255 is "ff" in hexadecimal and becomes "#0000ff".
    return color === WHITE ? BLACK : `#${color.toString(16).padStart(6, '0').slice(-6)}`;
  }

  private dashesOf({ lineType }: Entity): string {
    const lineTypes = this.drawing.tables?.lineType?.lineTypes ?? {};
    const pattern =
      lineType !== undefined && Object.hasOwn(lineTypes, lineType) && lineTypes[lineType]!.pattern;
    // Gaps are negative in the pattern, but SVG alternates dashes and gaps by position and rejects
    // negative lengths. So 12, -3 becomes "12,3".
    return pattern ? `stroke-dasharray:${pattern.map(Math.abs).join(',')};` : '';
  }
}
