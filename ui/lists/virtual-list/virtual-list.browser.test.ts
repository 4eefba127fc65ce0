/*
 * Mounts the list in a real browser and checks it by the positions of its elements and the drag
 * events it emits. Rows differ in height, so offsets computed from estimates have to be corrected
 * while a test runs. Every test puts its mounted page into the shared variable, from which the
 * helpers read and which is unmounted afterwards.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { h, nextTick, reactive, ref } from 'vue';
import { mountForTest } from '../../mount-for-test';
import VirtualList from './VirtualList.vue';

let page: ReturnType<typeof mountForTest>;
afterEach(() => page.unmount());

/**
 * Gives 40, 60 and 80 px in turn, for ids 0, 1 and 2 and so on.
 */
const heightOf = (id: number) => 40 + (id % 3) * 20;

function mount(options: Record<string, unknown> = {}, count = 1000) {
  const heard = vi.fn();
  const list = ref();
  // Reactive, so a test can change a prop after mounting and the render function below passes it
  // on.
  const props = reactive<Record<string, unknown>>({
    items: Array.from({ length: count }, (_, id) => ({ id })),
    height: 300,
    onDragStart: (...args: unknown[]) => heard('start', ...args),
    onDragEnd: (...args: unknown[]) => heard('end', ...args),
    onDragCancel: (...args: unknown[]) => heard('cancel', ...args),
    ...options,
  });
  const row = ({ item }: { item: { id: number } }) =>
    h('div', { style: { height: `${heightOf(item.id)}px` } }, [h('button', `Row ${item.id}`)]);
  page = mountForTest({ render: () => h(VirtualList as never, { ...props, ref: list }, row) });
  return { heard, props, list };
}

const container = () => page.find('.ovd-virtual-list')!;
const item = (index: number) => page.find(`[data-index="${index}"]`)!;
const topOf = (index: number) =>
  item(index).getBoundingClientRect().top - container().getBoundingClientRect().top;

test('an item that is scrolled to stands at the top, whatever lies before it', async () => {
  const { list } = mount();
  list.value.scrollToIndex(500, { smooth: false });
  // Needs waiting, because the first jump relies on estimates and is corrected once scrolling has
  // rested.
  await vi.waitFor(() => expect(Math.abs(topOf(500))).toBeLessThan(2));
  expect(page.container.querySelectorAll('[data-index]').length).toBeLessThan(30);
  // Items that are measured only now must not move the visible ones.
  container().dispatchEvent(new WheelEvent('wheel'));
  // Brings rows above 500 into the page that may not have been measured yet.
  container().scrollTop -= 150;
  // Longer than the 150 ms after which scrolling counts as ended, so a late correction would show
  // up in the next check.
  await new Promise((resolve) => setTimeout(resolve, 300));
  // Having scrolled up by 150 px, row 500 must stand exactly that much lower, whatever the rows
  // above turned out to measure.
  expect(Math.abs(topOf(500) - 150)).toBeLessThan(2);
});

test('a list that was hidden when it was built fills its view once it shows', async () => {
  const display = ref('none');
  const items = Array.from({ length: 100 }, (_, id) => ({ id }));
  const list = () => h(VirtualList as never, { items, height: 300, itemHeight: 10 }, () => 'Row');
  page = mountForTest({ render: () => h('div', { style: { display: display.value } }, [list()]) });
  await nextTick();
  display.value = 'block';
  // At 10 px each, 30 rows fit into 300 px, so index 29 is the last one in view.
  await vi.waitFor(() => expect(item(29)?.textContent).toBe('Row'));
});

test('more items leave the first one in view where it is', async () => {
  const { list, props } = mount();
  list.value.scrollToIndex(500, { smooth: false });
  await vi.waitFor(() => expect(Math.abs(topOf(500))).toBeLessThan(2));
  // The new count discards all measured sizes, so the computed offset of row 500 changes and the
  // scroll position has to change with it.
  props.items = Array.from({ length: 1100 }, (_, id) => ({ id }));
  await nextTick();
  await vi.waitFor(() => expect(Math.abs(topOf(500))).toBeLessThan(2));
});

test('the way to the top ends there, though items are first measured on it', async () => {
  const { list } = mount({}, 10_000);
  // Jumping far down leaves most rows above without a measurement, so their sizes are first learnt
  // on the way back.
  list.value.scrollToIndex(9000, { smooth: false });
  await vi.waitFor(() => expect(Math.abs(topOf(9000))).toBeLessThan(2));
  list.value.scrollToTop();
  await vi.waitFor(() => expect(container().scrollTop).toBe(0));
});

