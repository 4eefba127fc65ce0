/*
 * Tests the number fields in a real browser: the plain input, the phone's sheet and the pad's
 * floating keyboard. Each test mounts one of them on a prepared page, types through native events
 * or by clicking the keys on the screen, and then checks the stored value or the arguments of the
 * callbacks. Vue renders later than the event, so most checks of the shown text and the focus
 * wait, while stored values are compared at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { defineComponent, h, ref } from 'vue';
import { mountForTest } from '@/ui/mount-for-test';
import { find, findAll, preparePage } from '../page-for-test';
import FloatingNumberKeyboard from './FloatingNumberKeyboard.vue';
import InputNumber from './InputNumber.vue';
import NumberKeyboardSheet from './NumberKeyboardSheet.vue';

let leavePage: () => void;
let page: ReturnType<typeof mountForTest> | undefined;
beforeEach(() => {
  leavePage = preparePage();
});
afterEach(() => {
  // The component goes first, while the translations and the app context that the page was
  // prepared with are still in place.
  page?.unmount();
  leavePage();
});

const field = () => find<HTMLInputElement>('.input-number input');
/**
 * Finds each key by its trimmed label, so a label that isn't on the keyboard makes the test fail
 * with a TypeError.
 */
const press = (...keys: string[]) => {
  for (const key of keys)
    findAll('.ovd-key')
      .find(({ textContent }) => textContent.trim() === key)!
      .click();
};

/**
 * Replaces the whole text in one input event, as pasting would. Nothing is stored for certain
 * until the field loses the focus.
 */
function typeText(text: string): void {
  field().focus();
  field().value = text;
  field().dispatchEvent(new InputEvent('input', { bubbles: true }));
}

// With a scale of 10 the field shows ten times the stored value, so 17 is stored as 1.7. A 4 below
// the minimum of 10 becomes 10, unless keepsOutside is set. The text 2.55 has more than one
// decimal, so the stored 2 stays. An empty text also leaves the 2, and becomes null only with
// allowNull.
test.each([
  { props: { scale: 10 }, stored: 1.5, text: '17', expected: 1.7, shown: '17' },
  { props: { min: 10, max: 50 }, stored: 20, text: '4', expected: 10, shown: '10' },
  { props: { min: 10, max: 50, keepsOutside: true }, stored: 20, text: '4', expected: 4, shown: '4' },
  { props: { fractionDigits: 1 }, stored: 2, text: '2.55', expected: 2, shown: '2' },
  { props: {}, stored: 2, text: '', expected: 2, shown: '2' },
  { props: { allowNull: true }, stored: 2, text: '', expected: null, shown: '' },
])(
  '$text typed over $stored with $props stores $expected',
  async ({ props, stored, text, expected, shown }) => {
    const value = ref<number | null>(stored);
    const update = (next: number | null) => {
      value.value = next;
    };
    page = mountForTest(
      defineComponent(
        () => () => h(InputNumber, { ...props, modelValue: value.value, 'onUpdate:modelValue': update }),
      ),
    );
    typeText(text);
    field().blur();
    expect(value.value).toBe(expected);
    await vi.waitFor(() => expect(field().value).toBe(shown));
  },
);

test('the first key on the phone’s sheet replaces the number, and what is typed counts however it closes', async () => {
  const onChange = vi.fn();
  const inputs = [
    { type: 'number' as const, value: 30, attrs: { min: 1, max: 600, fractionDigits: 0, onChange } },
  ];
  const isShown = ref(true);
  const close = (show: boolean) => {
    isShown.value = show;
  };
  page = mountForTest(
    defineComponent(
      () => () => h(NumberKeyboardSheet, { show: isShown.value, inputs, 'onUpdate:show': close }),
    ),
  );
  await vi.waitFor(() => expect(document.activeElement).toBe(field()));
  press('9', '9', '9');
  await vi.waitFor(() => expect(field().value).toBe('999'));
  // Typing alone reports nothing. The limit is applied on closing: 999 exceeds the maximum of 600,
  // so 600 is reported and also written into the input object that was passed in.
  expect(onChange).not.toHaveBeenCalled();
  find('.ovd-overlay').click();
  expect(isShown.value).toBe(false);
  expect(onChange.mock.calls[0]![0]).toBe(600);
  expect(inputs[0]!.value).toBe(600);
});

test('a number that an input method still composes is whole when Enter confirms it', () => {
  const confirmCallback = vi.fn();
  page = mountForTest(FloatingNumberKeyboard, { inputs: [{ value: 7 }], confirmCallback });
  const input = find<HTMLInputElement>('.custom-number-keyboard-wrapper input');
  input.focus();
  // No "compositionend" follows, so Enter arrives in the middle of the composition. The comma
  // counts as a decimal point, which makes 3.5 of the text.
  input.dispatchEvent(new CompositionEvent('compositionstart'));
  input.value = '3,5';
  input.dispatchEvent(new InputEvent('input'));
  input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  expect(confirmCallback.mock.calls).toEqual([[[{ value: 3.5 }]]]);
});

test('the pad’s keyboard turns the sign, rounds, and keeps the last value of an emptied field', async () => {
  const confirmCallback = vi.fn();
  const inputs = [
    { id: 'from', value: 5 },
    { id: 'to', value: 12 },
  ];
  page = mountForTest(FloatingNumberKeyboard, {
    ...{ inputs, confirmCallback, showMinus: true, fractionDigits: 1, focusedIndex: 1 },
  });
  const [from, to] = findAll('.custom-number-keyboard-wrapper input') as HTMLInputElement[];
  await vi.waitFor(() => expect(document.activeElement).toBe(to));
  // Each minus turns the sign of the whole number: 12, -12, 12, -12.
  press('-', '-', '-');
  await vi.waitFor(() => expect(to!.value).toBe('-12'));
  // Puts the caret behind the three characters of -12. The second point is then refused, and the
  // text becomes -12.26, which is rounded to -12.3 on confirming.
  to!.setSelectionRange(3, 3);
  press('.', '.', '2', '6');
  await vi.waitFor(() => expect(to!.value).toBe('-12.26'));
  from!.focus();
  from!.select();
  find('.ovd-key--delete').click();
  await vi.waitFor(() => expect(from!.value).toBe(''));
  // Typing 20 and deleting both digits must not leave 20 or 2 behind as the value: confirming the
  // empty field gives the 5 it began with.
  press('2', '0');
  find('.ovd-key--delete').click();
  find('.ovd-key--delete').click();
  await vi.waitFor(() => expect(from!.value).toBe(''));
  find('.ovd-key--green').click();
  expect(confirmCallback.mock.calls).toEqual([
    [
      [
        { id: 'from', value: 5 },
        { id: 'to', value: -12.3 },
      ],
    ],
  ]);
});
