import type { Component, MaybeRef } from 'vue';
import type { Numeric } from '@/ui/foundation/units';
import type { DialogOptions } from '@/ui/layers/dialog/dialog-props';

// What the rows of a settings page are described with. Texts may be message keys; everything else that a
// row's control knows (`size`, `disabled`, `type`, ...) can be given too.

/** A row as the pages render it. */
export interface WidgetRecord {
  cmp: Component;
  props: CommonWidgetProps & Record<string, unknown>;
}

/** Of every widget. */
export interface CommonWidgetProps {
  /** Tells the widget from others of its kind; the title does where there is one. */
  id?: string;
  /** The widget is made anew with every list. */
  disabledCache?: boolean;
  /** Set by the builder. */
  componentName?: string;
  hidden?: MaybeRef<boolean>;
  showDivider?: boolean;
  labelProps?: LabelProps;
}

export interface LabelIcon {
  name?: string;
  /** With one the icon follows the value, without one the title. */
  position?: string;
  class?: string;
  size?: Numeric;
  click?: () => unknown;
  testid?: string;
}

/** Shown in a dialog, for which further options can be given. */
export interface LabelTips extends DialogOptions {
  click?: () => unknown;
}

export interface LabelProps {
  /** Catalogue texts only: they may bring markup. */
  title?: Numeric;
  value?: Numeric | null;
  /** A second line under the title. */
  labelTips?: Numeric;
  /** Catalogue texts only: they may bring markup. */
  bottomTips?: string;
  tips?: LabelTips;
  icon?: LabelIcon;
  showRedDot?: boolean;
  arrow?: boolean;
  /** Of a row with an arrow; without it the row opens `href`. */
  click?: () => unknown;
  href?: string;
  fontSize?: Numeric;
  fontWeight?: Numeric;
  className?: string;
  testid?: string;
}

export interface SpaceProps {
  direction?: 'horizontal' | 'vertical';
  size?: Numeric;
  justify?: string;
  fill?: boolean;
}

export interface GroupProps extends CommonWidgetProps {
  /** The children stand beside the title and not below it. */
  showLabelContent?: boolean;
  spaceProps?: SpaceProps;
  isChildrenFill?: boolean;
  title?: string;
}

export interface TextProps extends CommonWidgetProps {
  content?: string;
  link?: string;
  url?: string;
  click?: () => unknown;
  direction?: string;
  minHeight?: string | boolean;
}

interface ButtonAction {
  value?: string;
  click?: () => unknown;
  /** With `href` a tap opens that page and nothing else. */
  link?: boolean;
  href?: string;
  loading?: boolean;
  disabled?: boolean;
  type?: string;
  size?: string;
  testid?: string;
}

export interface ButtonProps extends CommonWidgetProps, ButtonAction {
  cellStyle?: string;
  /** Whoever stops a machine taps again and again, and means each tap. */
  isStop?: boolean;
}

export interface ButtonOption extends ButtonAction {
  id?: string;
  hidden?: boolean;
}

export interface ButtonGroupProps extends CommonWidgetProps {
  options?: ButtonOption[];
  spaceProps?: SpaceProps;
}

/** A row around one control of the kit, whose further properties can be given too. */
export interface ControlProps<V = unknown, C = V> extends CommonWidgetProps {
  value?: V;
  /** The row shows `value`: it only asks for the change. */
  change?: (value: C) => unknown;
  disabled?: boolean;
  size?: string;
  testid?: string;
}

export interface SwitchProps extends ControlProps<boolean | undefined, boolean> {
  click?: () => unknown;
  reverse?: boolean;
}

export interface Choice {
  value: unknown;
  name?: string;
  disabled?: boolean;
}

export interface ChoiceGroupProps extends ControlProps {
  options?: Choice[];
  direction?: string;
  iconSize?: Numeric;
  justify?: string;
}

export interface MenuProps extends ControlProps {
  options?: { label?: string; value?: unknown; [field: string]: unknown }[];
  focus?: () => unknown;
  blur?: () => unknown;
}

interface GearStep {
  id: string;
  label?: string;
  isHide?: boolean;
}

export interface GearProps extends ControlProps<Numeric, GearStep> {
  range: GearStep[];
}

