import type { KitEnum, KitPath } from 'pathkit-wasm';
import { computed, type KitCommand, kitPathFromCommands, pathKit, withKitPaths } from '../kit/path-kit';
import { FillRule } from './fill-rule';
import { kitPathText } from './kit-path-text';
import { type KitTransform, setKitFillRule, toFillRule } from './kit-paths';
import { log } from './log';

export const BoolOp = {
  UNION: 'union',
  DIFFERENCE: 'difference',
  INTERSECTION: 'intersection',
  XOR: 'xor',
  REVERSE_DIFFERENCE: 'reverse_difference',
} as const;
export type BoolOp = (typeof BoolOp)[keyof typeof BoolOp];

/** SVG path text or a kit command list, its transform, its fill rule. */
export type PathInfo = readonly [
  path: string | KitCommand[],
  transform?: KitTransform | null,
  fillRule?: FillRule | null,
];

export interface BoolOperation {
  op: BoolOp;
  pathInfos: readonly PathInfo[];
  /** Applied to the result. */
  matrix?: KitTransform;
}

export interface BoolResult {
  dPath: string;
  fillRule: FillRule;
}

/**
 * "difference" takes every later path from the first, "reverse_difference" every earlier one from the last.
 * What cannot be read is skipped; throws when the kit cannot compute a step, so that no half result passes for one.
 */
export function boolOp({ op, pathInfos, matrix }: BoolOperation): BoolResult {
  return withKitPaths((keep) => {
    const result = combine(
      pathInfos.map((info) => keep(readPathInfo(info))).filter((path) => path !== null),
      op,
    );
    if (!result) return { dPath: '', fillRule: FillRule.EVENODD };
    if (matrix) result.transform(...matrix);
    return { dPath: kitPathText(result), fillRule: toFillRule(result) };
  });
}

function readPathInfo([source, transform, fillRule]: PathInfo): KitPath | null {
  const kit = pathKit();
  let path: KitPath | null = null;
  try {
    path = typeof source === 'string' ? kit.FromSVGString(source) : kitPathFromCommands(source);
    if (transform) path?.transform(...transform);
    if (path && fillRule) setKitFillRule(path, fillRule);
  } catch (error) {
    log.error('A path could not be read:', error);
  }
  return path;
}

/** A copy of the combined path, for the caller to free; the given ones are used up on the way, but stay the caller's. */
export function combineKitPaths(paths: KitPath[], op: BoolOp = BoolOp.UNION): KitPath {
  return combine(paths, op)?.copy() ?? pathKit().NewPath();
}

/** Combines into one of the given paths and returns it. */
function combine(paths: KitPath[], op: BoolOp): KitPath | undefined {
  const { PathOp } = pathKit();
  switch (op) {
    case BoolOp.UNION:
      return combineInPairs(paths, PathOp.UNION);
    case BoolOp.INTERSECTION:
      return combineInPairs(paths, PathOp.INTERSECT);
    case BoolOp.XOR:
      return combineInPairs(paths, PathOp.XOR);
    case BoolOp.REVERSE_DIFFERENCE:
      return combine([...paths].reverse(), BoolOp.DIFFERENCE);
    case BoolOp.DIFFERENCE: {
      const [first, ...others] = paths;
      const taken = combineInPairs(others, PathOp.UNION);
      return first && taken ? computed(first.op(taken, PathOp.DIFFERENCE), op) : first;
    }
  }
}

/** One path growing with every step would make each further step slower: ten times for 300 shapes. */
function combineInPairs(paths: KitPath[], operation: KitEnum): KitPath | undefined {
  for (let gap = 1; gap < paths.length; gap *= 2) {
    for (let at = 0; at + gap < paths.length; at += 2 * gap) {
      computed(paths[at]!.op(paths[at + gap]!, operation), 'boolean operation');
    }
  }
  return paths[0];
}

/** A boolean operation under way. */
export interface BoolTask {
  runTask(): Promise<BoolResult>;
  /** A cancelled task fails, so that its result replaces nothing newer. */
  cancelTask(): void;
}

/** `boolOp` in asynchronous form, wherever it computes. */
export interface BoolService {
  bool(operation: BoolOperation): BoolTask;
}

/** Computes on the thread that asks. */
export class BoolComputeService implements BoolService {
  bool(operation: BoolOperation): BoolTask {
    let isCancelled = false;
    return {
      async runTask() {
        // Lets a caller that changes its mind at once cancel before the work starts.
        await Promise.resolve();
        if (isCancelled) throw new Error('The boolean operation was cancelled');
        return boolOp(operation);
      },
      cancelTask() {
        isCancelled = true;
      },
    };
  }
}
