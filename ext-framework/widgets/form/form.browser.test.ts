/*
 * Mounts rows from `WidgetBuilder` as a settings page would, operates them with clicks, keys and
 * input events, and compares the callbacks with what is displayed. Callbacks that stay pending or
 * change a `ref` play the machine, which may be slow or refuse. Timeouts are faked, so the tests
 * decide when a pause or an answer is over.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ComputedRef, computed, defineComponent, h, ref } from 'vue';
import { mountForTest } from '@/ui/mount-for-test';
import { extUi } from '../ext-ui';
import type { FloatingKeyboardOptions } from '../number-entry/keyboard-inputs';
import { find, findAll, preparePage, texts } from '../page-for-test';
import { WidgetBuilder } from './widget-builder';
import type { WidgetRecord } from './widget-props';

let leavePage: () => void;
let page: ReturnType<typeof mountForTest> | undefined;
beforeEach(() => {
  leavePage = preparePage();
  // Only timeouts are faked. Promises and animation frames go on as usual, so Vue can still
  // render.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
  // Optional, as a test may have unmounted the page itself.
  page?.unmount();
  leavePage();
});

/** Renders the rows like a settings page, again whenever their data change. */
function show(rows: () => WidgetRecord[]): ComputedRef<WidgetRecord[]> {
  // Depends on whatever refs `rows` reads, so changing one builds the whole list again. The keys
  // below let Vue keep the mounted rows.
  const list = computed(rows);
  page = mountForTest(
    defineComponent(() => () => list.value.map(({ cmp, props }) => h(cmp, { key: props.id, ...props }))),
  );
  return list;
}

/**
 * Waits, because a changed value reaches the page only with Vue's next render.
 */
const shown = async (text: () => unknown, expected: unknown) =>
  vi.waitFor(() => expect(text()).toEqual(expected));

test('a card keeps its rows mounted and draws its lines between those that show', async () => {
  const isHidden = ref(false);
  const name = ref('Laser');
  // The title also identifies the row, so it has to stay the same when the list is built again.
  const row = (title: string, hidden = false) => WidgetBuilder.Label({ title, value: name.value, hidden });
  const list = show(() => [
    WidgetBuilder.Group({ showDivider: true }, [row('a'), row('b', true), row('c', isHidden.value)]),
  ]);
  const [{ cmp }] = list.value as [WidgetRecord];
  const cell = find('.ovd-form-label');
  // Row b is hidden and c is the last one shown, so only a has a line after it.
  expect(findAll('.ovd-divider')).toHaveLength(1);

  name.value = 'Bench';
  isHidden.value = true;
  await shown(() => texts('.label-value'), ['Bench']);
  // With c hidden too, a is the last row shown and needs no line.
  expect(findAll('.ovd-divider')).toHaveLength(0);
  // Hidden rows keep their cells, so there are still three.
  expect(findAll('.form-group .x-form-item')).toHaveLength(3);
  // Compares the element itself: the row was updated, not mounted anew.
  expect(find('.ovd-form-label')).toBe(cell);
  expect(list.value[0]!.cmp).toBe(cmp);
});

test('a red dot stays on the line of its title', () => {
  const title = 'Firmware-Version';
  show(() => [WidgetBuilder.Label({ title }), WidgetBuilder.Label({ title, showRedDot: true })]);
  const titles = findAll('.ovd-cell__title-self');
  const { width } = titles[0]!.querySelector('span')!.getBoundingClientRect();
  // Leaves both titles just 2 px more than the bare text needs. A dot that took up space would
  // wrap onto a second line and make its title higher.
  for (const { style } of titles) style.width = `${width + 2}px`;
  const [plain, dotted] = titles.map(({ offsetHeight }) => offsetHeight);
  expect(dotted).toBe(plain);
});

test('a switch moves only when its value changes, not by the tap itself', async () => {
  const value = ref(false);
  const change = vi.fn();
  show(() => [WidgetBuilder.Switch({ labelProps: { title: 'Beeper' }, value: value.value, change })]);
  find('.ovd-switch').click();
  expect(change.mock.calls).toEqual([[true]]);
  // Checked in the same turn as the click, before Vue renders again, so a control that flips by
  // itself would be noticed.
  expect(find('.ovd-switch').getAttribute('aria-checked')).toBe('false');
  value.value = true;
  await shown(() => find('.ovd-switch').getAttribute('aria-checked'), 'true');
});

