/*
 * Mounts radios, checkboxes, switches, selects, cascaders, cells and collapses and checks what
 * they emit and show in a browser. Where a test passes only a mock as listener, nobody writes the
 * value back, so the component keeps the value it was given and the calls show what it asked for.
 * Menus that open, close or find their place need some time, so their state is awaited with
 * `vi.waitFor`.
 */
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { h, nextTick, reactive } from 'vue';
import Dialog from '../layers/dialog/Dialog.vue';
import Popup from '../layers/popup/Popup.vue';
import { mountForTest } from '../mount-for-test';
import Cascader from './cascader/Cascader.vue';
import Cell from './cell/Cell.vue';
import { Checkbox, Radio, RadioButton } from './choices';
import Collapse from './collapse/Collapse.vue';
import CollapseItem from './collapse/CollapseItem.vue';
import RadioGroup from './radio-group/RadioGroup.vue';
import Select from './select/Select.vue';
import Switch from './switch/Switch.vue';

const radios = (props: Record<string, unknown> = {}) =>
  ['a', 'b'].map((name) => h(Radio, { name, ...props }, () => name));

// A row holds the props of the group, the text of the radio to tap and the value that the group
// should emit.
test.each([
  ['single', { modelValue: 'a' }, 'a', 'a'],
  ['that can be cleared', { modelValue: 'a', allowDeselect: true }, 'a', null],
  ['multiple', { modelValue: ['a'], multiSelect: true }, 'b', ['a', 'b']],
  ['multiple, taken away', { modelValue: ['a'], multiSelect: true }, 'a', []],
  ['multiple without a list', { modelValue: 'a', multiSelect: true }, 'b', ['b']],
  ['disabled', { modelValue: 'a', disabled: true }, 'b', undefined],
])('choice %s', (_, props, tapped, expected) => {
  const update = vi.fn();
  const click = vi.fn();
  const page = mountForTest(RadioGroup, { ...props, 'onUpdate:modelValue': update }, () =>
    radios({ onClick: click }),
  );
  const radio = [...page.container.querySelectorAll<HTMLElement>('.ovd-radio')].find(
    (element) => element.textContent === tapped,
  );
  radio!.click();
  // Here undefined means that nothing is emitted. Null is different: it is the value that a group
  // emits when its choice is cleared.
  expect(update.mock.calls).toEqual(expected === undefined ? [] : [[expected]]);
  // The click is passed on in every row, also when the group is disabled and no value follows from
  // it.
  expect(click).toHaveBeenCalledOnce();
  page.unmount();
});

test('a group reports every change of its value and can choose all its radios', async () => {
  const change = vi.fn();
  const props = reactive<Record<string, unknown>>({ modelValue: [], multiSelect: true, onChange: change });
  let group: InstanceType<typeof RadioGroup>;
  const page = mountForTest({
    render: () =>
      h(RadioGroup, { ...props, ref: (it) => (group = it as typeof group) }, () => [
        ...radios(),
        h(RadioButton),
      ]),
  });
  // Writes the value back as `v-model` would. The render function spreads all the props, so this
  // added key renders the group again, and the tick below lets the listener reach it before
  // `selectAll` runs.
  props['onUpdate:modelValue'] = (value: unknown) => (props.modelValue = value);
  await nextTick();
  group!.selectAll();
  await nextTick();
  // The radio button has no name and isn't part of the value, which holds just the two named
  // radios.
  expect(change).toHaveBeenCalledWith(['a', 'b']);
  page.unmount();
});

test('a checkbox whose label is disabled follows its icon and the keyboard only', async () => {
  const update = vi.fn();
  const props = { modelValue: false, labelDisabled: true, 'onUpdate:modelValue': update };
  const page = mountForTest(Checkbox, props, () => 'Agree');
  page.find('.ovd-checkbox__label')!.click();
  expect(update).not.toHaveBeenCalled();
  page.find('.ovd-checkbox__icon')!.click();
  // The space bar goes to the focused element, so the checkbox needs the focus first.
  page.find('.ovd-checkbox')!.focus();
  await userEvent.keyboard(' ');
  // Both are true because `modelValue` stays false: the second toggle starts from the same value
  // as the first.
  expect(update.mock.calls).toEqual([[true], [true]]);
  page.unmount();
});

// The second entry holds the arguments of the one change, or undefined where none is emitted. A
// value that is neither the active nor the inactive one, such as `odd`, counts as off, so a tap
// asks for `on`.
test.each([
  [{ modelValue: 'on', activeValue: 'on', inactiveValue: 'off' }, ['off']],
  [{ modelValue: 'odd', activeValue: 'on', inactiveValue: 'off' }, ['on']],
  [{ modelValue: true, disabled: true }, undefined],
  [{ multiple: true }, undefined],
])('a switch with %j emits %j and stays as it is', (props, expected) => {
  const change = vi.fn();
  const page = mountForTest(Switch, { ...props, onChange: change });
  const element = page.find('[role=switch]')!;
  const before = element.className;
  element.click();
  expect(change.mock.calls).toEqual(expected ? [expected] : []);
  expect(element.className).toBe(before);
  page.unmount();
});

