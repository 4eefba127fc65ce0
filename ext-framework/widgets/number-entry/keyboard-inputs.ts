import type { Component } from 'vue';

/** One value that a keyboard asks for. */
export interface KeyboardInput {
  id?: string;
  value?: number | string | null;
}

/** A field of the phone's sheet. */
export interface SheetInput extends KeyboardInput {
  type: 'number' | 'component';
  /** Properties and listeners of the field, or of `cmp`. */
  attrs?: SheetFieldAttrs;
  /** For the keyboard while this field is focused. */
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
  /** The allowed range stands beside the fields. */
  showValRange?: boolean;
  unit?: string;
  valueWidth?: string;
  keyboardAttrs?: { extraKey?: string | string[] };
  onChange?: (value: number | null) => void;
  [name: string]: unknown;
}

/** Options of the pad's keyboard, which floats beside what asks for a number. */
export interface FloatingKeyboardOptions {
  /** Selector of the element that the keyboard stands at. */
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
