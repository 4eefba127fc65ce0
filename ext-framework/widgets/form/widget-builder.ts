/*
 * Turns the properties that a page gives for a row into a widget record. Each static method fixes
 * a kind and hands over to `build`, which names the component, settles the id and passes the
 * matching registry entry to `createWidget`. Kinds that hold several parts also supply the joined
 * ids or names of these parts, from which an id is made when there is no title.
 */
import { createWidget, type WidgetDescription } from './create-widget';
import type {
  AccessoryInfoProps,
  ButtonGroupProps,
  ButtonProps,
  ChoiceGroupProps,
  CollapseProps,
  CommonWidgetProps,
  GearProps,
  GroupProps,
  InputNumberPadProps,
  InputProps,
  LabelProps,
  MenuProps,
  NumberProps,
  PickerProps,
  ProgressProps,
  SliderProps,
  SwitchProps,
  TextProps,
  WidgetRecord,
} from './widget-props';
import { type WidgetKind, widgetRegistry } from './widget-registry';

/** Identifies a widget without a title by its content. */
const joined = (parts: (string | number | undefined)[] = []) => parts.join('+');

/**
 * Writes `componentName` and, where needed, `id` into the caller's own object, so each widget
 * needs an object of its own.
 */
function build(kind: WidgetKind, props: object, parts?: string, children?: WidgetRecord[]): WidgetRecord {
  const description = props as WidgetDescription;
  description.componentName = kind;
  if (parts !== undefined && !description.disabledCache) {
    // A given id wins, then the title, then the parts: options with the ids `a` and `b` and no
    // title give `a+b`.
    description.id ||= String(description.labelProps?.title || parts);
  }
  // The copy keeps `nested` out of the caller's object.
  const own = children ? { ...description, nested: true } : description;
  return createWidget(widgetRegistry[kind], own, children);
}

const builderOf =
  <P extends object>(kind: WidgetKind) =>
  (props: P): WidgetRecord =>
    build(kind, props);

/** Describes the rows of a settings page, one method for each kind of widget. */
// biome-ignore lint/complexity/noStaticOnlyClass: extensions use it as a class
export class WidgetBuilder {
  static Label = builderOf<LabelProps & CommonWidgetProps>('Label');
  static Text = builderOf<TextProps>('Text');
  static Switch = builderOf<SwitchProps>('Switch');
  static Button = builderOf<ButtonProps>('Button');
  static InputNumber = builderOf<NumberProps>('InputNumber');
  static Input = builderOf<InputProps>('Input');
  static Picker = builderOf<PickerProps>('Picker');
  static RadioGroup = builderOf<ChoiceGroupProps>('RadioGroup');
  static Slider = builderOf<SliderProps>('Slider');
  static SelectPad = builderOf<MenuProps>('SelectPad');
  static InputNumberPad = builderOf<InputNumberPadProps>('InputNumberPad');
  static CascaderPad = builderOf<MenuProps>('CascaderPad');
  static Gear = builderOf<GearProps>('Gear');
  static Progress = builderOf<ProgressProps>('Progress');
  static AccessoryInfo = builderOf<AccessoryInfoProps>('AccessoryInfo');

  static Group(props: GroupProps, children: WidgetRecord[]): WidgetRecord {
    // The children are finished records by now, so their ids can be read. A child without one
    // leaves an empty place between the plus signs.
    return build('Group', props, joined(children.map((child) => child.props.id)), children);
  }
  static ButtonGroup(props: ButtonGroupProps): WidgetRecord {
    return build('ButtonGroup', props, joined(props.options?.map(({ id }) => id)));
  }
  static CheckboxGroup(props: ChoiceGroupProps): WidgetRecord {
    return build('CheckboxGroup', props, joined(props.options?.map(({ name }) => name)));
  }
  static Collapse(props: CollapseProps): WidgetRecord {
    return build('Collapse', props, joined(props.collapseItem?.map(({ name }) => name)));
  }
}
