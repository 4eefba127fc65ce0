import { createPauses } from '@/common/slices';
import { type BoolOperation, type BoolResult, type BoolService, boolOp } from './bool-op';
import { windHoles } from './contour-direction';
import { FillRule } from './fill-rule';
import { toKitStrokeOptions } from './kit-paths';
import { log } from './log';
import { parsePathString } from './path-data';
import { isUsePotrace, offsetSteps, type PathObject, type PathOrigin } from './path-offset';
import { type Later, runLater, runNow, type Steps } from './steps';
import { strokeTraceByPotrace } from './stroke-trace';
import { uniteWhole } from './whole-union';

export interface OutlineOptions {
  dataSource?: string | unknown[];
  /** For each path text, its display. */
  pathOrigin?: (PathOrigin | undefined)[];
  /** For each path text, its fill rule, if that differs from its display's. */
  fillRules?: (FillRule | undefined)[];
  /** The distance, always positive. `dir` chooses the direction. */
  offset?: number;
  dir?: ('inner' | 'external')[];
  join?: CanvasLineJoin;
  cap?: CanvasLineCap;
  miter_limit?: number;
  /** Keeps holes. On by default. */
  keepInner?: boolean;
}

export interface Outlines {
  /** If both are wanted, the inner outline comes first. */
  outlinePath: string[];
}

type Compute = (operation: BoolOperation) => Later<BoolResult>;

/** The outlines around path texts, or inside of them. Never fails: after an error, the outlines made so far are returned. */
export function getOutlinePath({
  boolService,
  ...options
}: OutlineOptions & { boolService: BoolService }): Promise<Outlines> {
  // Each path takes a moment, and a design may have thousands, so other work can run in between.
  const pause = createPauses();
  const compute: Compute = async (operation) => {
    await pause();
    return boolService.bool(operation).runTask();
  };
  return runLater(outlineSteps(options, undefined, compute, '[getOutlinePath] error'));
}

export function getOutlinePathSync({
  usePotrace = false,
  ...options
}: OutlineOptions & { usePotrace?: boolean }): Outlines {
  return runNow(outlineSteps(options, usePotrace, boolOp, '[getOutlinePathSync] error'));
}

function* outlineSteps(
  { offset = 0, dir = ['external'], join, cap, miter_limit = 4, keepInner = true, ...source }: OutlineOptions,
  usePotrace: boolean | undefined,
  compute: Compute,
  failure: string,
): Steps<Outlines> {
  const outlinePath: string[] = [];
  try {
    const paths = toPathObjects(source);
    const strokeOpts = toKitStrokeOptions({ join, cap, miterLimit: miter_limit });
    const getStrokePathByPotrace = (dataSource: string) =>
      strokeTraceByPotrace({ offset, miter_limit, join, cap, dataSource });
    for (const direction of ['inner', 'external'] as const) {
      if (!dir.includes(direction) || paths.length === 0) continue;
      const options = {
        offset: direction === 'inner' ? -offset : offset,
        strokeOpts,
        keepInner,
        getStrokePathByPotrace,
      };
      const results: BoolResult[] = [];
      for (const path of paths) {
        const isTraced = usePotrace ?? isUsePotrace({ path, offset });
        results.push(yield* offsetSteps(path, options, isTraced, compute));
      }
      const outline = yield* uniteWhole(results, compute);
      outlinePath.push(outline.fillRule === FillRule.EVENODD ? windHoles(outline.dPath) : outline.dPath);
    }
  } catch (error) {
    log.error(failure, error);
  }
  return { outlinePath };
}

function toPathObjects({ dataSource = [], pathOrigin = [], fillRules = [] }: OutlineOptions): PathObject[] {
  const sources = typeof dataSource === 'string' ? [dataSource] : dataSource;
  return sources.flatMap((text, index) => {
    if (typeof text !== 'string') return [];
    const originDisplay = pathOrigin[index] && stateOf(pathOrigin[index]);
    const fillRule = fillRules[index] ?? originDisplay?.fillRule ?? FillRule.NONZERO;
    return [{ data: parsePathString(text), fillRule, originDisplay }];
  });
}

/** Copies the fields, as the display may be destroyed before its path is computed. */
const stateOf = ({ type, width, height, fillRule, isSingleLine }: PathOrigin): PathOrigin => {
  return { type, width, height, fillRule, isSingleLine };
};
