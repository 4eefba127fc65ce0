import { watch } from 'vue';
import { type LinkKey, linkChildren } from '../../foundation/relations';
import type { Numeric } from '../../foundation/units';
import { useFieldValue } from '../../input/input/field-value';

export interface ChoiceGroupSettings {
  modelValue?: unknown;
  multiSelect?: boolean;
  disabled?: boolean;
  iconSize?: Numeric;
  direction?: string;
  checkedColor?: string;
}

export interface ChoiceGroup {
  props: Readonly<ChoiceGroupSettings>;
  updateValue: (name: unknown) => void;
}

export const RADIO_GROUP: LinkKey<ChoiceGroup> = Symbol('radio-group');
export const CHECKBOX_GROUP: LinkKey<ChoiceGroup> = Symbol('checkbox-group');

/** The chosen names when several can be chosen. A value that isn't a list counts as empty. */
export function chosenNames(value: unknown): unknown[] {
  return Array.isArray(value) ? [...value] : [];
}

export function toggleName(value: unknown, name: unknown): unknown[] {
  const names = chosenNames(value);
  return names.includes(name) ? names.filter((other) => other !== name) : [...names, name];
}

/** Connects a group with its choices. `onChange` is called for every change of the value, also by the page. */
export function useChoiceGroup(
  key: LinkKey<ChoiceGroup>,
  group: ChoiceGroup,
  onChange: (value: unknown) => void,
) {
  watch(() => group.props.modelValue, onChange);
  useFieldValue(() => group.props.modelValue);
  return linkChildren(key, group);
}