const mouse = (target: EventTarget, type: string, clientY: number) =>
  target.dispatchEvent(new MouseEvent(type, { clientY, bubbles: true, cancelable: true }));

test('a dragged item is reported where it is dropped, and leaves nothing behind', async () => {
  const { heard } = mount({ draggable: true });
  await nextTick();
  const from = item(2).getBoundingClientRect().top + 5;
  mouse(item(2), 'mousedown', from);
  // One pixel above the lower edge of item 4 is well past its centre, so the dragged item takes
  // its place.
  mouse(document, 'mousemove', item(4).getBoundingClientRect().bottom - 1);
  await nextTick();
  // Item 2 is 40 + 2 * 20 = 80 px high. Items 3 and 4 move up by that much to close its gap, and
  // item 5 stays.
  expect([3, 4, 5].map((index) => item(index).style.transform)).toEqual([
    'translateY(-80px)',
    'translateY(-80px)',
    '',
  ]);
  // The release is back at the starting point, yet the drop is expected at 4: the last move
  // decides, not the place of the release.
  mouse(document, 'mouseup', from);
  // Pressed and released without a move in between, which has to be heard as a cancel.
  mouse(item(1), 'mousedown', from);
  mouse(document, 'mouseup', from);
  expect(heard.mock.calls).toEqual([
    ['start', 2],
    ['end', 2, 4],
    ['start', 1],
    ['cancel', 1],
  ]);
  await nextTick();
  expect(document.querySelector('[data-dragging], .ovd-virtual-list__anchor-bar')).toBeNull();
});

test('in a row an item is dragged sideways', async () => {
  const { heard } = mount({ draggable: true, direction: 'horizontal', width: 300 });
  // The pointer positions below are read from the layout, so it has to settle first.
  await vi.waitFor(() => expect(item(1).getBoundingClientRect().left).toBeLessThan(60));
  const side = (target: EventTarget, type: string, clientX: number) =>
    target.dispatchEvent(new MouseEvent(type, { clientX, bubbles: true, cancelable: true }));
  side(item(0), 'mousedown', item(0).getBoundingClientRect().left + 2);
  side(document, 'mousemove', item(2).getBoundingClientRect().right - 1);
  await nextTick();
  // The width of a row depends on its text and the font, so only the axis and the direction are
  // checked.
  expect(item(1).style.transform).toMatch(/^translateX\(-/);
  side(document, 'mouseup', 0);
  expect(heard.mock.calls).toEqual([
    ['start', 0],
    ['end', 0, 2],
  ]);
});

test('a finger lifts an item by a long press on its handle', async () => {
  const { heard, props } = mount({ draggable: true, dragOptions: { handle: 'button' } });
  await nextTick();
  const touch = (target: Element, type: string, clientY = 50) => {
    const touches = [new Touch({ identifier: 1, target, clientX: 20, clientY })];
    const event = new TouchEvent(type, { touches, bubbles: true, cancelable: true });
    target.dispatchEvent(event);
    return event;
  };
  // Item 1 is touched outside its handle, so the touch stays with the browser and must not lift
  // the item.
  expect(touch(item(1), 'touchstart').defaultPrevented).toBe(false);
  const handle = item(1).querySelector('button')!;
  touch(handle, 'touchstart');
  // Moving 30 px, from 50 to 80, makes this a scroll rather than a long press. Only the touch that
  // follows rests long enough, so one start is expected.
  touch(handle, 'touchmove', 80);
  touch(handle, 'touchstart');
  await vi.waitFor(() => expect(heard.mock.calls).toEqual([['start', 1]]));
  // Switching dragging off while an item is lifted must remove its mark without emitting an end or
  // a cancel.
  props.draggable = false;
  await nextTick();
  expect(document.querySelector('[data-dragging]')).toBeNull();
  expect(heard).toHaveBeenCalledOnce();
});

test('the list returns to where it was left', async () => {
  const { list } = mount({ keepScrollPosition: true, scrollKey: 'jobs' });
  list.value.scrollToOffset(2000, false);
  await nextTick();
  // Leaves before the 300 ms delay of a save has passed, so the position must also be kept on
  // unmounting.
  page.unmount();
  mount({ keepScrollPosition: true, scrollKey: 'jobs' });
  await vi.waitFor(() => expect(container().scrollTop).toBeGreaterThan(1900));
  // The storage outlives the mounted page and would otherwise carry the position into later tests.
  sessionStorage.clear();
});
