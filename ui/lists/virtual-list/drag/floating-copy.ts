/*
 * Shows a lifted item as a shrunken clone, with a bar that marks its leading edge. The item is
 * measured once, and `moveTo` counts from that box, so both stay tied to the screen while the list
 * scrolls. Whoever lifts a copy has to call `remove`, as both elements are appended to the body.
 */
import { topZIndex } from '../../../foundation/layer-order';
import { kitNamespace, type Modifiers } from '../../../foundation/naming';
import { type Axis, axes } from './axis';

const SCALE = 0.8;
const Z_INDEX = 1000;

const { bem } = kitNamespace('virtual-list');

function block(element: string, modifiers?: Modifiers): HTMLElement {
  const made = document.createElement('div');
  made.className = bem(element, modifiers);
  return made;
}

export interface FloatingCopy {
  /** Moves the copy by `distance` from its start, together with the mark for the new position. */
  moveTo(distance: number): void;
  remove(): void;
}

/**
 * A copy of the item that follows the pointer. It isn't part of the list, as the list may remove the item while it scrolls.
 */
export function liftCopy(item: HTMLElement, axis: Axis): FloatingCopy {
  const box = item.getBoundingClientRect();
  const { top, left, width, height } = box;
  const zIndex = item.closest('.ovd-popup') ? topZIndex() + 1 : Z_INDEX;

  const copy = item.cloneNode(true) as HTMLElement;
  copy.dataset.dragging = 'true';
  // Otherwise a search for `[data-index]` could take the copy for an item.
  copy.removeAttribute('data-index');
  copy.inert = true;
  Object.assign(copy.style, {
    position: 'fixed',
    top: `${top}px`,
    left: `${left}px`,
    width: `${width}px`,
    height: `${height}px`,
    margin: '0',
    zIndex: String(zIndex),
    transition: 'none',
    pointerEvents: 'none',
  });

  const isHorizontal = axis === axes.horizontal;
  const mark = block('anchor-bar', { horizontal: isHorizontal });
  mark.append(block('anchor-line'), block('anchor-circle'));
  mark.style.zIndex = String(zIndex);

  function moveTo(distance: number): void {
    copy.style.transform = `${axis.translate}(${distance}px) scale(${SCALE})`;
    // Scaling works from the centre: 100 px shrink to 80, so each edge moves inwards by 10.
    const halfLost = (box[axis.length] * (1 - SCALE)) / 2;
    // The bar lies 4 px outside the shrunken edge, on the side of the movement.
    const edge = distance >= 0 ? box[axis.end] - halfLost + 4 : box[axis.start] + halfLost - 4;
    const place = isHorizontal ? { top, height } : { left: left + 8, width: width - 22 };
    for (const [side, length] of Object.entries({ ...place, [axis.start]: edge + distance })) {
      mark.style.setProperty(side, `${length}px`);
    }
  }

  document.body.append(copy, mark);
  // Gives the bar its first position and the copy its scale before any movement.
  moveTo(0);
  return {
    moveTo,
    remove() {
      copy.remove();
      mark.remove();
    },
  };
}
