import { renewStroke } from '../../core/apply-display';
import { isGroupTag } from '../../core/tables';
import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { attachMask, detachMask, getMaskObject, type Outlined } from '../../displays/bitmap/bitmap-mask';
import type { Display } from '../../displays/display';
import { matrixIn, setTransformFromMatrix } from '../../displays/transforms';
import { isNonEmptyRect } from '../../geometry/rects';
import { DisplayType } from '../../vocab/display-types';

const NO_MASKS: readonly string[] = [DisplayType.BITMAP, DisplayType.COMPONENT];

/** One that a component has made can't leave it for the edit. */
export const canHaveMask = (display: Display | undefined): display is BitmapDisplay =>
  display?.type === DisplayType.BITMAP && !display.isPart;

export const canBeMask = (display: Display): display is Outlined =>
  !NO_MASKS.includes(display.type) && 'toPathData' in display;

/** The shape moves into the picture and stays where it is. */
export function embedMask(bitmap: BitmapDisplay, mask: Outlined): void {
  const place = matrixIn(mask, bitmap);
  mask.eventMode = 'none';
  bitmap.addChild(mask);
  setTransformFromMatrix(mask, place);
  attachMask(bitmap, mask);
}

/** The shape leaves the picture and stays where it is. It has no parent then. */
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

/** The group that a released mask joins. A picture outside of groups has a tag of its own, which nobody shares. */
export const sharedGroupTag = ({ groupTag }: Display): string => (isGroupTag(groupTag) ? groupTag : '');

/** Whether the mask leaves anything of the picture. */
export const isMaskOverlap = (bitmap: BitmapDisplay): boolean =>
  isNonEmptyRect(bitmap.getMaskedLocalBounds());
