/*
 * Runs the input components in a real browser, since the tests depend on focus, touch, composition
 * events and scroll positions. Most mount a component, act on its elements and compare the events
 * or the model with what is expected. Tests with mountWithModel read the value back from its
 * state, while those of the keyboard's keys compare a log of events in order. Each test unmounts
 * what it mounted.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { h, nextTick } from 'vue';
import Cascader from '../choice/cascader/Cascader.vue';
import RadioGroup from '../choice/radio-group/RadioGroup.vue';
import Select from '../choice/select/Select.vue';
import { mountForTest, mountWithModel } from '../mount-for-test';
import Input from './input/Input.vue';
import NumberKeyboard from './number-keyboard/NumberKeyboard.vue';
import Picker from './picker/Picker.vue';
import Slider from './slider/Slider.vue';

// Each row gives the props, the typed text and the result. Both the model and the text in the
// element are compared, as a corrected model could otherwise hide a field that still shows the raw
// text.
test.each([
  ['a comma for a point', { type: 'number' }, '1,5', '1.5'],
  ['the points and digits of an input method', { type: 'number' }, '２。5', '2.5'],
  ['Arabic, Persian and Hindi digits', { type: 'number' }, '٠٩٫۱۸०९', '09.1809'],
  ['the comma of an Arabic keyboard', { type: 'number' }, '١،٥', '1.5'],
  ['a minus sign for a hyphen', { type: 'number' }, '−1', '-1'],
  ['letters into a number', { type: 'number' }, '1a2', '12'],
  ['more than fits', { maxlength: 3, modelValue: 'ab' }, 'cd', 'abc'],
  ['with a formatter', { formatter: (text: string) => text.toUpperCase() }, 'ab', 'AB'],
])('typing %s', async (_, props, typed, expected) => {
  const { state, find, unmount } = mountWithModel(Input, { ...props });
  await userEvent.type(find('input')!, typed);
  expect([state.modelValue, find<HTMLInputElement>('input')!.value]).toEqual([expected, expected]);
  unmount();
});

test('a number field holds its value within its bounds before it reports the blur', async () => {
  const seen: unknown[] = [];
  const { state, find, unmount } = mountWithModel(Input, { type: 'number', min: 1, max: 50 });
  // Records the model at the moment of the blur event. Had the limit been applied later, '120'
  // would be seen here.
  state.onBlur = () => seen.push(state.modelValue);
  await userEvent.type(find('input')!, '120');
  find('input')!.blur();
  expect(seen).toEqual(['50']);
  unmount();
});

// The selectors find what each control shows for null: a placeholder, the selected item of a
// picker, or the last knob of a range at 100.
test.each([
  ['select', Select, {}, '.ovd-select__option-value--placeholder'],
  ['cascader', Cascader, {}, '.ovd-cascader__option-value--placeholder'],
  ['picker', Picker, { columns: [{ text: 'a', value: 1 }] }, '.ovd-picker__item--selected'],
  ['range slider', Slider, { range: true }, '.ovd-slider__knob:last-child[aria-valuenow="100"]'],
])('null is nothing chosen: %s', (_, component, props, shown) => {
  const { find, unmount } = mountForTest(component, { ...props, modelValue: null });
  expect(find(shown)).not.toBeNull();
  unmount();
});

// The field is only focused and left, without typing, so the 8 letters must survive a maxlength of
// 3.
test('leaving a field does not shorten what was stored before the limit', async () => {
  const { state, find, unmount } = mountWithModel(Input, { maxlength: 3, modelValue: 'Workshop' });
  find('input')!.focus();
  find('input')!.blur();
  expect(state.modelValue).toBe('Workshop');
  unmount();
});

test('an input method is left alone until it has composed its text', async () => {
  const { state, find, unmount } = mountWithModel(Input, { maxlength: 2, modelValue: '' });
  const input = find<HTMLInputElement>('input')!;
  input.dispatchEvent(new CompositionEvent('compositionstart'));
  input.value = 'nihao';
  input.dispatchEvent(new InputEvent('input'));
  await nextTick();
  // The 5 letters exceed the maxlength of 2 but stay, because cutting or rewriting the text now
  // would disturb the composition. The limit applies once it ends, when three characters become
  // two.
  expect([state.modelValue, input.value]).toEqual(['nihao', 'nihao']);
  input.value = '你好吗';
  input.dispatchEvent(new CompositionEvent('compositionend'));
  // Nothing is awaited after compositionend, so both the model and the element must be corrected
  // synchronously.
  expect([state.modelValue, input.value]).toEqual(['你好', '你好']);
  unmount();
});

// The input gets no modelValue of its own here, so 'wood' can only come from the radio group in
// its slot.
test('an input knows the value of the control it holds', () => {
  let field: InstanceType<typeof Input>;
  const { unmount } = mountForTest({
    render: () =>
      h(
        Input,
        { label: 'Material', ref: (it) => (field = it as typeof field) },
        { input: () => h(RadioGroup, { modelValue: 'wood' }) },
      ),
  });
  expect(field!.getValue()).toBe('wood');
  unmount();
});

/**
 * Mounts a visible keyboard and logs its events in the order they arrive, as a bare name or as a
 * pair of name and value. Updates are only logged and not passed back, so modelValue stays what
 * the test gave.
 */
