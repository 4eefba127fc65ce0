import type { Display } from '../displays/display';
import { type GroupMap, isGroupTag } from './tables';

/** The distance in the order at which this many displays fit between two neighbours: 0.1 for up to 9, 0.01 for up to 99. */
export const orderStep = (count: number) => 10 ** -String(count).length;

export const byOrder = (one: Pick<Display, 'zOrder'>, other: Pick<Display, 'zOrder'>) =>
  one.zOrder - other.zOrder;

export const topOrder = (displays: readonly Display[]) =>
  displays.reduce((highest, { zOrder }) => Math.max(highest, zOrder), 0);

/** Numbers displays from 1, from the bottom up. A group gets the number of its topmost member. */
export function renumberDisplays(displays: readonly Display[], groups: GroupMap): void {
  [...displays].sort(byOrder).forEach((display, index) => {
    display.zOrder = index + 1;
    const group = groups[display.groupTag];
    if (group) group.zOrder = display.zOrder;
  });
}

/** Gives new displays their place in the order: on top, or directly above the selection and in its group. */
export function orderAddedDisplays(
  displays: readonly Display[],
  selected: readonly Display[],
  selectedGroupTags: readonly string[],
): void {
  const last = displays.at(-1);
  if (!last) return;
  let top = topOrder(displays);
  if (last.zOrder === 0) {
    for (const display of displays) if (display.zOrder === 0) display.zOrder = ++top;
    return;
  }
  const topSelected =
    selected.length > 0 ? selected.reduce((a, b) => (b.zOrder > a.zOrder ? b : a)) : undefined;
  if (!topSelected || topSelected.zOrder <= 0) {
    last.zOrder = top + 1;
    return;
  }
  last.zOrder = topSelected.zOrder + orderStep(1);
  const { groupTag } = topSelected;
  if (isGroupTag(groupTag) && !selectedGroupTags.includes(groupTag)) last.groupTag = groupTag;
}
