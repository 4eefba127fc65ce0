import { nextTick, type Ref } from 'vue';
import { listenOn } from '../../../foundation/dom-events';
import type { Axis } from './axis';

/** Alt with an arrow key moves the item that holds the focus by one place, as a drag would. */
export function useKeyboardSort(options: {
  axis: () => Axis;
  container: Readonly<Ref<HTMLElement | undefined>>;
  canMove: (target: Element) => boolean;
  count: () => number;
  move: (index: number, to: number) => void;
}): void {
  async function onKeydown(event: KeyboardEvent) {
    const step = (options.axis().keys as Record<string, number>)[event.key];
    const focused = event.target as HTMLElement;
    const item = focused.closest<HTMLElement>('[data-index]');
    if (!event.altKey || !step || !item || !options.canMove(focused)) return;
    event.preventDefault();
    const index = Number(item.dataset.index);
    const to = index + step;
    if (to < 0 || to >= options.count()) return;
    options.move(index, to);
    await nextTick();
    // An element that was moved in the page has lost the focus.
    focused.focus({ preventScroll: true });
  }
  listenOn('keydown', (event: KeyboardEvent) => void onKeydown(event), { target: options.container });
}
