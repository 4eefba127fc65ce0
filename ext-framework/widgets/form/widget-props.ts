import type { Component, MaybeRef } from 'vue';
import type { Numeric } from '@/ui/foundation/units';
import type { DialogOptions } from '@/ui/layers/dialog/dialog-props';

// The properties that describe the rows of a settings page. Texts may be message keys. All other properties of the row's
// control (`size`, `disabled`, `type`, ...) can be given, too.

/** A row as the pages render it. */
export interface WidgetRecord {
  cmp: Component;
  props: CommonWidgetProps & Record<string, unknown>;
}

/** Properties that every widget has. */
export interface CommonWidgetProps {
  /** Identifies the widget among others of its kind. Only needed without a title. */
  id?: string;
  /** Creates a new component for every list. */
  disabledCache?: boolean;
  /** Set by the builder. */
  componentName?: string;
  hidden?: MaybeRef<boolean>;
  showDivider?: boolean;
  labelProps?: LabelProps;
}

export interface LabelIcon {
  name?: string;
  /** If set, the icon is after the value, otherwise after the title. */
  position?: string;
  class?: string;
  size?: Numeric;
  click?: () => unknown;
  testid?: string;
}

/** Texts for a dialog. All options of the dialog can be given, too. */
export interface LabelTips extends DialogOptions {
  click?: () => unknown;
}

export interface LabelProps {
  /** Only texts of the catalogue, as they may contain HTML. */
  title?: Numeric;
  value?: Numeric | null;
  /** A second line under the title. */
  labelTips?: Numeric;
  /** Only texts of the catalogue, as they may contain HTML. */
  bottomTips?: string;
  tips?: LabelTips;
  icon?: LabelIcon;
  showRedDot?: boolean;
  arrow?: boolean;
  /** Called for a tap on the row, which then has an arrow. Without it the row opens `href`. */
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
  /** The children are shown beside the title, not below it. */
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
  /** With `href`, a tap only opens that page. */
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
  /** The button stops a machine. Every tap counts then, even if the user taps several times. */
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

/** The properties of a row around one control of the kit. Those of the control can be given, too. */
export interface ControlProps<V = unknown, C = V> extends CommonWidgetProps {
  value?: V;
  /** Called when the user wants another value. The row goes on showing `value`. */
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

export interface GearStep {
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
  /** Whether the caller shows the picker. */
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
  /** The state of the accessory's connection. "success" means connected. */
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
  /** Only read once. */
  activeName?: Numeric | Numeric[];
  accordion?: boolean;
  change?: (value: Numeric | Numeric[]) => unknown;
}

export interface InputProps extends CommonWidgetProps {
  value?: string;
  /** Only read once, like the `change` of a slider. So the callback must not use values that may become outdated. */
  update?: (text: string) => unknown;
  /** In ms. */
  debounceTime?: number;
  /** If false, a field that is left empty shows its value again. */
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

/** `value` is the stored number. The row shows it multiplied by `scale`. */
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
  /** If false, an empty entry changes nothing. */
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
  /** The slider has two knobs, and its value is a pair. */
  range?: boolean;
  min: number;
  max: number;
  step?: number;
  /** The number of decimals to which `value` is rounded. */
  digits?: number;
  /** If this returns a promise, the row waits for it, and then shows `value` again. */
  change?: (value: number | [number, number]) => unknown;
  update?: (value: number | [number, number]) => unknown;
  debounceTime?: number;
  /** The machine is working. The slider can't be moved, and a tap tells the user why. */
  isProcessing?: boolean;
  customId?: string;
  className?: string;
  showRightNumberArea?: boolean;
}

/** For a length that is stored in millimetres, and shown in the user's own unit. */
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
  /** The result of the application's `getUnitData`. By default millimetres. */
  unit?: { current: string; scale: number; fractionDigits: number };
}
