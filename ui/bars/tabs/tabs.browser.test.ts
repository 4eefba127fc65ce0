/*
 * Mounts five tabs named a to e, of which c is disabled, and checks titles, panels, dividers,
 * keys, swiping and scrollspy in a browser. Each test starts with `mount`, which leaves the
 * mounted page in the shared `page`; the helpers query that page, and the hook unmounts it after
 * the test. The props are reactive and the update listener writes the new name back into them, so
 * `props.active` tells which change got through.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { h, nextTick, reactive } from 'vue';
import { mountForTest } from '../../mount-for-test';
import Tab from './Tab.vue';
import Tabs from './Tabs.vue';

let page: ReturnType<typeof mountForTest>;
afterEach(() => page.unmount());

async function mount(options: Record<string, unknown> = {}) {
  const props = reactive<Record<string, unknown>>({
    active: 'b',
    'onUpdate:active': (name: unknown) => {
      props.active = name;
    },
    ...options,
  });
  const tabs = ['a', 'b', 'c', 'd', 'e'].map((name) => ({ name, title: name, disabled: name === 'c' }));
  page = mountForTest({
    render: () => h(Tabs, props, () => tabs.map((tab) => h(Tab, tab, () => `Panel ${tab.name}`))),
  });
  await nextTick();
  return props;
}

const titles = () => [...page.container.querySelectorAll<HTMLElement>('.ovd-tabs__nav [role="tab"]')];
const text = (selector: string) =>
  [...page.container.querySelectorAll<HTMLElement>(selector)].map((element) => element.textContent);

test('a closed tab has no title, and panels are built when they are first needed', async () => {
  const onRendered = vi.fn();
  const props = await mount({ onRendered });
  expect(titles().map((title) => title.textContent)).toEqual(['a', 'b', 'd', 'e']);
  expect(text('.ovd-tab__panel').filter(Boolean)).toEqual(['Panel b']);
  titles()[0]!.click();
  await nextTick();
  expect(props.active).toBe('a');
  expect(text('.ovd-tab__panel').filter(Boolean)).toEqual(['Panel a', 'Panel b']);
  props.active = 'b';
  // The second tick gives a late call time to arrive, which the exact list of calls below would
  // then show.
  await nextTick();
  await nextTick();
  // Going back to b adds no third entry: a panel reports its first rendering, not each time it
  // becomes active.
  expect(onRendered.mock.calls).toEqual([
    ['b', 'b'],
    ['a', 'a'],
  ]);
});

test('dividers keep away from the active segment and the end', async () => {
  await mount({ type: 'segment' });
  const hasDivider = titles().map((title) => getComputedStyle(title, '::after').display !== 'none');
  // The titles are a, b, d and e, with b active. Neither b nor a, which stands before it, has a
  // divider, and e is the last one, so d alone keeps its own.
  expect(hasDivider).toEqual([false, false, true, false]);
});

test('an arrow key goes to the next open tab', async () => {
  const props = await mount();
  // Index 1 is b. The next tab, c, is disabled, so focus and the active name both go to d.
  titles()[1]!.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight', bubbles: true }));
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe('d'));
  expect(props.active).toBe('d');
});

test('a refused change stays, also when it was swiped', async () => {
  const props = await mount({ swipeable: true, beforeChange: (name: string) => name !== 'a' });
  const swipe = page.find('.ovd-swipe')!;
  const touch = (type: string, clientX: number) => {
    const touches = [new Touch({ identifier: 1, target: swipe, clientX, clientY: 5 })];
    swipe.dispatchEvent(new TouchEvent(type, { touches, bubbles: true, cancelable: true }));
  };
  const drag = async (distance: number) => {
    touch('touchstart', 200);
    touch('touchmove', 200 + distance / 2);
    touch('touchmove', 200 + distance);
    touch('touchend', 0);
    await nextTick();
  };
  await vi.waitFor(() => expect(swipe.querySelector('.ovd-swipe-item--active')?.textContent).toBe('Panel b'));
  // Moving right, from 200 over 275 to 350, asks for the tab before b. That is a, which
  // `beforeChange` refuses.
  await drag(150);
  await vi.waitFor(() => expect(swipe.querySelector('.ovd-swipe-item--active')?.textContent).toBe('Panel b'));
  expect(props.active).toBe('b');
  // Moving left asks for the tab after b, and as c is disabled, d follows.
  await drag(-150);
  await vi.waitFor(() => expect(props.active).toBe('d'));
});

test('with scrollspy the title follows the panel in view, and a tap scrolls to its panel alone', async () => {
  const props = await mount({ active: 'a', scrollspy: true, style: 'height: 100px; overflow: auto' });
  const box = page.find('.ovd-tabs')!;
  for (const panel of page.container.querySelectorAll<HTMLElement>('.ovd-tab__panel')) {
    panel.style.height = panel.textContent === 'Panel e' ? '20px' : '200px';
  }
  const nav = page.find('.ovd-tabs__wrap')!.offsetHeight;
  // Panel a is 200px high, so b now starts 1px above the upper edge of the box and counts as in
  // view.
  box.scrollTop = nav + 201;
  await vi.waitFor(() => expect(props.active).toBe('b'));
  // Panel e starts at `nav + 800`, but the box can't scroll beyond `nav + 720`. It never reaches
  // the edge and counts because the end is reached.
  box.scrollTop = box.scrollHeight;
  await vi.waitFor(() => expect(props.active).toBe('e'));
  titles()[2]!.click();
  // Index 2 is d, since c has no title. The panels of a, b and c still take 200px each, which puts
  // d at `nav + 600`.
  await vi.waitFor(() => expect(box.scrollTop).toBe(nav + 600));
  expect([props.active, window.scrollY]).toEqual(['d', 0]);
});
