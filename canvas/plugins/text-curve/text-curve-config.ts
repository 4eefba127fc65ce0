import type { Sides } from '../../core/canvas-options';
import { defaultTextStyle } from '../../vocab/defaults';
import type { TextCurveHandleStyle } from './text-curve-handle';

/** Where the handle of a straight text lies beside the anchor, in the text's own units. */
export const DEFAULT_CURVE_X = defaultTextStyle.curveX;

type LifecycleCall = (info: { id: string | undefined }) => void;

export interface TextCurveOptions {
  cursor: string;
  /** Screen pixels from the anchor's level within which a drag gives a straight text. */
  startThreshold: number;
  /** A handle that can't be reached comes back to its usual place on the same arc. */
  autoAdjustOnSelect: boolean;
  autoAdjustOnDragEnd: boolean;
  autoAdjustMaxOffset: number;
  /** What the host's bars cover. */
  autoAdjustViewPadding?: Partial<Sides> | (() => Partial<Sides>) | null;
  autoHideTransformer: boolean;
  drawPathWhenPointerDown: boolean;
  mountParent: 'stage' | 'transformer';
  handleEnabled: boolean;
  styleOpts?: Partial<TextCurveHandleStyle>;
  handlePathStyle?: { color?: number; alpha?: number; width?: number };
  zIndex?: number;
  lifecycle?: Partial<
    Record<
      'onPointerDown' | 'onPointerUp' | 'onDragStart' | 'onDrag' | 'onDragEnd' | 'onDoubleClick',
      LifecycleCall
    >
  >;
}

export const TEXT_CURVE_DEFAULTS: Readonly<TextCurveOptions> = {
  cursor: 'default',
  startThreshold: 2,
  autoAdjustOnSelect: true,
  autoAdjustOnDragEnd: true,
  autoAdjustMaxOffset: 200,
  autoAdjustViewPadding: { left: 0, top: 0, right: 0, bottom: 0 },
  autoHideTransformer: true,
  drawPathWhenPointerDown: true,
  mountParent: 'stage',
  handleEnabled: true,
};

export const TextCurveEvent = { UPDATE: 'textCurveUpdate', END: 'textCurveEnd' } as const;
