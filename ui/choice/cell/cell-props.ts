/*
 * Declares the props of a cell, together with the shape and the defaults of its tooltips.
 * `tooltipsOptions` may be given in part, while `DEFAULT_TIPS` is a complete set with all three
 * tips turned off.
 */
import type { Placement } from '@floating-ui/dom';
import type { PropType, StyleValue } from 'vue';
import { routeProps } from '../../foundation/navigation';
import type { Numeric } from '../../foundation/units';

const numeric = [Number, String] as PropType<Numeric>;
/**
 * With null as its type, Vue accepts any value for a prop without a check. The cast serves the
 * type checker alone.
 */
const anyClass = null as unknown as PropType<unknown>;

export interface TooltipsOptions {
  titlePlacement: Placement;
  labelPlacement: Placement;
  valuePlacement: Placement;
  showTitleTips: boolean;
  showLabelTips: boolean;
  showValueTips: boolean;
}

export const DEFAULT_TIPS: TooltipsOptions = {
  titlePlacement: 'top',
  labelPlacement: 'top',
  valuePlacement: 'top',
  showTitleTips: false,
  showLabelTips: false,
  showValueTips: false,
};

/**
 * The route props are spread first, so a prop declared below would replace one of the same name.
 * `clickable` needs its explicit default because Vue turns an absent Boolean prop into false.
 */
export const cellProps = {
  ...routeProps,
  tag: { type: String, default: 'div' },
  title: numeric,
  value: numeric,
  label: numeric,
  icon: String,
  iconPrefix: String,
  size: String,
  isLink: Boolean,
  arrowDirection: String as PropType<'up' | 'down' | 'left' | 'right'>,
  /** With null it depends on `isLink`. */
  clickable: { type: Boolean as PropType<boolean | null>, default: true },
  disabled: Boolean,
  required: [Boolean, String],
  titleClass: anyClass,
  valueClass: anyClass,
  labelClass: anyClass,
  titleStyle: null as unknown as PropType<StyleValue>,
  titleLabelStyleInvert: Boolean,
  /** Only read once, when the cell is created. */
  tooltipsOptions: Object as PropType<Partial<TooltipsOptions>>,
};
