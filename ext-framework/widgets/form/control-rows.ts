import { h, resolveComponent, type VNode } from 'vue';
import { clampNumber } from '@/ui/input/numbers';
import type { Choice, GearStep } from './widget-props';

/** The differences between the widgets that consist of a label and one control of the kit. */
export interface ControlRow {
  /** The class of the element around the row. None if undefined. */
  root?: string;
  control: string;
  /** The control's property that gets the row's `value`. */
  valueProp: string;
  toValue?: (value: unknown) => unknown;
  /** The row's callbacks, by the events of the control. */
  events: Readonly<Record<string, string>>;
  defaults?: Readonly<Record<string, unknown>>;
  controlClass?: (settings: Record<string, unknown>) => unknown;
  /** Until the machine has answered, the control shows what the user has chosen, marked as not confirmed. */
  showsWish?: boolean;
  /** The row reads `value` only once. After that it keeps what the user has chosen. */
  keepsOwnValue?: boolean;
  /** The control is below the label, in an element of this class. The label may be missing. */
  below?: string;
  /** Renders one of the `options` in the control. */
  option?: (choice: Choice) => VNode;
}

/** The kit's menus need a list of values. */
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
    // The kit's `change` event is also sent for new values from the machine. If each of them caused an order, two quick
    // choices would alternate for ever.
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
    // What the user has chosen is a whole step.
    toValue: (value) => String((value as GearStep | undefined)?.id ?? value),
    events: { change: 'change' },
    showsWish: true,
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