/**
 * The disabled b lies between enabled options, so a tap on it and a step of the keyboard over it
 * can both be tested.
 */
const OPTIONS = ['a', 'b', 'c', 'd'].map((value) => ({ value, label: value, disabled: value === 'b' }));

test('a select takes one enabled option, then closes without a further word', async () => {
  const events: unknown[] = [];
  // All events go into one list, which keeps their order across the different listeners. An event
  // without a value is stored as its bare name.
  const log = (name: string) => (value?: unknown) => events.push(value === undefined ? name : [name, value]);
  const page = mountForTest(Select, {
    options: OPTIONS,
    onFocus: log('focus'),
    onBlur: log('blur'),
    onChange: log('change'),
    'onUpdate:modelValue': log('update'),
  });
  const trigger = page.find('.ovd-select__select-trigger')!;
  expect(getComputedStyle(trigger).display).toBe('flex');
  const items = () => page.container.querySelectorAll<HTMLElement>('.ovd-select__menu-item');
  trigger.click();
  await nextTick();
  // Index 1 is the disabled b, whose tap must leave no trace. Index 2 is c, the one that gets
  // chosen.
  items()[1]!.click();
  items()[2]!.click();
  // The update carries a list of values, even for a single choice, while the change carries the
  // whole option. There is no blur after a choice.
  expect(events).toEqual(['focus', ['update', ['c']], ['change', OPTIONS[2]]]);
  await vi.waitFor(() => expect(items()).toHaveLength(0));
  expect(page.find('.ovd-select__option-value')!.textContent!.trim()).toBe('c');

  trigger.click();
  document.body.click();
  // The first three entries belong to the first round. Closing the menu by a tap outside does end
  // with a blur, unlike closing it by a choice.
  expect(events.slice(3)).toEqual(['focus', 'blur']);
  page.unmount();
});

test('a select near the bottom opens upwards, and the keyboard reaches its options', async () => {
  const change = vi.fn();
  const page = mountForTest(Select, { options: OPTIONS, onChange: change });
  // Pinned to the bottom of the window, the select has no room for its menu below.
  Object.assign(page.container.style, { position: 'fixed', bottom: '0', width: '20rem' });
  page.find('.ovd-select__select-trigger')!.focus();
  await userEvent.keyboard('{Enter}');
  await nextTick();
  const menu = page.find('.ovd-select__dropdown-menu')!;
  // The distance from the lower edge of the menu up to the select's top. It is positive only if
  // the menu lies entirely above.
  const gap = () =>
    page.find('.ovd-select')!.getBoundingClientRect().top - menu.getBoundingClientRect().bottom;
  await vi.waitFor(() => expect(gap()).toBeCloseTo(10));

  // Enter has opened the menu. From a, the first step skips the disabled b and lands on c, and the
  // second reaches d, which is `OPTIONS[3]`.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}');
  expect(change).toHaveBeenCalledWith(OPTIONS[3]);
  await vi.waitFor(() => expect(page.find('.ovd-select__dropdown-menu')).toBeNull());
  // The focus is back on the trigger once the menu is gone, so the keyboard can go on from there.
  expect(document.activeElement).toBe(page.find('.ovd-select__select-trigger'));
  page.unmount();
});