function mountKeyboard(props: Record<string, unknown>) {
  const events: unknown[] = [];
  const log = (name: string) => (value?: unknown) => events.push(value === undefined ? name : [name, value]);
  const page = mountForTest(NumberKeyboard, {
    show: true,
    theme: 'custom',
    ...props,
    onInput: log('input'),
    onDelete: log('delete'),
    onSubmit: log('submit'),
    onBlur: log('blur'),
    'onUpdate:modelValue': log('update'),
  });
  const keys = [...page.container.querySelectorAll<HTMLButtonElement>('.ovd-key')];
  // Looks for the aria-label first, as with a key whose visible content is not its name, and for
  // the text otherwise.
  const key = (text: string) => keys.find((element) => (element.ariaLabel ?? element.textContent) === text)!;
  return { ...page, events, key };
}

// The order within each list matters: 'input' or 'delete' comes before the 'update' that follows
// from it. An empty list means that the key must report nothing at all, not even the key press.
test.each([
  [
    'a digit',
    { modelValue: '12' },
    '3',
    [
      ['input', '3'],
      ['update', '123'],
    ],
  ],
  ['beyond the longest text', { modelValue: '123', maxlength: 3 }, '4', []],
  ['delete at the longest text', { modelValue: '123', maxlength: 3 }, 'Delete', ['delete', ['update', '12']]],
  ['delete where it is not allowed', { modelValue: '1', prohibitDelete: true }, 'Delete', []],
  [
    'a first digit',
    { modelValue: null },
    '3',
    [
      ['input', '3'],
      ['update', '3'],
    ],
  ],
  ['the last key', { modelValue: '1' }, 'Confirm', ['submit', 'blur']],
  ['the key without a text', { extraKey: ['', '.'] }, 'Done', ['blur']],
])('pressing %s', (_, props, text, expected) => {
  const { events, key, unmount } = mountKeyboard(props);
  key(text).click();
  expect(events).toEqual(expected);
  unmount();
});

test('keys take overlapping touches, leave the focus where it is and can be slid off', () => {
  const { events, key, unmount } = mountKeyboard({});
  // Sends one touch event near the key's top left corner, moved sideways by x, and returns whether
  // the keyboard prevented the default. That can only be true because the event is cancelable.
  const touch = (text: string, type: string, x = 0) => {
    const target = key(text);
    const { left, top } = target.getBoundingClientRect();
    const touches = [new Touch({ identifier: 1, target, clientX: left + 5 + x, clientY: top + 5 })];
    const event = new TouchEvent(type, { targetTouches: touches, cancelable: true, bubbles: true });
    target.dispatchEvent(event);
    return event.defaultPrevented;
  };
  // The second key goes down before the first is released, as in fast typing, and both must count.
  touch('1', 'touchstart');
  touch('2', 'touchstart');
  // Preventing the default of touchend stops the browser from sending a click as well, which could
  // enter the digit twice.
  expect(touch('1', 'touchend')).toBe(true);
  touch('2', 'touchend');
  touch('3', 'touchstart');
  // The finger moves 500 pixels off the key before it is lifted, so no '3' may be entered.
  touch('3', 'touchmove', 500);
  touch('3', 'touchend');
  expect(events.filter(Array.isArray).filter(([name]) => name === 'input')).toEqual([
    ['input', '1'],
    ['input', '2'],
  ]);
  // A mousedown whose default is prevented does not move the focus to the key.
  const press = new MouseEvent('mousedown', { cancelable: true });
  key('1').dispatchEvent(press);
  expect(press.defaultPrevented).toBe(true);
  unmount();
});

