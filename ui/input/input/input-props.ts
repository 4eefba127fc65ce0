/*
 * Defines the props that input fields have in common, as a Vue props object to be spread into or
 * passed to a component's definition.
 */
import type { PropType } from 'vue';
import type { Numeric } from '../../foundation/units';

/** If not set, the form around it may decide. */
const flag = { type: Boolean as PropType<boolean | null>, default: null };

/**
 * The props that use flag are null when left out, whereas Vue turns a missing plain Boolean prop,
 * such as clearable, into false. Code that reads a flag must therefore tell null, meaning
 * undecided, from an explicit false.
 */
export const inputSharedProps = {
  id: String,
  name: String,
  leftIcon: String,
  rightIcon: String,
  inputAlign: String as PropType<'left' | 'center' | 'right'>,
  placeholder: String,
  autocomplete: String,
  autocapitalize: String,
  autocorrect: String,
  errorMessage: String,
  enterkeyhint: String as PropType<'enter' | 'done' | 'go' | 'next' | 'previous' | 'search' | 'send'>,
  inputmode: String as PropType<'none' | 'text' | 'decimal' | 'numeric' | 'tel' | 'search' | 'email' | 'url'>,
  autofocus: Boolean,
  clearable: Boolean,
  maxlength: [Number, String] as PropType<Numeric>,
  max: Number,
  min: Number,
  formatter: Function as PropType<(text: string) => string>,
  clearIcon: { type: String, default: 'cancel' },
  modelValue: { type: [Number, String] as PropType<Numeric | null>, default: '' },
  clearTrigger: { type: String as PropType<'focus' | 'always'>, default: 'focus' },
  formatTrigger: { type: String as PropType<'onChange' | 'onBlur'>, default: 'onChange' },
  spellcheck: flag,
  error: flag,
  disabled: flag,
  readonly: flag,
};
