import DxfParser from 'dxf-parser';
import type { Point } from '@/canvas/geometry/types';
import { bulgeArc, type EllipseArc, FULL_TURN, pointOnArc } from './arcs';
import type { Drawing, Entity, HatchEdge, HatchEntity, Layer, Vertex } from './drawing';

interface Group {
  code: number;
  value: unknown;
}

interface Scanner {
  lastReadGroup: Group;
  next(): Group;
  rewind(groups: number): void;
}

interface EntityHandler {
  parseEntity(scanner: Scanner, group: Group): object;
}

/**
 * Some programs write both x of a line before both y. The library would refuse the whole drawing, so the order is corrected.
 */
const CROSSED_LINE =
  /^( *0 *\r?\nLINE *\r?\n(?: *[1-9]\d* *\r?\n.*\r?\n)*?)( *11 *\r?\n.*\r?\n)( *20 *\r?\n.*\r?\n)/gm;

/**
 * Reads a drawing with the library, and adds what that doesn't read, or not reliably: hatches, the side on which curves lie,
 * and old polylines.
 */
export function readDrawing(text: string): Drawing {
  assertWhole(text);
  const parser = new DxfParser();
  const handlers = (parser as unknown as { _entityHandlers: Record<string, EntityHandler> })._entityHandlers;
  const extend = (
    name: string,
    base: EntityHandler,
    readMore: (groups: Group[], scanner: Scanner) => object,
  ) => {
    handlers[name] = {
      parseEntity(scanner, group) {
        const groups = groupsOfEntity(scanner);
        scanner.rewind(groups.length + 1);
        return Object.assign(base.parseEntity(scanner, group), readMore(groups, scanner));
      },
    };
  };
  extend('CIRCLE', handlers.CIRCLE!, (groups) => ({ directionZ: valueAt(groups, 230) }));
  extend('ELLIPSE', handlers.ELLIPSE!, (groups) => ({ extrusionDirectionZ: valueAt(groups, 230) }));
  extend('SPLINE', handlers.SPLINE!, (groups) => ({ weights: valuesAt(groups, 41).map(Number) }));
  // `POINT` is used as the base, as it reads the fields of all entities and little else.
  extend('HATCH', handlers.POINT!, readHatch);
  extend('LWPOLYLINE', handlers.POINT!, (groups) => ({
    shape: (Number(valueAt(groups, 70)) & 1) === 1,
    vertices: readLightVertices(groups),
    extrusionDirectionZ: valueAt(groups, 230),
  }));
  extend('POLYLINE', handlers.POINT!, (groups, scanner) => ({
    shape: (Number(valueAt(groups, 70)) & 1) === 1,
    vertices: readVertices(scanner),
    extrusionDirectionZ: valueAt(groups, 230),
  }));
  const drawing = parser.parseSync(text.replace(CROSSED_LINE, '$1$3$2')) as unknown as Drawing;
  markFrozen(drawing.tables?.layer?.layers ?? {}, text);
  const blocks = Object.values(drawing.blocks ?? {});
  for (const { entities = [] } of [drawing, ...blocks]) for (const entity of entities) turnToFront(entity);
  return drawing;
}

/** Fails if lines are missing. The library would take values for codes, or search endlessly for the end of a table. */
function assertWhole(text: string): void {
  const group = /[^\S\r\n]*(-?\d+)[^\S\r\n]*(?:\r\n?|\n)([^\r\n]*)(?:\r\n?|\n|$)/y;
  /** The name of the current table. Its rows have the same name. */
  let table: string | undefined;
  for (let found = group.exec(text); found; found = group.exec(text)) {
    const code = Number(found[1]);
    const value = found[2]!.trim();
    if (code === 2 && table === '') table = value;
    if (code !== 0) continue;
    if (value === 'EOF') return;
    if (value === 'TABLE') table = '';
    else if (value === 'ENDTAB') table = undefined;
    else if (table && value !== table) break;
  }
  throw new Error('The drawing is damaged, or not complete');
}

const FROZEN = 1;

