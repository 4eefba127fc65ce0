/*
 * Lines displays up in a row, a column or wrapped rows. The boxes from rectOfDisplays say where a
 * display lies now, and moveBy shifts it by the difference to its new place. The displays are
 * moved in place, so the returned lists hold the same objects as the input.
 */
import { wrapLayout } from '../../../components/wrap-layout';
import type { Display } from '../../display';
import { moveBy, rectOfDisplays } from '../frame';
import { operation } from '../operation';

/** Puts displays one after the other along an axis, centred on the first one. Displays without a size are dropped. */
function inLine(input: Display[], spacing: number, isRow: boolean): Display[] {
  const boxOf = (display: Display) => rectOfDisplays([display]);
  const displays = input.filter((display) => {
    const { width, height } = boxOf(display);
    return width > 0 && height > 0;
  });
  const [first, ...others] = displays;
  if (!first) return displays;
  const start = boxOf(first);
  const centre = { x: start.x + start.width / 2, y: start.y + start.height / 2 };
  // The edge is the right or lower end of what is already placed. In a row with spacing 5, a first
  // box from 0 to 10 puts the next one at 15; with a width of 20, that one moves the edge to 35.
  let edge = isRow ? start.x + start.width : start.y + start.height;
  for (const display of others) {
    const { x, y, width, height } = boxOf(display);
    const next = edge + spacing;
    // The shift is taken from the box and not from the display's position, as the two may differ
    // when the content doesn't start at its origin.
    if (isRow) moveBy(display, next - x, centre.y - height / 2 - y);
    else moveBy(display, centre.x - width / 2 - x, next - y);
    edge = next + (isRow ? width : height);
  }
  return displays;
}

export const horizontalVertically = operation({ spacing: 0 }, (input, { spacing }) =>
  inLine(input, spacing, true),
);

export const arrangeVertically = operation({ spacing: 0 }, (input, { spacing }) =>
  inLine(input, spacing, false),
);

/** Arranges the other displays in rows inside of the first one. */
export const autoLayout = operation(
  { spacing: 0, keepContainer: false },
  (input, { spacing, keepContainer }) => {
    const [container, ...items] = input;
    if (!container) return [];
    const area = rectOfDisplays([container]);
    const boxes = items.map((item) => rectOfDisplays([item]));
    // Positions and items are matched by index. The positions count from the container's top left
    // corner, so its x and y are added.
    wrapLayout(area.width, spacing, boxes).positions.forEach(({ x, y }, at) => {
      moveBy(items[at]!, area.x + x - boxes[at]!.x, area.y + y - boxes[at]!.y);
    });
    // The container comes first in the input but last in the result, and is left out unless
    // keepContainer is set.
    return keepContainer ? [...items, container] : items;
  },
);
