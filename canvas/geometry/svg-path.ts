import svgpath from 'svgpath';
import { log } from './log';
import { applyMatrix, relativeMatrix } from './matrix';
import { roundTo } from './numbers';
import type { PathCommand, PathCommandType } from './path-command';
import { type PathSegment, readPathSegments } from './path-reader';
import type { Matrix, Point } from './types';

export type ParsedPath = ReturnType<typeof svgpath>;

export interface TransformPathOptions {
  /** Converts the path to coordinates relative to this matrix. */
  relMat?: Matrix;
  /** The number of decimals. By default, or with 0, numbers aren't rounded. */
  fractionPrecision?: number;
}

/** Applies the matrix to SVG path text or to commands. The result can be read as text or as commands. */
export function transformPath(
  path: string | PathCommand[] | ParsedPath,
  matrix?: Matrix,
  { relMat, fractionPrecision = 0 }: TransformPathOptions = {},
): ParsedPath {
  const parsed = readPath(path);
  parsed.abs();
  if (matrix) applyTo(parsed, relMat ? relativeMatrix(matrix, relMat) : matrix);
  if (Number.isFinite(fractionPrecision) && fractionPrecision > 0) parsed.round(fractionPrecision);
  return parsed;
}

/**
 * Returns the transformed commands. The library copies each command several times, so a long path would block the page. It
 * is used only for arcs and without a plain matrix.
 */
export function movedCommands(
  commands: PathCommand[],
  matrix?: Matrix,
  options: TransformPathOptions = {},
): PathCommand[] {
  const isPlain = matrix && !options.relMat;
  if (!isPlain || commands.some(({ type }) => type === 'A'))
    return parsedPathCommands(transformPath(commands, matrix, options));
  return commands.map(({ type, values }) => {
    const moved: number[] = [];
    for (let at = 0; at < values.length; at += 2) {
      const { x, y } = applyMatrix(matrix, { x: values[at]!, y: values[at + 1]! });
      moved.push(roundTo(x, options.fractionPrecision), roundTo(y, options.fractionPrecision));
    }
    return { type, values: moved };
  });
}

/**
 * The library turns large upright ellipses on their side. To avoid that, it gets the radii of arcs divided by the size of
 * the result.
 */
function applyTo(parsed: ParsedPath, { a, b, c, d, tx, ty }: Matrix): void {
  const sizes = new Map<number, number>();
  parsed.segments.forEach((segment, at) => {
    // Drawings may contain negative radii, which mean the same as positive ones.
    const size =
      Math.max(Math.abs(Number(segment[1])), Math.abs(Number(segment[2]))) * Math.hypot(a, b, c, d);
    if (segment[0] === 'A' && size > 0) sizes.set(at, size);
  });
  const resize = (factor: (size: number) => number) =>
    parsed.iterate((segment, at) => {
      const size = segment[0] === 'A' && sizes.get(at);
      if (size) segment.splice(1, 2, Number(segment[1]) * factor(size), Number(segment[2]) * factor(size));
    });
  if (sizes.size > 0) resize((size) => 1 / size);
  parsed.matrix([a, b, c, d, tx, ty]);
  if (sizes.size > 0) resize((size) => size);
}

function readPath(path: string | PathCommand[] | ParsedPath): ParsedPath {
  if (typeof path === 'string') return withSegments(readPathSegments(path));
  if (Array.isArray(path)) return withSegments(path.map(({ type, values }) => [type, ...values]));
  return svgpath.from(path);
}

function withSegments(segments: PathSegment[]): ParsedPath {
  const parsed = svgpath('');
  parsed.segments = segments as ParsedPath['segments'];
  return parsed;
}

/** The absolute commands of a parsed path. */
export function parsedPathCommands(parsed: ParsedPath): PathCommand[] {
  const commands: PathCommand[] = [];
  parsed.abs().iterate(([type, ...values]) => {
    // The library returns the flag of a mirrored arc as text.
    const numbers = type === 'A' ? values.map(Number) : (values as number[]);
    commands.push({ type: type.toUpperCase() as PathCommandType, values: numbers });
  });
  return commands;
}

/** Converts an arc to cubic curves, or to a line if it has no radius. */
export function arcToCurves(arc: PathCommand, { x, y }: Point = { x: 0, y: 0 }): PathCommand[] {
  if (!arc.values.every(Number.isFinite)) {
    log.error('Invalid arc:', arc.values);
    return [];
  }
  const path = readPath([{ type: 'M', values: [x, y] }, arc]).unarc();
  return parsedPathCommands(path).slice(1);
}