// Runs with and without a transition, since the events must arrive exactly once either way. They
// may come only after rendering or an animation, hence the waiting.
test.each([true, false])(
  'a keyboard tells when it shows and hides, with a transition: %s',
  async (transition) => {
    const [onShow, onHide] = [vi.fn(), vi.fn()];
    const { state, unmount } = mountWithModel(NumberKeyboard, { show: false, transition, onShow, onHide });
    state.show = true;
    await vi.waitFor(() => expect(onShow).toHaveBeenCalledOnce());
    state.show = false;
    await vi.waitFor(() => expect(onHide).toHaveBeenCalledOnce());
    unmount();
  },
);

// A root font of 20.8 pixels makes a row of 2.75rem 57.2 pixels high, so row 30 is at 1716. A
// picker that still reckoned with 44 pixels would read that position as row 39.
test('a picker keeps its value where the root font is larger', async () => {
  document.documentElement.style.fontSize = '20.8px';
  // Registered at once, so the font size is reset even if the test fails and cannot affect the
  // tests after it.
  onTestFinished(() => document.documentElement.removeAttribute('style'));
  const columns = Array.from({ length: 60 }, (_, value) => ({ text: String(value), value }));
  const { state, find, unmount } = mountWithModel(Picker, { columns, modelValue: [30] });
  const wheel = find('.ovd-picker__column')!;
  await vi.waitFor(() => expect(wheel.scrollTop).toBeCloseTo(30 * 2.75 * 20.8, 0));
  find('.ovd-picker__confirm')!.click();
  expect(state.modelValue).toEqual([30]);
  unmount();
});

test('a picker confirms the row in the middle, also while its wheel still turns', async () => {
  const confirm = vi.fn();
  const columns = ['a', 'b', 'c', 'd'].map((text, value) => ({ text, value, disabled: text === 'c' }));
  const { find, unmount } = mountForTest(Picker, { columns, modelValue: [1], onConfirm: confirm });
  const wheel = find('.ovd-picker__column')!;
  await vi.waitFor(() => expect(wheel.scrollTop).toBe(44));
  // Jumps to 132 pixels, which is row 3, and confirms in the same turn, before the browser has
  // sent a scroll event. The picker must therefore read the position itself when it confirms.
  wheel.scrollTo({ top: 3 * 44, behavior: 'instant' });
  find('.ovd-picker__confirm')!.click();
  expect(confirm.mock.calls[0]![0].selectedValues).toEqual([3]);
  unmount();
});

test('a picker confirms its value before its wheel has been laid out, and the row that was tapped', async () => {
  const confirm = vi.fn();
  const columns = ['a', 'b', 'c', 'd'].map((text, value) => ({ text, value }));
  const { find, unmount } = mountForTest(Picker, { columns, modelValue: [2], onConfirm: confirm });
  // Confirms right after mounting, when the wheel may still be at 0, which would stand for the
  // first row instead of the given value 2.
  find('.ovd-picker__confirm')!.click();
  const wheel = find('.ovd-picker__column')!;
  await vi.waitFor(() => expect(wheel.scrollTop).toBe(88));
  // The wheel is known to be at row 2 (88 pixels) by now. Confirming directly after the tap must
  // give the tapped row 0, even if the wheel has not arrived there.
  (wheel.firstElementChild as HTMLElement).click();
  find('.ovd-picker__confirm')!.click();
  expect(confirm.mock.calls.map(([{ selectedValues }]) => selectedValues)).toEqual([[2], [0]]);
  unmount();
});
