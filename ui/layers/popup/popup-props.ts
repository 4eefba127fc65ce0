import type { ExtractPropTypes, PropType, StyleValue, TeleportProps } from 'vue';
import type { Interceptor } from '../../foundation/interceptor';
import { numericProp } from '../../foundation/units';

/** The properties that a popup shares with the dialogs, sheets and keyboards that use it. */
export const popupSharedProps = {
  show: Boolean,
  zIndex: numericProp,
  /** In seconds. */
  duration: numericProp,
  teleport: [String, Object] as PropType<TeleportProps['to']>,
  overlay: { type: Boolean, default: true },
  overlayClass: null as unknown as PropType<unknown>,
  overlayStyle: [String, Array, Object] as PropType<StyleValue>,
  gauss: Boolean,
  gaussType: { type: String as PropType<'light' | 'dark'>, default: 'light' },
  lockScroll: { type: Boolean, default: true },
  lazyRender: { type: Boolean, default: true },
  closeOnClickOverlay: { type: Boolean, default: true },
  closeOnPopstate: Boolean,
  /** Called before the popup closes itself. With the answer false it stays open. */
  beforeClose: Function as PropType<Interceptor>,
} as const;

type PopupSharedProps = ExtractPropTypes<typeof popupSharedProps>;

/** The properties of a component that belong to its popup. */
export function pickPopupProps(props: PopupSharedProps): Partial<PopupSharedProps> {
  const names = Object.keys(popupSharedProps) as (keyof PopupSharedProps)[];
  return Object.fromEntries(names.map((name) => [name, props[name]]));
}
