import type { KitBox, KitEnum, KitPath } from 'pathkit-wasm';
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
function* combineInPairs(paths: readonly KitPath[], operation: KitEnum): Steps<KitPath | undefined> {
  const results = [...paths];
  for (let gap = 1; gap < results.length; gap *= 2) {
    for (let at = 0; at + gap < results.length; at += 2 * gap) {
      results[at] = combineTwo(results[at]!, results[at + gap]!, operation);
      yield;
    }
  }
  return results[0];
}

/**
 * Combines the paths into one of them and returns it. For some shapes with edges that nearly meet, the kit leaves out half of
 * the union, but not if one of them is a hair larger.
 */
function combineTwo(one: KitPath, other: KitPath, operation: KitEnum): KitPath {
  if (operation !== pathKit().PathOp.UNION) return computed(one.op(other, operation), 'boolean operation');
  const boxes = [one.computeTightBounds(), other.computeTightBounds()];
  const spare = one.copy();
  try {
    const union = one.op(other, operation);
    if (union && reaches(union, boxes)) return union;
    const second = other.transform(...slightGrowth(boxes[1]!)).op(spare, operation);
    return computed(second && reaches(second, boxes) ? second : union, 'union');
  } finally {
    spare.delete();
  }
}

/** Grows a path around the middle of its box. In a part of 100 mm, edges move by 5 µm. */
function slightGrowth({ fLeft, fTop, fRight, fBottom }: KitBox): KitTransform {
  const growth = 1e-4;
  const move = (from: number, to: number) => (-growth * (from + to)) / 2;
  return [1 + growth, 0, move(fLeft, fRight), 0, 1 + growth, move(fTop, fBottom), 0, 0, 1];
}

/** Whether the path is as large as the boxes, but for the kit's rounding. */
function reaches(path: KitPath, boxes: readonly KitBox[]): boolean {
  const { fLeft, fTop, fRight, fBottom } = path.computeTightBounds();
  return boxes.every((box) => {
    const most = 0.001 * Math.max(box.fRight - box.fLeft, box.fBottom - box.fTop);
    const gap = Math.max(fLeft - box.fLeft, fTop - box.fTop, box.fRight - fRight, box.fBottom - fBottom);
    return gap <= most;
  });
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
