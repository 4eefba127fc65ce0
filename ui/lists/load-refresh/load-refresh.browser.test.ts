/*
 * Drives the mounted LoadRefresh component with synthetic touch events in a real browser. `mount`
 * plays the page: it records what the component emits and writes `modelValue` back, so a load
 * really begins and ends. `drag` leaves the finger down, and a test has to send `touchend` itself.
 * Emitted events are collected in `events`, while status changes go to a separate list that `last`
 * reads.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { h, nextTick, reactive } from 'vue';
import { mountForTest } from '../../mount-for-test';
import LoadRefresh from './LoadRefresh.vue';

let page: ReturnType<typeof mountForTest>;
const events = vi.fn();
afterEach(() => {
  page.unmount();
  events.mockClear();
});

function mount(options: Record<string, unknown> = {}) {
  // Reactive, so that a new `modelValue`, written by the handler below or by a test, renders the
  // component again.
  const props: Record<string, unknown> = reactive({
    style: 'height: 200px',
    ...options,
    onRefresh: () => events('refresh'),
    onLoadMore: () => events('loadMore'),
    onCancel: ({ type }: { type: string }) => events(`cancel ${type}`),
    'onUpdate:modelValue': (isLoading: boolean) => {
      events(isLoading);
      props.modelValue = isLoading;
    },
  });
  const changes: { status: string; distance: number }[] = [];
  props.onChange = (change: (typeof changes)[0]) => changes.push(change);
  page = mountForTest({ render: () => h(LoadRefresh, props, () => h('div', { style: 'height: 900px' })) });
  return { props, last: () => changes.at(-1) };
}

function touch(type: string, y: number) {
  const list = page.find('.ovd-load-refresh__track')!;
  // Even `touchend` carries a touch here, at y 0. The expected results show that this position
  // does not count.
  const touches = [new Touch({ identifier: 1, target: list, clientX: 50, clientY: y })];
  list.dispatchEvent(new TouchEvent(type, { touches, bubbles: true, cancelable: true }));
  return nextTick();
}

async function drag(distance: number) {
  await touch('touchstart', 500);
  await touch('touchmove', 500 + distance);
}

/**
 * Each handler passes one argument, so flattening the calls gives the events in order, such as
 * `[true, 'refresh']`.
 */
const heard = () => events.mock.calls.flat();

test.each([
  { distance: 100, status: 'pulling', shown: 100, expected: [] },
  { distance: 150, status: 'loosing', shown: 143, expected: [true, 'refresh'] },
])('a pull of $distance px is $status', async ({ distance, status, shown, expected }) => {
  const { last } = mount();
  await drag(distance);
  // The distances fit `damp` with a reference of 136: 100 stays as it is, and 150 becomes 150 - 14
  // / 2 = 143.
  expect(last()).toEqual({ status, distance: shown });
  await touch('touchend', 0);
  await nextTick();
  expect(heard()).toEqual(expected);
  expect(last()).toEqual(
    expected.length ? { status: 'loading', distance: 136 } : { status: 'normal', distance: 0 },
  );
});

// The first two rows enclose the limit: 108 px are too few and 109 are enough. A finished list
// loads nothing, however far it is pulled.
test.each([
  { distance: 108, finished: false, expected: [] },
  { distance: 109, finished: false, expected: [true, 'loadMore'] },
  { distance: 300, finished: true, expected: [] },
])('at the end a pull-up of $distance px, finished $finished', async ({ distance, finished, expected }) => {
  mount({ enablePullUp: true, finished });
  // The browser reduces 900 to the largest possible offset, which puts the list at its end.
  page.find('.ovd-load-refresh__content')!.scrollTop = 900;
  await drag(-distance);
  await touch('touchend', 0);
  await nextTick();
  expect(heard()).toEqual(expected);
});

test('the foot says that more is loading', async () => {
  mount({ enablePullUp: true, loadingUpText: 'Loading more' });
  page.find('.ovd-load-refresh__content')!.scrollTop = 900;
  await drag(-150);
  await touch('touchend', 0);
  expect(page.find('.ovd-load-refresh__foot')!.textContent).toBe('Loading more');
});

test('a finger that comes back takes the list with it', async () => {
  const { last } = mount();
  await drag(80);
  // This is 30 px above the start at 500, so the distance ends at 0 and does not become negative.
  await touch('touchmove', 470);
  expect(last()).toEqual({ status: 'normal', distance: 0 });
});

test('a pull ends with its finger, also when the list has dropped what was touched', async () => {
  const { last } = mount();
  const row = page.find('.ovd-load-refresh__content > div')!;
  const send = (type: string, clientY: number) => {
    const touches = [new Touch({ identifier: 1, target: row, clientX: 50, clientY })];
    row.dispatchEvent(new TouchEvent(type, { touches, bubbles: true, cancelable: true }));
    return nextTick();
  };
  await send('touchstart', 500);
  await send('touchmove', 560);
  // From now on, events sent to the row no longer bubble to the list. The pull must still grow to
  // 580 - 500 = 80 and end.
  row.remove();
  await send('touchmove', 580);
  expect(last()).toEqual({ status: 'pulling', distance: 80 });
  await send('touchend', 580);
  expect(last()).toEqual({ status: 'normal', distance: 0 });
});

test('a list that is scrolled down is not refreshed', async () => {
  mount();
  page.find('.ovd-load-refresh__content')!.scrollTop = 50;
  await drag(300);
  await touch('touchend', 0);
  expect(heard()).toEqual([]);
});

test('a moving finger ends a load, a resting one does not', async () => {
  const { last } = mount({ modelValue: true });
  await touch('touchstart', 500);
  await touch('touchend', 0);
  expect(heard()).toEqual([]);
  await drag(10);
  await touch('touchmove', 530);
  await touch('touchend', 0);
  // Two moves, of 10 and 30 px, give a single cancel, and it comes before the new `modelValue`.
  expect(heard()).toEqual(['cancel refresh', false]);
  expect(last()).toEqual({ status: 'normal', distance: 0 });
});

test('success shows for a while when there is a text for it', async () => {
  // The short duration keeps the test quick, as it waits in real time for the success status to
  // end.
  const { props, last } = mount({ modelValue: true, successText: 'Up to date', successDuration: 30 });
  props.modelValue = false;
  await nextTick();
  expect(last()).toEqual({ status: 'success', distance: 136 });
  expect(page.find('.ovd-load-refresh__text')!.textContent).toBe('Up to date');
  await vi.waitFor(() => expect(last()).toEqual({ status: 'normal', distance: 0 }));
});