test('a cascader keeps its choice until a new one is complete', async () => {
  // The first two options need a second step. The last has an empty list of children and is
  // complete as soon as it is tapped.
  const options = [
    { value: 1, label: 'Wood', children: [{ value: 11, label: 'Cut' }] },
    { value: 2, label: 'Felt', children: [{ value: 21, label: 'Mark' }] },
    { value: 3, label: 'None', children: [] },
  ];
  const update = vi.fn();
  const page = mountForTest(Cascader, { options, placeholder: '-', 'onUpdate:modelValue': update });
  const text = () => page.find('.ovd-cascader__option-value')!.textContent!.trim();
  const tap = async (selector: string, index = 0) => {
    page.container.querySelectorAll<HTMLElement>(selector)[index]!.click();
    await nextTick();
  };
  const open = async () => {
    // The menu of the round before has to be gone first, or the next tap could find its items
    // instead of new ones.
    await vi.waitFor(() => expect(page.find('.ovd-cascader__dropdown-menu')).toBeNull());
    await tap('.ovd-cascader__select-trigger');
  };
  await open();
  await tap('.ovd-cascader__menu-item', 1);
  // Felt is only the first half of a path, so the placeholder still shows.
  expect(text()).toBe('-');
  const row = page.container.querySelectorAll<HTMLElement>('.ovd-cascader__menu-item')[1]!;
  await vi.waitFor(() => {
    const second = page.find('.ovd-cascader__submenu-list')!.getBoundingClientRect();
    // The second list starts 8px below the top of the row it belongs to, and the next check keeps
    // it within the window.
    expect(second.top - row.getBoundingClientRect().top).toBe(8);
    expect(second.right).toBeLessThan(window.innerWidth);
  });
  await tap('.ovd-cascader__submenu-item');
  expect(text()).toBe('Felt / Mark');

  await open();
  await tap('.ovd-cascader__menu-item', 0);
  // Leaves the menu with Wood tapped but nothing below it chosen, which must not touch the earlier
  // choice.
  document.body.click();
  await nextTick();
  expect(text()).toBe('Felt / Mark');

  await open();
  await tap('.ovd-cascader__menu-item', 2);
  expect(text()).toBe('None');
  // Each update is the full path of values. The abandoned round in between adds none, so two calls
  // remain for three openings.
  expect(update.mock.calls).toEqual([[[2, 21]], [[3]]]);
  page.unmount();
});

test.each([
  ['a popup', Popup],
  ['a dialog', Dialog],
])('the menu of a select in %s is cut off nowhere', async (_, layer) => {
  const page = mountForTest(layer, { show: true }, () => h(Select, { options: OPTIONS }));
  const select = await vi.waitUntil(() => page.find('.ovd-select__select-trigger'));
  select.click();
  await vi.waitFor(() => {
    const rows = [...page.container.querySelectorAll('.ovd-select__menu-item')];
    const atTheirPlace = rows.map((row) => {
      const { x, y, width, height } = row.getBoundingClientRect();
      // Asks which element is drawn at the middle of the row. If a layer cuts the row off or
      // covers it, another element or none is found. `closest` is needed because the point may hit
      // something inside the row.
      return document.elementFromPoint(x + width / 2, y + height / 2)?.closest('.ovd-select__menu-item');
    });
    // Without this, a menu that isn't there yet would pass, as two empty lists are equal.
    expect(rows).toHaveLength(4);
    expect(atTheirPlace).toEqual(rows);
  });
  page.unmount();
});

test('the title of a cell stands beside its value, however long that is', () => {
  const page = mountForTest(Cell, { title: 'Serial number', value: 'LR360-0001 '.repeat(20) });
  page.container.style.width = '20rem';
  // A range measures the text as it is drawn, whereas the box of the element could be wider or
  // narrower than its text.
  const range = document.createRange();
  range.selectNodeContents(page.find('.ovd-cell__title-self')!);
  const value = page.find('.ovd-cell__value')!.getBoundingClientRect();
  expect(range.getBoundingClientRect().right).toBeLessThanOrEqual(value.left);
  page.unmount();
});

test('a cell is no button while a finger is on the icon behind its title', async () => {
  const page = mountForTest(
    Cell,
    { isLink: true, arrowDirection: 'down' },
    {
      title: () => ['Air assist', h('i', { class: 'ovd-icon' })],
    },
  );
  const role = () => page.find('.ovd-cell')!.getAttribute('role');
  const press = async (selector: string, type: string) => {
    // The event has to bubble, since it is sent to a part inside the cell while the role is read
    // from the cell itself.
    page.find(selector)!.dispatchEvent(new MouseEvent(type, { bubbles: true }));
    await nextTick();
  };
  expect(page.find('.ovd-cell__right-icon')!.className).toContain('ovd-icon-arrow-down');
  await press('.ovd-cell__title-self', 'mousedown');
  expect(role()).toBe('button');
  await press('.ovd-cell__title-self .ovd-icon', 'mousedown');
  expect(role()).toBeNull();
  await press('.ovd-cell__title-self .ovd-icon', 'mouseup');
  expect(role()).toBe('button');
  page.unmount();
});

test('a collapse opens its items, an accordion one at a time', async () => {
  const change = vi.fn();
  const page = mountForTest(Collapse, { accordion: true, onChange: change }, () =>
    ['a', 'b', 'c'].map((name) => h(CollapseItem, { name, title: name, readonly: name === 'c' }, () => name)),
  );
  const titles = page.container.querySelectorAll<HTMLElement>('.ovd-collapse-item__title');
  // The first tap opens a, the second opens b in its place, the third does nothing because c is
  // readonly, and the last closes b. That gives a, b and the empty name.
  for (const index of [0, 1, 2, 1]) titles[index]!.click();
  expect(change.mock.calls).toEqual([['a'], ['b'], ['']]);
  page.unmount();
});
