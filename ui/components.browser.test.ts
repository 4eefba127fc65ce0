/*
 * Mounts components from several folders and checks what depends on a browser, such as computed
 * styles, measured boxes, touches and the element drawn at a point. Props that change during a
 * test live in a reactive object that a render function reads. Whatever follows from a measurement
 * is awaited with `vi.waitFor`, as it may settle after the mount.
 */
import { expect, test, vi } from 'vitest';
import { type Component, h, nextTick, reactive } from 'vue';
import TopBar from './bars/top-bar/TopBar.vue';
import Button from './basics/button/Button.vue';
import Gear from './feedback/gear/Gear.vue';
import NoticeBar from './feedback/notice-bar/NoticeBar.vue';
import ConfigProvider from './foundation/config-provider/ConfigProvider.vue';
import Icon from './icons/Icon.vue';
import Picker from './input/picker/Picker.vue';
import Slider from './input/slider/Slider.vue';
import Dialog from './layers/dialog/Dialog.vue';
import Preview from './media/preview/Preview.vue';
import { mountForTest } from './mount-for-test';

test('the config provider leaves one theme class and its own variables on the root, and nothing after it', async () => {
  const props = reactive<Record<string, unknown>>({
    theme: 'light',
    themeVarsScope: 'global',
    themeVars: { primaryColor: 'red' },
    themeVarsDark: { primaryColor: 'blue' },
  });
  const root = document.documentElement;
  const primary = () => root.style.getPropertyValue('--ovd-primary-color');
  const page = mountForTest({ render: () => h(ConfigProvider, props) });
  expect([root.className, primary()]).toEqual(['ovd-theme-light', 'red']);

  props.theme = 'dark';
  await nextTick();
  // The whole class is compared, so the light theme has to be gone and not just be joined by the
  // dark one.
  expect([root.className, primary()]).toEqual(['ovd-theme-dark', 'blue']);

  props.themeVarsScope = 'local';
  await nextTick();
  // With the local scope the variables leave the root and stand on the element of the provider
  // instead.
  expect(primary()).toBe('');
  expect(page.find('.ovd-config-provider')!.style.getPropertyValue('--ovd-primary-color')).toBe('blue');

  page.unmount();
  expect(root.className).toBe('');
});

test.each([
  ['arrow-down', 'I', 'ovd-icon ovd-icon-arrow-down ovd-icon--set'],
  ['msg-warning-colorful', 'svg', 'ovd-icon ovd-icon--colorful'],
  ['ai-shade-colorful', 'svg', 'ovd-icon ovd-icon--colorful ovd-icon--shade'],
  ['/device.png', 'IMG', 'ovd-icon ovd-icon--set'],
])('icon %s', (name, tag, classes) => {
  const page = mountForTest(Icon, { name });
  const icon = page.container.firstElementChild!;
  // An HTML element has its tag name in capitals, an SVG element in small letters. The class is
  // read as an attribute because `className` of an SVG element isn't a string.
  expect([icon.tagName, icon.getAttribute('class')]).toEqual([tag, classes]);
  if (name === 'arrow-down') expect(getComputedStyle(icon, '::before').content).toBe('"\uea16"');
  page.unmount();
});

test.each([
  [Icon, { name: null }],
  [Picker, { columns: null }],
  [Preview, { show: true, files: null }],
])('null stands for what was not given: %#', (component, props) => {
  // Vue fills in a default for undefined but not for null, so the components meet the null itself.
  // The test passes if neither mounting nor unmounting throws.
  mountForTest(component as Component, props).unmount();
});

test('a notice that was hidden when it was built can be unfolded once it shows', async () => {
  // While hidden, the notice has no size that could be measured. Once shown, its 300 characters
  // have to fit into 200px.
  const style = reactive({ display: 'none', width: '200px' });
  const content = 'A long notice. '.repeat(20);
  const page = mountForTest({ render: () => h('div', { style }, [h(NoticeBar, { content })]) });
  // Lets the notice finish its first round while it is still hidden.
  await nextTick();
  style.display = 'block';
  await vi.waitFor(() => expect(page.find('.ovd-text-ellipsis__action')).toBeTruthy());
  page.unmount();
});

// The last row matters because a link, unlike a native button, doesn't hold back clicks when it is
// disabled.
test.each([
  [{}, 1],
  [{ loading: true }, 0],
  [{ disabled: true }, 0],
  [{ disabled: true, tag: 'a' }, 0],
])('a button with %j emits %i clicks', (state, clicks) => {
  const onClick = vi.fn();
  const page = mountForTest(Button, { ...state, onClick });
  page.find('.ovd-button')!.click();
  expect(onClick).toHaveBeenCalledTimes(clicks);
  page.unmount();
});

const question = {
  show: true,
  title: 'Remove?',
  showCancelButton: true,
  buttonTheme: 'round-button',
  buttonDirection: 'horizontal',
};

test.each([
  ['a small button', Button, { size: 'small' }, '.ovd-button'],
  ['the number of a slider', Slider, { modelValue: 30 }, '.ovd-slider__number'],
  ['the answer to a question', Dialog, question, '.ovd-dialog__confirm'],
])('a thumb can hit %s', async (_, component, props, selector) => {
  const page = mountForTest({
    // The padding keeps the points above and below the target within the window, as
    // `elementFromPoint` finds nothing outside it.
    render: () => h('div', { style: 'padding: 20px' }, [h(component as Component, props)]),
  });
  await vi.waitFor(() => {
    const target = page.find(selector)!;
    const { x, y, width, height } = target.getBoundingClientRect();
    // The two points lie 43px apart around the centre. A button 30px high ends 15px from its
    // centre, so its touch area has to reach beyond its visible box, for instance with a
    // pseudo-element, which counts as the element itself.
    for (const distance of [-21.5, 21.5]) {
      expect(document.elementFromPoint(x + width / 2, y + height / 2 + distance)).toBe(target);
    }
  });
  page.unmount();
});

