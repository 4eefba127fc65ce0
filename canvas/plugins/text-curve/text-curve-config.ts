import type { Sides } from '../../core/canvas-options';
import { defaultTextStyle } from '../../vocab/defaults';
import type { TextCurveHandleStyle } from './text-curve-handle';

/** The handle's horizontal distance from the anchor if the text is straight, in the text's own units. */
export const DEFAULT_CURVE_X = defaultTextStyle.curveX;

type LifecycleCall = (info: { id: string | undefined }) => void;

export interface TextCurveOptions {
  cursor: string;
  /** In screen pixels. If the handle is dropped this near to the anchor's height, the text becomes straight. */
  startThreshold: number;
  /** If the handle can't be reached, it is shown at its usual place on the same arc. */
  autoAdjustOnSelect: boolean;
  autoAdjustOnDragEnd: boolean;
  autoAdjustMaxOffset: number;
  /** The parts of the view that the host's bars cover. */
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