test('of several taps on a row of buttons the last one counts, also after a failure', async () => {
  // The refused action is logged as an error, which is expected here.
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const first = vi.fn();
  const second = vi.fn(() => Promise.reject(new Error('refused')));
  const options = [
    { id: 'first', value: 'First', click: first },
    { id: 'second', value: 'Second', click: second },
  ];
  show(() => [WidgetBuilder.ButtonGroup({ options })]);
  const buttons = findAll('button');
  // The second round shows that the failure in the first one has not blocked the buttons.
  for (const round of [1, 2]) {
    buttons[0]!.click();
    // Shorter than the pause of 300 ms, so the second tap replaces the first although it is on
    // another button.
    await vi.advanceTimersByTimeAsync(100);
    buttons[1]!.click();
    // Counted from the second tap, this is exactly the pause after which the action runs.
    await vi.advanceTimersByTimeAsync(300);
    expect(second).toHaveBeenCalledTimes(round);
    await shown(() => buttons[1]!.getAttribute('aria-busy'), null);
  }
  expect(first).not.toHaveBeenCalled();
});

test('a tap does nothing once its page has been left', async () => {
  const click = vi.fn();
  show(() => [WidgetBuilder.Button({ labelProps: { title: 'Lights' }, value: 'Align', click })]);
  // Only starts the pause. The page is left before the action is due.
  find('button').click();
  page!.unmount();
  // Keeps the cleanup from unmounting the same page again.
  page = undefined;
  await vi.advanceTimersByTimeAsync(300);
  expect(click).not.toHaveBeenCalled();
});

test('a picker opens itself when its caller does not', async () => {
  const confirm = vi.fn();
  const columns = [
    { value: 1, text: 'Low' },
    { value: 2, text: 'High' },
  ];
  show(() => [
    WidgetBuilder.Picker({
      labelProps: { title: 'Level' },
      value: 2,
      columns,
      confirm,
      // Ignores the request to open, so the picker has to keep track of that itself.
      onUpdateShowPicker() {},
    }),
  ]);
  expect(find<HTMLInputElement>('.ovd-form-picker input').value).toBe('High');
  // The whole row can be tapped, also its title.
  const { x, y } = find('.ovd-form-picker .ovd-cell__title').getBoundingClientRect();
  // Clicks whatever lies on top at that point, so a title that doesn't pass on taps would make the
  // test fail.
  (document.elementFromPoint(x + 1, y + 1) as HTMLElement).click();
  expect(findAll('.ovd-picker')).toHaveLength(0);
  await vi.advanceTimersByTimeAsync(100);
  find('.ovd-picker__confirm').click();
  // The callback gets the value 2, not the text "High" that the field shows.
  expect(confirm.mock.calls).toEqual([[2]]);
});

test('a slider that the machine refuses shows what the machine has', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  // Replaced when `change` is called, as there is nothing to refuse before that.
  let refuse = () => {};
  const change = vi.fn(
    () =>
      new Promise<void>((_, reject) => {
        refuse = () => reject(new Error('refused'));
      }),
  );
  show(() => [WidgetBuilder.Slider({ labelProps: { title: 'Light' }, value: 40, min: 0, max: 100, change })]);
  const knob = find('[role="slider"]');
  // The End key jumps to the maximum, here 100.
  const press = () => knob.dispatchEvent(new KeyboardEvent('keydown', { key: 'End', bubbles: true }));
  press();
  // Runs timeouts that are already due, and lets pending promises continue.
  await vi.advanceTimersByTimeAsync(0);
  expect(change.mock.calls).toEqual([[100]]);
  await shown(() => knob.ariaValueNow, '100');
  refuse();
  // `value` has been 40 all the time, so dropping the refused choice brings it back.
  await shown(() => knob.ariaValueNow, '40');
});

// The slider goes to 100, then 0, then 1. While 100 is unanswered, 0 is overtaken by 1, so only
// 100 and 1 are sent. The switch goes on, off and on again, so it sends `true` twice.
test.each([
  ['slider', () => WidgetBuilder.Slider, [{ key: 'End' }, { key: 'Home' }, { key: 'ArrowRight' }], [100, 1]],
  [
    'switch',
    () => WidgetBuilder.Switch,
    [{ key: 'Enter' }, { key: 'Enter' }, { key: 'Enter' }],
    [true, true],
  ],
] as const)('a slow machine gets the newest value of a %s', async (role, builder, presses, asked) => {
  // Collects one function per call, so that the test answers each order separately.
  const answers: (() => void)[] = [];
  const change = vi.fn(() => new Promise<void>((resolve) => answers.push(resolve)));
  const settings = { labelProps: { title: 'Light' }, value: 0, min: 0, max: 100, change };
  show(() => [builder()(settings as never)]);
  const control = find(`[role="${role}"]`);
  for (const press of presses) {
    control.dispatchEvent(new KeyboardEvent('keydown', { ...press, bubbles: true }));
    await vi.advanceTimersByTimeAsync(10);
  }
  // All three keys have been pressed, but the second order has to wait for the first answer.
  expect(change).toHaveBeenCalledOnce();
  answers[0]!();
  await vi.waitFor(() => expect(change.mock.calls).toEqual(asked.map((value) => [value])));
});

