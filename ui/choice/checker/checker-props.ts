import type { PropType } from 'vue';
import type { Numeric } from '../../foundation/units';

/** What radio, checkbox and radio button have in common. */
export const checkerProps = {
  name: null as unknown as PropType<unknown>,
  disabled: Boolean,
  /** Only a tap on the icon counts. */
  labelDisabled: Boolean,
  iconSize: [Number, String] as PropType<Numeric>,
  size: String as PropType<'tiny' | 'small' | 'medium' | 'large'>,
  multiple: Boolean,
  checkedColor: String,
  /** Whether the settings of the group are used. */
  bindGroup: { type: Boolean, default: true },
};
