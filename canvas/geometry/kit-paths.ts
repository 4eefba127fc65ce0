import type { KitBox, KitPath, KitStrokeOptions } from 'pathkit-wasm';
import { computed, kitPathFromCommands, pathKit, withKitPaths } from '../kit/path-kit';
import { FillRule } from './fill-rule';
import { kitPathText } from './kit-path-text';
import { strokeKitPath } from './kit-strokes';
import { log } from './log';
import type { PathData } from './path-data';
import type { Matrix, Rect } from './types';

/** Nine numbers of a 3 × 3 matrix, row by row. */
export type KitTransform = readonly number[];

export function toKitTransform({ a, b, c, d, tx, ty }: Matrix): KitTransform {
  return [a, c, tx, b, d, ty, 0, 0, 1];
}

/** A path with the fill rule and matrix for the kit. */
export interface PathRecord {
  data: PathData;
  matrix?: KitTransform;
  fillRule?: FillRule;
  strokePath?: PathData;
}

/** The caller has to free the path. */
export function pathDataToKitPath(data: PathData): KitPath {
  return kitPathFromCommands(data.toPathKitCmds());
}

/**
 * The record's path, or the one in its field `customPath`, to which the matrix is already applied. The caller has to free
 * it.
 */
export function toKitPath({
  path,
  customPath,
  unMatrix = false,
}: {
  path: PathRecord;
  customPath?: 'strokePath';
  unMatrix?: boolean;
}): KitPath {
  let kitPath: KitPath;
  try {
    kitPath = pathDataToKitPath(path[customPath ?? 'data']!);
  } catch (error) {
    log.error('A kit path could not be built:', error);
    kitPath = pathKit().NewPath();
  }
  if (path.matrix && !customPath && !unMatrix) kitPath.transform(...path.matrix);
  if (path.fillRule) setKitFillRule(kitPath, path.fillRule);
  return kitPath;
}

export function setKitFillRule(path: KitPath, fillRule: FillRule): void {
  const { EVENODD, WINDING } = pathKit().FillType;
  path.setFillType(fillRule === FillRule.EVENODD ? EVENODD : WINDING);
}

export function toFillRule(path: KitPath): FillRule {
  return path.getFillType() === pathKit().FillType.EVENODD ? FillRule.EVENODD : FillRule.NONZERO;
}

export interface BoundsOptions {
  matrix?: Matrix;
  /** Measures the curve itself. Otherwise the box of its control points is used, which is quicker. */
  isTight?: boolean;
}

/** The bounds of a path text, or of an object whose text form is one. Unreadable text gives an empty box. */
export function getPathBounds(path: { toString(): string }, options?: BoundsOptions): Rect {
  return getPathDataBounds(path.toString(), options);
}

export function getPathDataBounds(
  path: PathData | string | undefined,
  { matrix, isTight = false }: BoundsOptions = {},
): Rect {
  if (!path) return { x: 0, y: 0, width: 0, height: 0 };
  return withKitPaths((keep, kit) => {
    const kitPath = keep(typeof path === 'string' ? kit.FromSVGString(path) : pathDataToKitPath(path));
    if (!kitPath) return { x: 0, y: 0, width: 0, height: 0 };
    if (matrix) kitPath.transform(...toKitTransform(matrix));
    return boxToRect(isTight ? kitPath.computeTightBounds() : kitPath.getBounds());
  });
}

function boxToRect({ fLeft, fTop, fRight, fBottom }: KitBox): Rect {
  return { x: fLeft, y: fTop, width: fRight - fLeft, height: fBottom - fTop };
}

/** The options as callers give them. For missing ones the kit uses a miter join, a butt cap and the miter limit 4. */
export interface StrokeOptions {
  width?: number;
  cap?: string;
  join?: string;
  miterLimit?: number;
}

export function toKitStrokeOptions({ width, cap, join, miterLimit }: StrokeOptions): KitStrokeOptions {
  const { StrokeCap, StrokeJoin } = pathKit();
  const options: KitStrokeOptions = {};
  if (width !== undefined) options.width = width;
  if (cap !== undefined) {
    options.cap = { round: StrokeCap.ROUND, square: StrokeCap.SQUARE }[cap] ?? StrokeCap.BUTT;
  }
  if (join !== undefined) {
    options.join = { round: StrokeJoin.ROUND, bevel: StrokeJoin.BEVEL }[join] ?? StrokeJoin.MITER;
  }
  if (miterLimit !== undefined) options.miter_limit = miterLimit;
  return options;
}

/**
 * The path as text, grown by the offset or, if that is negative, shrunk. Open contours are kept. The result is meant for the
 * even-odd rule.
 */
export function offsetPathString(
  path: PathData | string,
  {
    matrix,
    offset = 0,
    strokeOptions = {},
  }: { matrix?: KitTransform; offset?: number; strokeOptions?: KitStrokeOptions },
): string {
  return withKitPaths((keep, kit) => {
    const source = keep(typeof path === 'string' ? kit.FromSVGString(path) : pathDataToKitPath(path));
    const area = computed(source, 'path from text');
    if (matrix) area.transform(...matrix);
    if (offset === 0) return kitPathText(area);
    const stroke = strokeKitPath(area, { ...strokeOptions, width: 2 * Math.abs(offset) }, keep);
    // The result would be the same without this, but fewer crossings make the last step faster.
    stroke.simplify();
    if (offset < 0) computed(area.simplify(), 'simplify');
    computed(area.op(stroke, offset > 0 ? kit.PathOp.UNION : kit.PathOp.DIFFERENCE), 'offset');
    return kitPathText(area);
  });
}