test('two quick picks on a slow machine are two orders, and the last one stays', async () => {
  const value = ref(1);
  const change = vi.fn(async (level: unknown) => {
    // The machine takes 100 ms, and the second pick comes after 50 ms, in the middle of the first
    // order.
    await new Promise((resolve) => setTimeout(resolve, 100));
    value.value = Number(level);
  });
  const options = [1, 2, 3].map((level) => ({ value: level, name: String(level) }));
  show(() => [
    WidgetBuilder.RadioGroup({ labelProps: { title: 'Level' }, value: value.value, options, change }),
  ]);
  const radios = findAll('[role="radio"]');
  radios[1]!.click();
  await vi.advanceTimersByTimeAsync(50);
  radios[2]!.click();
  await vi.advanceTimersByTimeAsync(1000);
  // The first answer sets the value to 2 while 3 is already chosen. If that were taken for a new
  // choice, more orders would follow within the 1000 ms.
  expect(change.mock.calls).toEqual([[2], [3]]);
  expect(radios.map((radio) => radio.ariaChecked)).toEqual(['false', 'false', 'true']);
});

test('a gear that was chosen by mistake can be taken back before a slow purifier has answered', async () => {
  const value = ref('3');
  // The callback gets the whole step, while the displayed value is only its id.
  const change = vi.fn(async ({ id }: { id: string }) => {
    await new Promise((resolve) => setTimeout(resolve, 100));
    value.value = id;
  });
  const range = ['0', '1', '2', '3'].map((id) => ({ id, label: id }));
  show(() => [WidgetBuilder.Gear({ labelProps: { title: 'Fan' }, value: value.value, range, change })]);
  const dot = find('.ovd-gear__dot');
  // From 3 down to 2, and back to 3 before 2 has been answered.
  for (const key of ['ArrowLeft', 'ArrowRight']) {
    dot.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    await vi.advanceTimersByTimeAsync(50);
  }
  await vi.advanceTimersByTimeAsync(1000);
  // The second choice equals the value that the machine still reports, but it must be sent, as the
  // order for 2 is under way.
  expect(change.mock.calls.map(([{ id }]) => id)).toEqual(['2', '3']);
  expect(dot.ariaValueText).toBe('3');
});

test('a text that may not be empty is never reported so', async () => {
  const update = vi.fn();
  const settings = {
    labelProps: { title: 'Name' },
    value: 'abc',
    allowEmpty: false,
    debounceTime: 500,
    update,
  };
  show(() => [WidgetBuilder.Input(settings)]);
  const field = find<HTMLInputElement>('input');
  field.focus();
  field.value = '';
  field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  await vi.advanceTimersByTimeAsync(100);
  // The field is left 100 ms after it was emptied, well before the 500 ms of `debounceTime` are
  // over.
  field.blur();
  await vi.advanceTimersByTimeAsync(500);
  // Joins the displayed text with all reported ones: the old text is back, and it was reported
  // exactly once.
  expect([field.value, ...update.mock.calls.flat()]).toEqual(['abc', 'abc']);
});

test('a slider’s number keyboard stands at its box', () => {
  // Replaces the keyboard, so only the options it would be opened with are checked.
  const open = vi.spyOn(extUi, 'showNumberKeyboard').mockReturnValue(undefined);
  show(() => [WidgetBuilder.Slider({ labelProps: { title: 'Light level' }, value: 40, min: 0, max: 100 })]);
  const box = find('.ovd-slider__number');
  box.click();
  const [{ targetEle }] = open.mock.lastCall as [{ targetEle: string }];
  // The title contains a blank, and the selector must still be valid and lead to this very box.
  expect(document.querySelector(targetEle)).toBe(box);
});

test('a range of which nothing is known is asked for both ends, and reported only whole', () => {
  const open = vi.spyOn(extUi, 'showNumberKeyboard').mockReturnValue(undefined);
  const change = vi.fn();
  const settings = { labelProps: { title: 'Area' }, value: null, range: true, min: 0, max: 100, change };
  show(() => [WidgetBuilder.Slider(settings)]);
  find('.ovd-slider__number').click();
  const [{ inputs, confirmCallback }] = open.mock.lastCall as [FloatingKeyboardOptions];
  expect(inputs).toHaveLength(2);
  // One end alone is no range, so this must not be reported.
  confirmCallback!([{ value: 80 }]);
  // The ends are entered in the wrong order, 80 and 20, and are reported as 20 and 80.
  confirmCallback!([{ value: 80 }, { value: 20 }]);
  expect(change.mock.calls).toEqual([[[20, 80]]]);
});