/** The library also marks layers as frozen that are only frozen in new views of the drawing, so the flag is read here. */
function markFrozen(layers: Record<string, Layer>, text: string): void {
  for (const [, record = ''] of text.matchAll(/^ *0 *\r?\nLAYER *\r?\n((?: *[1-9]\d* *\r?\n.*\r?\n)*)/gm)) {
    const groups = record.matchAll(/ *(\d+) *\r?\n(.*)\r?\n/g);
    const { 2: name = '', 70: flags } = Object.fromEntries(
      Array.from(groups, ([, code, value]) => [code!, value!.trim()]),
    );
    if (Object.hasOwn(layers, name)) layers[name]!.frozen = (Number(flags) & FROZEN) !== 0;
  }
}

/**
 * Mirrored entities are often stored as seen from behind, so their x is negated. Curves are handled elsewhere, as they
 * contain the direction themselves.
 */
function turnToFront(entity: Entity): void {
  if (entity.type === 'LWPOLYLINE' || entity.type === 'POLYLINE') {
    if (!(Number(entity.extrusionDirectionZ) < 0)) return;
    for (const vertex of entity.vertices) {
      vertex.x *= -1;
      if (vertex.bulge) vertex.bulge *= -1;
    }
  } else if (entity.type === 'SOLID' || entity.type === 'HATCH') {
    if (!(Number(entity.extrusionDirection?.z) < 0)) return;
    const points =
      entity.type === 'SOLID'
        ? entity.points
        : entity.paths.flatMap(({ points: line = [], controlPoints = [] }) => [
            ...line,
            ...controlPoints.flat(),
          ]);
    // A `Set`, as neighbouring edges may share a point object.
    for (const point of new Set(points)) point.x *= -1;
  } else if (entity.type === 'INSERT' && Number(entity.extrusionDirection?.z) < 0) {
    const { position, rotation = 0, xScale, yScale, columnSpacing = 0 } = entity;
    if (position) position.x *= -1;
    const scales = { xScale: -(xScale || 1), yScale: yScale || 1 };
    Object.assign(entity, { rotation: -rotation, ...scales, columnSpacing: -columnSpacing });
  }
}

/** Reads up to the name of the next entity. That is then the scanner's last group. */
function groupsOfEntity(scanner: Scanner): Group[] {
  const groups: Group[] = [];
  for (let next = scanner.next(); next.code !== 0; next = scanner.next()) groups.push(next);
  return groups;
}

/** This vertex guides the curve of a smoothed polyline, and is not drawn. */
const GUIDING_VERTEX = 16;
/** A vertex of a mesh has both flags. If only the second is set, it lists the corners of a face and has no position. */
const MESH_VERTEX = 64;
const MESH_PART = 128;

/** Replaces the library's function, which would search endlessly for the vertices that a broken file lacks. */
function readVertices(scanner: Scanner): Vertex[] {
  const vertices: Vertex[] = [];
  while (scanner.lastReadGroup.value === 'VERTEX') {
    const groups = groupsOfEntity(scanner);
    const [x, y, bulge, flags] = [10, 20, 42, 70].map((code) => Number(valueAt(groups, code) ?? 0));
    const isFace = (flags! & (MESH_VERTEX | MESH_PART)) === MESH_PART;
    if (!isFace && !(flags! & GUIDING_VERTEX)) vertices.push({ x: x!, y: y!, ...(bulge && { bulge }) });
  }
  if (scanner.lastReadGroup.value === 'SEQEND') groupsOfEntity(scanner);
  return vertices;
}

/** Replaces the library's function, which loses vertices if they have identifiers, as newer programs write them. */
function readLightVertices(groups: readonly Group[]): Vertex[] {
  const vertices: Vertex[] = [];
  for (const { code, value } of groups) {
    if (code === 10) vertices.push({ x: Number(value), y: 0 });
    const vertex = vertices.at(-1);
    if (vertex && code === 20) vertex.y = Number(value);
    if (vertex && code === 42 && value) vertex.bulge = Number(value);
  }
  return vertices;
}

function valueAt(groups: Group[], code: number): unknown {
  return groups.find((group) => group.code === code)?.value;
}