export interface ProgressProps extends ControlProps<number> {
  type?: string;
  showPivot?: boolean;
  showTitle?: boolean;
  title?: string;
  color?: string;
  textColor?: string;
}

export interface PickerProps extends CommonWidgetProps {
  value?: Numeric;
  columns?: { value: Numeric; text: string }[];
  confirm?: (value: Numeric) => unknown;
  /** Whether the caller wants it shown. */
  outShowPicker?: MaybeRef<boolean>;
  onUpdateShowPicker?: (isShown: boolean) => unknown;
  disabled?: boolean;
  minHeight?: string;
  title?: string;
  loading?: boolean;
  readonly?: boolean;
  showToolbar?: boolean;
  testid?: string;
}

export interface AccessoryInfoProps extends CommonWidgetProps {
  name?: string;
  cover?: string;
  /** Of the accessory's connection; "success" counts as connected. */
  connectedStatus?: string;
  click?: () => unknown;
}

export interface CollapseEntry {
  name?: Numeric;
  title?: string;
  value?: Numeric;
  tips?: LabelTips & { iconName?: string; iconSize?: Numeric };
  showWarningIcon?: boolean;
  children?: WidgetRecord[];
  disabled?: boolean;
  readonly?: boolean;
  titleClass?: unknown;
  valueClass?: unknown;
}

export interface CollapseProps extends CommonWidgetProps {
  collapseItem?: CollapseEntry[];
  /** Read once. */
  activeName?: Numeric | Numeric[];
  accordion?: boolean;
  change?: (value: Numeric | Numeric[]) => unknown;
}

export interface InputProps extends CommonWidgetProps {
  value?: string;
  /** Taken once, like the `change` of a slider: it must reach the device through what stays valid. */
  update?: (text: string) => unknown;
  /** In ms. */
  debounceTime?: number;
  /** False: a field that is left empty shows its value again. */
  allowEmpty?: boolean;
  blur?: (text: string) => unknown;
  clear?: () => unknown;
  direction?: string;
  type?: string;
  disabled?: boolean;
  size?: string;
  maxlength?: Numeric;
  placeholder?: string;
  clearable?: boolean;
  formatter?: (text: string) => string;
  testid?: string;
}

/** The number is stored; rows show it `scale` times as large. */
interface NumberRowProps extends CommonWidgetProps {
  min?: number;
  max?: number;
  scale?: number;
  fractionDigits?: number;
  /** Both are added to the title. */
  prefix?: string;
  suffix?: string;
  disabled?: boolean;
  testid?: string;
}

export interface NumberProps extends NumberRowProps {
  value?: number | null;
  change?: (value: number | null) => unknown;
  /** False: an empty entry changes nothing. */
  allowNull?: boolean;
  width?: Numeric;
  bgcolor?: string;
  border?: boolean;
  size?: string;
  clickRightIcon?: () => unknown;
  placeholder?: string;
  inputAlign?: string;
  leftIcon?: string;
  rightIcon?: string;
}

export interface SliderProps extends NumberRowProps {
  value?: number | [number, number] | null;
  /** Two knobs, and a pair as value. */
  range?: boolean;
  min: number;
  max: number;
  step?: number;
  /** Decimals to which `value` is rounded. */
  digits?: number;
  /** A promise that it returns is waited for, and then `value` shows again. */
  change?: (value: number | [number, number]) => unknown;
  update?: (value: number | [number, number]) => unknown;
  debounceTime?: number;
  /** The device is working: nothing can be moved, and a tap says why. */
  isProcessing?: boolean;
  customId?: string;
  className?: string;
  showRightNumberArea?: boolean;
}

/** A stored length in millimetres, shown in the user's own unit. */
export interface InputNumberPadProps extends CommonWidgetProps {
  value?: number | null;
  handler?: (value: number | null) => unknown;
  min?: number;
  max?: number;
  allowEmpty?: boolean;
  disabled?: boolean;
  numberKeyboardId?: string;
  icon?: string;
  iconSize?: Numeric;
  rightIconClick?: () => unknown;
  /** As `getUnitData` of the application's utilities tells it; millimetres without one. */
  unit?: { current: string; scale: number; fractionDigits: number };
}
