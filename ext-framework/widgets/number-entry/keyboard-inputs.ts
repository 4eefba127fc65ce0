import type { Component } from 'vue';

/** A value that a keyboard asks for. */
export interface KeyboardInput {
  id?: string;
  value?: number | string | null;
}

/** A field of the phone's sheet. */
export interface SheetInput extends KeyboardInput {
  type: 'number' | 'component';
  /** Properties and listeners of the field, or of `cmp`. */
  attrs?: SheetFieldAttrs;
  /** Settings of the keyboard while this field has the focus. */
  keyboardAttrs?: Record<string, unknown>;
  cmp?: Component;
}

export interface SheetFieldAttrs {
  min?: number;
  max?: number;
  scale?: number;
  fractionDigits?: number;
  allowNull?: boolean;
  disabled?: boolean;
  /** Shows the allowed range beside the fields. */
  showValRange?: boolean;
  unit?: string;
  valueWidth?: string;
  keyboardAttrs?: { extraKey?: string | string[] };
  onChange?: (value: number | null) => void;
  [name: string]: unknown;
}

/** Options of the pad's keyboard, which floats beside the element that asks for a number. */
export interface FloatingKeyboardOptions {
  /** The selector of the element beside which the keyboard is shown. */
  targetEle?: string;
  /** One value, or both ends of a range. */
  inputs?: KeyboardInput[];
  focusedIndex?: number;
  showMinus?: boolean;
  fractionDigits?: number;
  customStyle?: string | Record<string, string>;
  confirmCallback?: (inputs: KeyboardInput[]) => void;
  closeCallback?: () => void;
}
