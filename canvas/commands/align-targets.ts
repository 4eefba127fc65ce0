import type { Point, Rect } from '../geometry/types';
import { AlignType } from '../vocab/tools';

/** A display or a group, by its upright box. */
export interface AlignItem {
  box: Rect;
  zOrder: number;
}

const X = { from: 'x', length: 'width' } as const;
const Y = { from: 'y', length: 'height' } as const;
type Axis = typeof X | typeof Y;

/** How much of the free room lies before an item. */
const SIDES: Partial<Record<AlignType, [Axis, number]>> = {
  alignToLeft: [X, 0],
  alignToRight: [X, 1],
  alignToTop: [Y, 0],
  alignToBottom: [Y, 1],
  alignToVerticalCenter: [X, 0.5],
  alignToHorizontalCenter: [Y, 0.5],
};

/**
 * Where the corner of each item's box belongs, in the order of the items. They are aligned in the target; for
 * "alignCenter" with the centre of one of them: the last one when the user has picked them one by one, else the lowest.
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

/** Equal gaps between the items, which keep their order. Two of them lie at the ends already. */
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
