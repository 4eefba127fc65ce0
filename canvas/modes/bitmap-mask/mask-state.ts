import type { CanvasContext } from '../../core/canvas-context';
import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { getMaskObject, type Outlined } from '../../displays/bitmap/bitmap-mask';
import { BitmapMaskMode } from './bitmap-mask-mode';
import { canBeMask, canHaveMask } from './masks';

/** For toolbars: the kind of the present edit, or the edit that the selection allows. */
export type BitmapMaskState = 'create' | 'update' | 'can-build' | 'can-modify' | '';

/** The present edit of a mask, if any. */
export function maskEditing({ modes }: CanvasContext) {
  const mode = modes.curSubEditMode;
  return mode instanceof BitmapMaskMode ? mode.bitmapMaskEditing : undefined;
}

/** If a picture without a mask and a suitable shape are selected, returns both. */
export function selectedMaskPair({ selection }: CanvasContext): [BitmapDisplay, Outlined] | [] {
  const { displays } = selection;
  if (displays.length !== 2) return [];
  const bitmap = displays.find((display) => canHaveMask(display) && !getMaskObject(display));
  const mask = displays.find(canBeMask);
  return canHaveMask(bitmap) && mask ? [bitmap, mask] : [];
}

export function selectedMaskedBitmap({ selection }: CanvasContext): BitmapDisplay | undefined {
  const [display, ...others] = selection.displays;
  return others.length === 0 && canHaveMask(display) && getMaskObject(display) ? display : undefined;
}

export function bitmapMaskState(context: CanvasContext): BitmapMaskState {
  const type = maskEditing(context)?.type;
  if (type) return type;
  if (selectedMaskPair(context).length > 0) return 'can-build';
  return selectedMaskedBitmap(context) ? 'can-modify' : '';
}
