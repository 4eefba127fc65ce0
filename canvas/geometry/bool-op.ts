import type { KitEnum, KitPath } from 'pathkit-wasm';
import { createPauses } from '@/common/slices';
import { computed, type KitCommand, kitPathFromCommands, pathKit } from '../kit/path-kit';
import { FillRule } from './fill-rule';
import { kitPathText } from './kit-path-text';
import { type KitTransform, setKitFillRule, toFillRule } from './kit-paths';
import { log } from './log';
import { runNow, type Steps } from './steps';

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
 * "difference" subtracts all later paths from the first one, "reverse_difference" all earlier ones from the last. Paths that
 * can't be read are skipped. Throws if a step fails, so that a partial result isn't taken for the whole.
 */
export const boolOp = (operation: BoolOperation): BoolResult => runNow(boolSteps(operation));

/** Can be interrupted at each `yield`. */
function* boolSteps({ op, pathInfos, matrix }: BoolOperation): Steps<BoolResult> {
  const kept: KitPath[] = [];
  try {
    for (const info of pathInfos) {
      const path = readPathInfo(info);
      if (path) kept.push(path);
      yield;
    }
    const result = yield* combine(kept, op);
    if (!result) return { dPath: '', fillRule: FillRule.EVENODD };
    if (matrix) result.transform(...matrix);
    return { dPath: kitPathText(result), fillRule: toFillRule(result) };
  } finally {
    for (const path of kept) path.delete();
  }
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

/** Returns a new path, which the caller has to free. The given ones are changed and still belong to the caller. */
export function combineKitPaths(paths: KitPath[], op: BoolOp = BoolOp.UNION): KitPath {
  return runNow(combine(paths, op))?.copy() ?? pathKit().NewPath();
}

/** Combines the paths into one of them and returns it. */
function* combine(paths: KitPath[], op: BoolOp): Steps<KitPath | undefined> {
  const { PathOp } = pathKit();
  switch (op) {
    case BoolOp.UNION:
      return yield* combineInPairs(paths, PathOp.UNION);
    case BoolOp.INTERSECTION:
      return yield* combineInPairs(paths, PathOp.INTERSECT);
    case BoolOp.XOR:
      return yield* combineInPairs(paths, PathOp.XOR);
    case BoolOp.REVERSE_DIFFERENCE:
      return yield* combine([...paths].reverse(), BoolOp.DIFFERENCE);
    case BoolOp.DIFFERENCE: {
      const [first, ...others] = paths;
      const taken = yield* combineInPairs(others, PathOp.UNION);
      return first && taken ? computed(first.op(taken, PathOp.DIFFERENCE), op) : first;
    }
  }
}

/**
 * Combines neighbours first, then their results. Adding one path after the other would make each step slower: 300 shapes
 * would take ten times as long.
 */
function* combineInPairs(paths: KitPath[], operation: KitEnum): Steps<KitPath | undefined> {
  for (let gap = 1; gap < paths.length; gap *= 2) {
    for (let at = 0; at + gap < paths.length; at += 2 * gap) {
      computed(paths[at]!.op(paths[at + gap]!, operation), 'boolean operation');
      yield;
    }
  }
  return paths[0];
}

/** A boolean operation that is running. */
export interface BoolTask {
  runTask(): Promise<BoolResult>;
  /** A cancelled task fails, so that its result can't replace a newer one. */
  cancelTask(): void;
}

/** `boolOp` in asynchronous form, on whatever thread. */
export interface BoolService {
  bool(operation: BoolOperation): BoolTask;
}

/** Computes on the caller's thread, with pauses for other work. */
export class BoolComputeService implements BoolService {
  bool(operation: BoolOperation): BoolTask {
    let isCancelled = false;
    return {
      async runTask() {
        // Waits a moment, so that a caller can still cancel before the work starts.
        await Promise.resolve();
        const work = boolSteps(operation);
        const pause = createPauses();
        while (true) {
          const step = isCancelled
            ? work.throw(new Error('The boolean operation was cancelled'))
            : work.next();
          if (step.done) return step.value;
          const others = pause();
          if (others) await others;
        }
      },
      cancelTask() {
        isCancelled = true;
      },
    };
  }
}
