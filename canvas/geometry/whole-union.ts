import type { KitPath } from 'pathkit-wasm';
import type { KeepKitPath } from '../kit/path-kit';
import { BoolOp, type BoolOperation, type BoolResult, type PathInfo } from './bool-op';
import { windForward, windHoles } from './contour-direction';
import { FillRule } from './fill-rule';
import { kitPathText } from './kit-path-text';
import { type KitTransform, toFillRule } from './kit-paths';
import { pathArea } from './path-area';
import { parsePathString } from './path-data';
import { type Later, type Steps, settled } from './steps';

/** How far the area may be off, as a fraction. Curves that are cut at other places differ by less than half of it. */
const SAME_AREA = 5e-4;
/** How curves are cut when an area is measured. With as many lines for short ones, a detailed drawing would take seconds. */
const LINES = { minSegments: 1, maxSegments: 8, maxLength: 0.1 };

/** The union is tried as it is, then enlarged and turned, which gives the kit slightly other numbers. */
const TRIES = [
  { scale: 1, angle: 0 },
  { scale: 10, angle: 0.4 },
  { scale: 3, angle: 1.1 },
  { scale: 10, angle: 0 },
] as const;
/** Enough for texts. In drawings with thousands of shapes, measuring would block the page. */
const MOST_CHECKED = 100;

const turn = (scale: number, angle: number): KitTransform => {
  const [cos, sin] = [scale * Math.cos(angle), scale * Math.sin(angle)];
  return [cos, -sin, 0, sin, cos, 0, 0, 0, 1];
};

const areaOf = ({ dPath, fillRule }: BoolResult) => pathArea(dPath, fillRule, LINES);

/** Turned so that no overlap becomes a hole when the shapes are joined to one path. */
const woundText = ({ dPath, fillRule }: BoolResult) =>
  windForward(parsePathString(fillRule === FillRule.EVENODD ? windHoles(dPath) : dPath)).toString();

/**
 * A union that lacks nothing. Where shapes with nearly the same edges overlap, such as the outlines of joined letters, the
 * kit sometimes loses whole letters or cuts through them.
 */
export function* uniteWhole(
  shapes: readonly BoolResult[],
  compute: (operation: BoolOperation) => Later<BoolResult>,
): Steps<BoolResult> {
  const unite = ({ scale, angle }: (typeof TRIES)[number]) => {
    const transform = turn(scale, angle);
    const pathInfos = shapes.map(({ dPath, fillRule }): PathInfo => [dPath, transform, fillRule]);
    return settled(compute({ op: BoolOp.UNION, pathInfos, matrix: turn(1 / scale, -angle) }));
  };
  const [asItIs, ...others] = TRIES;
  let best = yield* unite(asItIs);
  if (shapes.length < 2 || shapes.length > MOST_CHECKED) return best;
  const wanted = areaOf({ dPath: shapes.map(woundText).join(''), fillRule: FillRule.NONZERO });
  const errorOf = (union: BoolResult) => Math.abs(areaOf(union) - wanted) / wanted;
  let error = errorOf(best);
  for (const other of others) {
    if (!(error > SAME_AREA)) break;
    const next = yield* unite(other);
    const nextError = errorOf(next);
    if (nextError < error) [best, error] = [next, nextError];
  }
  return best;
}

/** Removes the edges inside of a stroke's outline. Undefined if the kit can't do it. */
export function simplifyWhole(stroke: KitPath, keep: KeepKitPath): KitPath | undefined {
  const areaOfKit = (path: KitPath) => areaOf({ dPath: kitPathText(path), fillRule: toFillRule(path) });
  const wanted = areaOfKit(stroke);
  let best: KitPath | undefined;
  let error = Number.POSITIVE_INFINITY;
  for (const { scale, angle } of TRIES) {
    const next = keep(stroke.copy()).transform(...turn(scale, angle));
    if (!next.simplify()) continue;
    next.transform(...turn(1 / scale, -angle));
    const nextError = Math.abs(areaOfKit(next) - wanted) / wanted;
    if (!best || nextError < error) [best, error] = [next, nextError];
    if (!(error > SAME_AREA)) break;
  }
  return best;
}
