import { h, resolveComponent, type VNode } from 'vue';
import { clampNumber } from '@/ui/input/numbers';
import type { Choice } from './widget-props';

/** How a widget differs that is a label and one control of the kit. */
export interface ControlRow {
  /** Of the row's own block; none for a plain one. */
  root?: string;
  control: string;
  /** The control's property for the row's `value`. */
  valueProp: string;
  toValue?: (value: unknown) => unknown;
  /** The row's callbacks by the control's events. */
  events: Readonly<Record<string, string>>;
  defaults?: Readonly<Record<string, unknown>>;
  controlClass?: (settings: Record<string, unknown>) => unknown;
  /** Until the machine has answered, the control shows what its user wants, and that it is no more than this. */
  showsWish?: boolean;
  /** The row takes `value` once and then follows its user. */
  keepsOwnValue?: boolean;
  /** The control stands below the label, which may be missing, in a block of this class. */
  below?: string;
  /** What the control holds for each of `options`. */
  option?: (choice: Choice) => VNode;
}

/** The kit's menus show a list of values. */
const asList = (value: unknown) => (value === undefined || value === null ? [] : [value].flat());

const menuEvents = { change: 'change', focus: 'focus', blur: 'blur' };

export const controlRows = {
  Switch: {
    root: 'ovd-form-switch',
    control: 'ovd-switch',
    valueProp: 'modelValue',
    toValue: Boolean,
    events: { change: 'change', click: 'click' },
    showsWish: true,
    controlClass: ({ reverse }) => ['switch-content', { 'switch-reverse': reverse }],
  },
  RadioGroup: {
    root: 'ovd-form-radio-group',
    control: 'ovd-radio-group',
    valueProp: 'modelValue',
    // The kit's `change` also comes with a new value of the machine: answered with an order, two picks would never end.
    events: { 'update:modelValue': 'change' },
    showsWish: true,
    controlClass: ({ justify = 'flex-end' }) => justify,
    option: ({ value, name, ...settings }) =>
      h(resolveComponent('ovd-radio'), { size: 'medium', ...settings, name: value }, () => name),
  },
  CheckboxGroup: {
    control: 'ovd-checkbox-group',
    valueProp: 'modelValue',
    events: { change: 'change' },
    keepsOwnValue: true,
    option: ({ value, name, ...settings }) =>
      h(
        resolveComponent('ovd-checkbox'),
        { class: 'checkbox', iconSize: '18px', ...settings, name: value },
        () => name,
      ),
  },
  SelectPad: {
    root: 'ovd-form-select-pad',
    control: 'ovd-select',
    valueProp: 'modelValue',
    toValue: asList,
    events: menuEvents,
    below: 'select-wrapper',
  },
  CascaderPad: {
    root: 'ovd-form-cascader-pad',
    control: 'ovd-cascader',
    valueProp: 'modelValue',
    toValue: asList,
    events: menuEvents,
    below: 'cascader-wrapper',
  },
  Gear: {
    root: 'ovd-form-gear',
    control: 'ovd-gear',
    valueProp: 'modelValue',
    toValue: String,
    events: { change: 'change' },
    defaults: { draggable: false },
    below: 'gear-wrapper',
  },
  Progress: {
    root: 'ovd-form-progress',
    control: 'ovd-progress',
    valueProp: 'percentage',
    toValue: (value) => clampNumber(Number(value) || 0, { min: 0, max: 100 }),
    events: {},
    defaults: { showPivot: true, strokeWidth: 3 },
    below: 'progress-wrapper',
  },
} as const satisfies Record<string, ControlRow>;
