/*
 * Defines the three choice components. Radios and radio buttons use the same group key, so both
 * can stand in one group.
 */
import { CHECKBOX_GROUP, RADIO_GROUP } from './checker/choice-group';
import { defineChoice } from './checker/define-choice';

export const Radio = defineChoice({ shortName: 'radio', role: 'radio', groupKey: RADIO_GROUP });
export const RadioButton = defineChoice({
  shortName: 'radio-button',
  role: 'radio-button',
  groupKey: RADIO_GROUP,
});
export const Checkbox = defineChoice({ shortName: 'checkbox', role: 'checkbox', groupKey: CHECKBOX_GROUP });
