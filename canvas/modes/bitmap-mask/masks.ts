import { renewStroke } from '../../core/apply-display';
import { isGroupTag } from '../../core/tables';
import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { attachMask, detachMask, getMaskObject, type Outlined } from '../../displays/bitmap/bitmap-mask';
import type { Display } from '../../displays/display';
import { matrixIn, setTransformFromMatrix } from '../../displays/transforms';
import { isNonEmptyRect } from '../../geometry/rects';
import { DisplayType } from '../../vocab/display-types';

const NO_MASKS: readonly string[] = [DisplayType.BITMAP, DisplayType.COMPONENT];

/** A picture that belongs to a component can't have a mask, as it can't leave the component for the edit. */
export const canHaveMask = (display: Display | undefined): display is BitmapDisplay =>
  display?.type === DisplayType.BITMAP && !display.isPart;

export const canBeMask = (display: Display): display is Outlined =>
  !NO_MASKS.includes(display.type) && 'toPathData' in display;

/** Moves the shape into the picture without changing its place on the canvas. */
export function embedMask(bitmap: BitmapDisplay, mask: Outlined): void {
  const place = matrixIn(mask, bitmap);
  mask.eventMode = 'none';
  bitmap.addChild(mask);
  setTransformFromMatrix(mask, place);
  attachMask(bitmap, mask);
}

/** Takes the shape out of the picture without changing its place on the canvas. It has no parent afterwards. */
export function takeMaskOut(bitmap: BitmapDisplay): Outlined | undefined {
  const mask = getMaskObject(bitmap);
  if (!mask || !bitmap.parent) return undefined;
  const place = matrixIn(mask, bitmap.parent);
  detachMask(bitmap);
  mask.removeFromParent();
  setTransformFromMatrix(mask, place);
  renewStroke(mask);
  mask.eventMode = 'static';
  return mask;
}

/** The group for a released mask. A picture without a group has a tag of its own, which must not be shared. */
export const sharedGroupTag = ({ groupTag }: Display): string => (isGroupTag(groupTag) ? groupTag : '');

/** Whether the mask leaves any part of the picture visible. */
export const isMaskOverlap = (bitmap: BitmapDisplay): boolean =>
  isNonEmptyRect(bitmap.getMaskedLocalBounds());
