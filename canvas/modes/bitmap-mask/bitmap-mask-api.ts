/*
 * Builds an object of closures over one canvas context, through which mask edits are started,
 * ended and queried. The actions on the selection find their displays through the helpers in
 * mask-state and do no more than log or return if these don't fit. Entering and leaving an edit
 * goes through the sub edit mode, while a release outside an edit is done here as a single change.
 * No state is kept here, so the getters reflect the current mode and selection at each call.
 */
import { createTaggedLogger } from '@/common/log';
import type { CanvasContext } from '../../core/canvas-context';
import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { getMaskObject, type Outlined } from '../../displays/bitmap/bitmap-mask';
import type { Display } from '../../displays/display';
import { SubEditMode } from '../../vocab/tools';
import { bitmapMaskState, maskEditing, selectedMaskedBitmap, selectedMaskPair } from './mask-state';
import { embedMask, sharedGroupTag, takeMaskOut } from './masks';

const log = createTaggedLogger('[ MaskEdit ]');

/** Masks: shapes that cut a part out of a picture. */
export function bitmapMaskApi(context: CanvasContext) {
  const { changes, modes, scene, selection, view } = context;

  const editing = () => maskEditing(context);

  const startMaskEditMode = (
    bitmap: Display | undefined,
    mask: Display | undefined,
    type: 'create' | 'update',
    { willRecord = false }: { willRecord?: boolean } = {},
  ): void => {
    if (!bitmap || !mask) return;
    // Only ids are passed on, so the mode finds the displays itself, as it also does when the
    // history enters it again.
    const options = { target: bitmap.id, maskId: mask.id, type, willRecord };
    modes.updateSubEditMode(SubEditMode.BITMAP_MASK, options);
  };

  const endMaskEditMode = (willRecord = false, autoSelected = false): void => {
    // Without this check, the call would also end a sub edit mode of another kind.
    if (editing()) modes.updateSubEditMode(null, { willRecord, autoSelected });
  };

  /** Turns the mask into a display above the picture, in the same group. */
  function releaseMask(bitmap: BitmapDisplay, needRecord = false): [] | [BitmapDisplay, Outlined] {
    const mask = getMaskObject(bitmap);
    if (!mask) return [];
    const groupTag = sharedGroupTag(bitmap);
    const { zOrder } = bitmap;
    changes.run(
      { displays: [bitmap, mask], attributes: 'all', needRecord, record: { cmd: 'ReleaseMask' } },
      () => {
        takeMaskOut(bitmap);
        // With the picture at 2, the mask gets 2.5, which is above the picture and still below a
        // display at 3.
        Object.assign(mask, { groupTag, zOrder: zOrder + 0.5 });
        scene.add([mask], { autoSelected: false, ignoreUpdateZOrder: true });
        scene.renumber();
      },
    );
    return [bitmap, mask];
  }

  return {
    get bitmapMaskEditing() {
      return editing();
    },
    selectedPickBitmapMaskEditTarget(): [BitmapDisplay, Outlined] | [] {
      const targets = selectedMaskPair(context);
      if (targets.length === 0) log.warn('not valid input objs');
      return targets;
    },
    selectedBuildAndStartEditMaskAction(): void {
      const [bitmap, mask] = selectedMaskPair(context);
      // The pair is complete or empty, so checking the picture is enough.
      if (bitmap) startMaskEditMode(bitmap, mask, 'create', { willRecord: true });
      else log.warn('not valid input objs');
    },
    selectedStartEditMaskAction(): void {
      const bitmap = selectedMaskedBitmap(context);
      if (bitmap) startMaskEditMode(bitmap, getMaskObject(bitmap), 'update', { willRecord: true });
    },
    selectedReleaseMaskAction(): void {
      const bitmap = selectedMaskedBitmap(context);
      if (!bitmap) return;
      releaseMask(bitmap, true);
      selection.clear();
    },
    endEditMaskAction: () => endMaskEditMode(true, true),
    canBuildBitmapMask: () => selectedMaskPair(context).length > 0,
    canModifyBitmapMask: () => !!selectedMaskedBitmap(context),
    getBitmapMaskState: () => bitmapMaskState(context),
    /** For changes that the caller records itself. */
    buildMask(mask: Outlined, bitmap: BitmapDisplay): BitmapDisplay {
      // The mask's place is measured relative to the picture, so the mask has to be in the display
      // tree before it is embedded.
      if (mask.parent !== view.displayLayer && mask.parent !== bitmap) view.displayLayer.addChild(mask);
      embedMask(bitmap, mask);
      return bitmap;
    },
    releaseMask,
    startMaskEditMode,
    endMaskEditMode,
  };
}
