/*
 * Scales and moves displays to fit a rectangle, which is either a RECT from the input or the
 * component's own size. Both operations compute a matrix from boxes in component coordinates and
 * apply it with transformBy, which changes the displays in place. The matrices passed to matrixOf
 * take effect from first to last.
 */
import { matrixOf, translation } from '../../../geometry/matrix';
import type { Size } from '../../../geometry/types';
import { componentLog } from '../component-log';
import { rectOfDisplays, scalingAbout, transformBy } from '../frame';
import { operation } from '../operation';

/** Which part of the free room lies before a display. */
const ANCHORS: Record<string, number> = { center: 0.5, right: 1, bottom: 1 };

/**
 * A scaling name without an entry here leaves the size as it is.
 */
const MAY_SCALE: Record<string, (group: Size, box: Size) => boolean> = {
  both: () => true,
  shrink: (group, box) => group.width > box.width || group.height > box.height,
  grow: (group, box) => group.width < box.width || group.height < box.height,
};

export const fitWithinBox = operation(
  {
    align: 'center',
    verticalAlign: 'center',
    scaling: 'shrink',
    separate: false,
    keepContainer: false,
    container: 'last',
  },
  (input, { align, verticalAlign, scaling, separate, keepContainer, container: place }) => {
    const isFirst = place === 'first';
    const container = isFirst ? input[0] : input.at(-1);
    // Without a rectangle at the chosen end, the input comes back unchanged with only a warning.
    if (container?.type !== 'RECT') {
      componentLog.warn('The container object must be a rectangle');
      return input;
    }
    const others = input.filter((display) => display !== container);
    const box = rectOfDisplays([container]);
    // Names without an anchor, such as left and top, count as 0.
    const alongX = ANCHORS[align] ?? 0;
    const alongY = ANCHORS[verticalAlign] ?? 0;
    // This point of the box meets the matching point of the group. Scaling about it afterwards
    // keeps the alignment.
    const target = { x: box.x + alongX * box.width, y: box.y + alongY * box.height };
    const groups = separate ? others.map((display) => [display]) : [others];
    for (const group of groups) {
      const { x, y, width, height } = rectOfDisplays(group);
      const factor = MAY_SCALE[scaling]?.({ width, height }, box)
        ? Math.min(box.width / width, box.height / height)
        : 1;
      // For a box of 100 by 50 and a group of 200 by 40, both at 0, centring moves the group by
      // -50 and 5. The factor 0.5 then makes it span 0 to 100 and 15 to 35.
      const move = translation(target.x - x - alongX * width, target.y - y - alongY * height);
      // A group without any extent divides by zero, so a factor that isn't finite is replaced by
      // 1.
      const matrix = matrixOf(move, scalingAbout(target, Number.isFinite(factor) ? factor : 1));
      for (const display of group) transformBy(display, matrix);
    }
    if (!keepContainer) return others;
    return isFirst ? [container, ...others] : [...others, container];
  },
);

/** Stretches the displays to the component's size, without keeping their ratio. */
export const fitToParent = operation({}, (input, _, { size }) => {
  const { x, y, width, height } = rectOfDisplays(input);
  if (!size || !(width > 0) || !(height > 0)) return input;
  // The top left corner goes to the origin first, so the stretched content starts exactly there.
  const matrix = matrixOf(
    translation(-x, -y),
    scalingAbout({ x: 0, y: 0 }, size.width / width, size.height / height),
  );
  for (const display of input) transformBy(display, matrix);
  return input;
});
