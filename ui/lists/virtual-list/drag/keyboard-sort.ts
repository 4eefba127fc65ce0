import { nextTick, type Ref } from 'vue';
import { listenOn } from '../../../foundation/dom-events';
import type { Axis } from './axis';

/** Alt and an arrow key move the focused item by one place, like a drag. */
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
    // An element loses the focus when it is moved in the page.
    focused.focus({ preventScroll: true });
  }
  listenOn('keydown', (event: KeyboardEvent) => void onKeydown(event), { target: options.container });
}