const valuesAt = (groups: Group[], code: number) =>
  groups.filter((group) => group.code === code).map(({ value }) => value);

const EDGE = { line: 1, circle: 2, ellipse: 3, spline: 4 };
const POLYLINE_BOUNDARY = 2;
const ARC_STEP = Math.PI / 36;
/** Long and flat arcs have small angles, but still need several steps. */
const FEWEST_STEPS = 8;

/** The boundaries of a hatch. Arcs are converted to short lines. */
function readHatch(groups: Group[]): Pick<HatchEntity, 'paths' | 'typeOfPath'> {
  const paths: HatchEdge[] = [];
  const typeOfPath: number[] = [];
  let at = groups.findIndex(({ code }) => code === 91);
  /** The next value with this code. Values before it are skipped. */
  const read = (code: number) => {
    while (at < groups.length && groups[at]!.code !== code) at++;
    return Number(groups[at++]?.value);
  };
  const readPoint = (code: number): Point => ({ x: read(code), y: read(code + 10) });
  const addLine = (from: Point, to: Point) => {
    paths.push({ points: [from, to] });
    typeOfPath.push(EDGE.line);
  };
  const addArc = (arc: EllipseArc) => {
    const steps = Math.max(FEWEST_STEPS, Math.ceil(Math.abs(arc.sweep) / ARC_STEP));
    for (let step = 0; step < steps; step++) {
      addLine(pointOnArc(arc, step / steps), pointOnArc(arc, (step + 1) / steps));
    }
  };
  /** If the flag is 0, the angles are clockwise. */
  const readArc = (center: Point, major: Point, ratio: number) => {
    const [start, end] = [read(50), read(51)].map((degrees) => (degrees / 180) * Math.PI) as [number, number];
    const direction = read(73) === 0 ? -1 : 1;
    const minor = { x: -major.y * ratio, y: major.x * ratio };
    // After 360 degrees some programs begin again at 0, while others count on.
    const isAnew = end < start && start - end < FULL_TURN;
    const told = end - start + (isAnew ? FULL_TURN : 0);
    // A broken file may contain so many turns that the phone would run out of memory.
    const length = Math.max(-FULL_TURN, Math.min(told, FULL_TURN));
    addArc({ center, u: major, v: minor, start: direction * start, sweep: direction * length });
  };

  for (let left = at < 0 ? 0 : read(91); left > 0 && at < groups.length; left--) {
    if (read(92) & POLYLINE_BOUNDARY) {
      const hasBulge = read(72) !== 0;
      const isClosed = read(73) !== 0;
      const vertices = Array.from({ length: boundedCount(read(93), groups) }, (): Vertex => {
        const point = readPoint(10);
        return hasBulge && groups[at]?.code === 42 ? { ...point, bulge: read(42) } : point;
      });
      vertices.forEach((vertex, index) => {
        const next = vertices[index + 1] ?? (isClosed ? vertices[0] : undefined);
        if (next && vertex.bulge) addArc(bulgeArc(vertex, next, vertex.bulge));
        else if (next) addLine(vertex, next);
      });
      continue;
    }
    for (let edges = read(93); edges > 0 && at < groups.length; edges--) {
      const type = read(72);
      if (type === EDGE.line) {
        addLine(readPoint(10), readPoint(11));
      } else if (type === EDGE.circle) {
        const center = readPoint(10);
        readArc(center, { x: read(40), y: 0 }, 1);
      } else if (type === EDGE.ellipse) {
        const center = readPoint(10);
        const major = readPoint(11);
        readArc(center, major, read(40));
      } else if (type === EDGE.spline) {
        const knots = read(95);
        const count = boundedCount(read(96), groups);
        const points = Array.from({ length: count }, () => readPoint(10));
        paths.push({ numberOfControlPoints: [count], controlPoints: [points], numberOfKnots: [knots] });
        typeOfPath.push(EDGE.spline);
      }
    }
  }
  return { paths, typeOfPath };
}

/** A broken file may announce more entries than it contains. */
function boundedCount(count: number, groups: Group[]): number {
  return Math.min(count || 0, groups.length);
}
