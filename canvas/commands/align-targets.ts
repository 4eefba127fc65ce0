import type { Point, Rect } from '../geometry/types';
import { AlignType } from '../vocab/tools';

/** One item to align, a display or a group, with its upright box. */
export interface AlignItem {
  box: Rect;
  zOrder: number;
}

const X = { from: 'x', length: 'width' } as const;
const Y = { from: 'y', length: 'height' } as const;
type Axis = typeof X | typeof Y;

/** For each alignment, the part of the free space that lies before an item. */
const SIDES: Partial<Record<AlignType, [Axis, number]>> = {
  alignToLeft: [X, 0],
  alignToRight: [X, 1],
  alignToTop: [Y, 0],
  alignToBottom: [Y, 1],
  alignToVerticalCenter: [X, 0.5],
  alignToHorizontalCenter: [Y, 0.5],
};

/**
 * The new place of each item's top-left corner. Items are aligned in the target. With "alignCenter" they are centred on one
 * of them: the last one if the user has selected them one by one, else the lowest.
 */
export function computeAlignTargets(
  items: readonly AlignItem[],
  type: AlignType,
  target: Rect,
  { toLast = false }: { toLast?: boolean } = {},
): Partial<Point>[] {
  const side = SIDES[type];
  if (side) {
    const [{ from, length }, part] = side;
    return items.map(({ box }) => ({ [from]: target[from] + part * (target[length] - box[length]) }));
  }
  if (type === AlignType.horizontalDistribute) return distribute(items, target, X);
  if (type === AlignType.verticalDistribute) return distribute(items, target, Y);

  const lowest = items.reduce((best, item) => (item.zOrder < best.zOrder ? item : best), items[0]!);
  const reference = toLast ? items.at(-1)! : lowest;
  const { x, y, width, height } = items.length === 1 ? target : reference.box;
  return items.map(({ box }) => ({
    x: x + (width - box.width) / 2,
    y: y + (height - box.height) / 2,
  }));
}

/** Distributes the items with equal gaps and keeps their order. Two items already lie at the ends, so nothing changes. */
function distribute(items: readonly AlignItem[], target: Rect, { from, length }: Axis): Partial<Point>[] {
  const targets: Partial<Point>[] = items.map(() => ({}));
  if (items.length < 3) return targets;
  const order = items.map((_, index) => index).sort((a, b) => items[a]!.box[from] - items[b]!.box[from]);
  const taken = items.reduce((sum, { box }) => sum + box[length], 0);
  const gap = (target[length] - taken) / (items.length - 1);
  let at = target[from];
  for (const index of order) {
    targets[index] = { [from]: at };
    at += items[index]!.box[length] + gap;
  }
  return targets;
}
