/*
 * Compares scrolling and sorting in a virtual list of 100,000 rows with the same work in one of
 * 100. Both lists are mounted once, and each run makes 60 stops, so only the length differs. A
 * drop goes through the list's own mouse handling and its `onDragEnd`, which replaces the array
 * and makes Vue render again. The new order stays for the following runs.
 */
import { h, nextTick, ref, shallowRef } from 'vue';
import VirtualList from '@/ui/lists/virtual-list/VirtualList.vue';
import { mountForTest } from '@/ui/mount-for-test';
import type { Bench } from './measure';

const STEPS = 60;
const STRIDE = 80;

interface Row {
  id: number;
  height: number;
}

type List = { scrollToOffset(offset: number, smooth: boolean): void };

/** Scrolls through rows in the middle of a list; at each stop the second row is dragged below the next one. */
function listWork(count: number): () => Promise<void> {
  // The heights run from 30 to 89 px: row 1 gets 67, row 2 gets 30 + 74 % 60 = 44. A `shallowRef`
  // only notices a new array, not a change within it.
  const rows = shallowRef<Row[]>(
    Array.from({ length: count }, (_, id) => ({ id, height: 30 + ((id * 37) % 60) })),
  );
  const list = ref<List>();
  const page = mountForTest({
    render: () =>
      h(
        VirtualList as never,
        {
          ref: list,
          items: rows.value,
          height: 600,
          draggable: true,
          onDragEnd(from: number, to: number) {
            const next = [...rows.value];
            // The inner `splice` runs first, so `to` counts in the list without the dragged row:
            // [A, B, C] from 1 to 2 becomes [A, C] and then [A, C, B].
            next.splice(to, 0, ...next.splice(from, 1));
            rows.value = next;
          },
        },
        ({ item }: { item: Row }) => h('div', { style: { height: `${item.height}px` } }, `Row ${item.id}`),
      ),
  });

  // Needs at least three rendered rows, of which it skips the first. It drops the second just
  // above the lower edge of the third.
  function drag(): void {
    const [, first, second] = page.container.querySelectorAll('.ovd-virtual-list__item');
    const from = first!.getBoundingClientRect();
    const to = second!.getBoundingClientRect();
    const mouse = (type: string, clientY: number) =>
      new MouseEvent(type, { clientY, bubbles: true, cancelable: true });
    first!.dispatchEvent(mouse('mousedown', from.top + 5));
    // Moving and releasing are sent to the document, not to the row, as the pointer has left the
    // row by then.
    document.dispatchEvent(mouse('mousemove', to.bottom - 1));
    document.dispatchEvent(mouse('mouseup', to.bottom - 1));
  }

  return async () => {
    // The stops cover 59 * 80 = 4720 px, so starting 2500 px before the middle puts them around
    // it. A short list starts at 0 at the earliest.
    const start = Math.max(0, page.find('.ovd-virtual-list__phantom')!.offsetHeight / 2 - 2500);
    for (let step = 0; step < STEPS; step++) {
      list.value!.scrollToOffset(start + step * STRIDE, false);
      // Vue must render the rows at the new offset before `drag` looks for them; the second wait
      // lets the new order arrive before the next stop.
      await nextTick();
      drag();
      await nextTick();
    }
  };
}

export const bench: Bench = {
  title: 'scrolling and sorting 100,000 rows of mixed heights against 100 rows',
  limit: 1.5,
  prepare: () => ({ baseline: listWork(100), subject: listWork(100_000) }),
};