test('the top bar centres its title on the whole bar; a disabled side is silent', async () => {
  const onClickLeft = vi.fn();
  const page = mountForTest(TopBar, {
    title: 'Settings',
    leftIcon: 'arrow-left',
    leftDisabled: true,
    onClickLeft,
  });
  page.container.style.width = '375px';
  const title = page.find('.ovd-top-bar__title')!;
  // Only the left side has an icon, yet 40px are kept free on both sides: 375 - 2 × 40 = 295.
  await vi.waitFor(() => expect([title.style.width, title.style.padding]).toEqual(['295px', '0px 40px']));
  page.find('.ovd-top-bar__left')!.click();
  expect(onClickLeft).not.toHaveBeenCalled();
  page.unmount();
});

test.each([
  ['text', h('b', 'Long title'), 'Long title'],
  ['a component', h(() => h('b')), 'Its name'],
])('a title that a page draws itself as %s can also be read in full', async (_, drawn, text) => {
  const props = { title: 'Its name', titleTooltipOptions: { show: true, pressTime: 1 } };
  // The tooltip takes its text from the drawn title where there is some. The node of a component
  // holds no text of its own, so the `title` prop is expected in its place.
  const page = mountForTest(TopBar, props, { title: () => drawn });
  const title = page.find('.ovd-top-bar__title')!;
  title.dispatchEvent(new TouchEvent('touchstart'));
  await vi.waitFor(() => expect(document.querySelector('.ovd-tooltip')?.textContent).toBe(text));
  title.dispatchEvent(new TouchEvent('touchend'));
  page.unmount();
});

test('a fixed top bar covers no content, also when the phone is turned and its notch adds to the bar', async () => {
  const page = mountForTest(TopBar, { title: 'Settings', fixed: true, placeholder: true });
  const bar = page.find('.ovd-top-bar--fixed')!;
  // A fixed bar takes up no room in the page, so its parent has to hold the same height for it.
  const keepsHeight = () => vi.waitFor(() => expect(bar.parentElement!.offsetHeight).toBe(bar.offsetHeight));
  await keepsHeight();
  const before = bar.offsetHeight;
  // The added padding plays the part of the notch.
  bar.style.paddingTop = '47px';
  // Makes sure that the bar has really grown. Otherwise the wait below would pass with the old
  // height.
  expect(bar.offsetHeight).toBe(before + 47);
  await keepsHeight();
  page.unmount();
});

test('the labels of a gear keep within it and clear of each other', async () => {
  const range = ['very slow', 'rather slow indeed', 'as fast as it can go'].map((label, id) => ({
    id,
    label,
  }));
  const page = mountForTest(Gear, { range, modelValue: 0 });
  page.container.style.width = '15rem';
  await vi.waitFor(() => {
    const gear = page.find('.ovd-gear-wrapper')!.getBoundingClientRect();
    const labels = [...page.container.querySelectorAll('.ovd-gear__separate-text')];
    // The left and right edge of each label in turn, rounded so that fractions of a pixel don't
    // count as an overlap.
    const edges = labels.flatMap((label) => {
      const { left, right } = label.getBoundingClientRect();
      return [left, right].map(Math.round);
    });
    const all = [Math.floor(gear.left), ...edges, Math.ceil(gear.right)];
    // The edges are in ascending order only if no label reaches into the next one or out of the
    // gear. Equal numbers pass, so labels may touch.
    expect(all).toEqual(all.toSorted((a, b) => a - b));
  });
  page.unmount();
});

test('the gear reports a drag past its end once, beside a resting thumb, and waits for its owner to move it', async () => {
  const onChange = vi.fn();
  const range = ['low', 'middle', 'high'].map((id) => ({ id, label: id }));
  const props = reactive({ range, modelValue: 'low', onChange, 'onUpdate:modelValue': vi.fn() });
  const page = mountForTest({ render: () => h(Gear, props) });
  const dot = page.find('.ovd-gear__dot')!;
  // This finger rests elsewhere on the page and must not be mistaken for the one that drags, which
  // has the identifier 1.
  const thumb = new Touch({ identifier: 0, target: document.body, clientX: 0, clientY: 0 });
  const touch = (type: string, target: EventTarget, clientX: number) => {
    const finger = new Touch({ identifier: 1, target: dot, clientX, clientY: 0 });
    // Some phones list the newer finger first.
    const touches = type === 'touchend' ? [thumb] : [finger, thumb];
    // On `touchend` the lifted finger is missing from `touches` and is found here alone.
    const changedTouches = [finger];
    target.dispatchEvent(new TouchEvent(type, { bubbles: true, cancelable: true, touches, changedTouches }));
  };
  await new Promise(requestAnimationFrame);

  touch('touchstart', dot, 0);
  // The position lies far beyond the right end, so the last option is meant.
  touch('touchmove', document, 9999);
  expect(onChange).toHaveBeenCalledExactlyOnceWith(range[2]);
  // The update listener is a mock that changes nothing, so the test moves the value itself, as an
  // owner would.
  props.modelValue = 'high';
  await nextTick();
  touch('touchmove', document, 9999);
  touch('touchend', document, 9999);
  // The second move ends at the option that is already chosen and isn't reported again.
  expect(onChange).toHaveBeenCalledTimes(1);
  // The last option sits at the full width of the gear, which is where the dot comes to rest.
  await vi.waitFor(() => expect(dot.style.left).toBe(`${page.find('.ovd-gear')!.offsetWidth}px`));
  page.unmount();
});
