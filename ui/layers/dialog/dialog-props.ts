/*
 * Declares the props of the dialog on top of those it shares with the popup, and derives the
 * option types from them. showDialog takes the same props as options, so a prop added here can be
 * passed there too. Boolean props without a default are false when left out, as Vue treats a
 * missing Boolean that way.
 */
import type { ExtractPropTypes, PropType, VNodeChild } from 'vue';
import { numericProp } from '../../foundation/units';
import { popupSharedProps } from '../popup/popup-props';

/**
 * With showDialog only "confirm" resolves the promise. The other actions become the reason of its
 * rejection.
 */
export type DialogAction = 'confirm' | 'cancel' | 'clickClose' | 'additional';
type Align = 'center' | 'left' | 'right' | 'justify';

const align = { type: String as PropType<Align>, default: 'center' } as const;

/**
 * Keys after the spread replace shared props of the same name, so their order matters.
 */
export const dialogProps = {
  ...popupSharedProps,
  closeOnPopstate: { type: Boolean, default: true },
  closeOnClickOverlay: Boolean,
  deviceModel: { type: String as PropType<'mobile' | 'pad'>, default: 'mobile' },
  size: { type: String as PropType<'small' | 'medium' | 'large'>, default: 'small' },
  image: String,
  icon: String,
  iconColor: String,
  title: String,
  titleAlign: align,
  message: [String, Function] as PropType<string | (() => VNodeChild)>,
  messageAlign: align,
  allowHtml: Boolean,
  buttonTheme: { type: String as PropType<'square-button' | 'round-button'>, default: 'square-button' },
  buttonDirection: { type: String as PropType<'vertical' | 'horizontal'>, default: 'vertical' },
  width: numericProp,
  className: null as unknown as PropType<unknown>,
  /** Called with the action after the dialog has closed. */
  callback: Function as PropType<(action: DialogAction) => void>,
  transition: { type: String, default: 'ovd-dialog-bounce' },
  showConfirmButton: { type: Boolean, default: true },
  confirmButtonText: String,
  confirmButtonColor: String,
  confirmButtonDisabled: Boolean,
  showCancelButton: Boolean,
  cancelButtonText: String,
  cancelButtonColor: String,
  cancelButtonDisabled: Boolean,
  showAdditionalButton: Boolean,
  additionalButtonText: String,
  additionalButtonColor: String,
  additionalButtonDisabled: Boolean,
  extraBtCallback: Function as PropType<() => void>,
  showClose: Boolean,
  destoryOnClose: Boolean,
} as const;

/**
 * The props as the component sees them: those with a default and the Boolean ones always have a
 * value.
 */
export type DialogProps = ExtractPropTypes<typeof dialogProps>;
/**
 * The props as a caller passes them, where each may be left out.
 */
export type DialogOptions = Partial<DialogProps>;
