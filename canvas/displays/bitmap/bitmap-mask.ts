import type { Container } from 'pixi.js';
import type { FillRule } from '../../geometry/fill-rule';
import { kitPathText } from '../../geometry/kit-path-text';
import { getPathDataBounds, toKitPath, toKitTransform } from '../../geometry/kit-paths';
import { type PathData, parsePathString } from '../../geometry/path-data';
import type { Rect } from '../../geometry/types';
import { computed, withKitPaths } from '../../kit/path-kit';
import type { DisplayPatch } from '../../vocab/display-json';
import { ViewType } from '../../vocab/display-types';
import type { Display } from '../display';
import { isDescendantDisplay } from '../display-tree';
import { createDisplayFn } from '../factory';
import { matrixIn } from '../transforms';

/** A display with an outline: every display but a container. */
export type Outlined = Display & { toPathData(): PathData; fillRule?: FillRule };

/** A picture that another display can cut out. */
export interface Maskable extends Outlined {
  readonly maskObject?: Outlined;
  showThrough(mask: Outlined | undefined): void;
}

export function getMaskObject(display: Display): Outlined | undefined {
  return (display as Display & Pick<Partial<Maskable>, 'maskObject'>).maskObject;
}

/** The filled area of the mask is what stays visible. */
export function attachMask(bitmap: Maskable, mask: Outlined): void {
  if (bitmap.maskObject && bitmap.maskObject !== mask) detachMask(bitmap);
  bitmap.showThrough(mask);
}

/** Returns whether there was a mask. If it lies inside of the picture, it is taken out. */
export function detachMask(bitmap: Maskable): boolean {
  const mask = bitmap.maskObject;
  if (!mask) return false;
  bitmap.showThrough(undefined);
  if (isDescendantDisplay(bitmap, mask)) mask.removeFromParent();
  return true;
}

/** A record makes or changes the mask, null removes it, and undefined leaves it. */
export function applyMaskJSON(bitmap: Maskable, record: DisplayPatch | null | undefined): void {
  if (record === undefined) return;
  if (record === null) {
    const mask = bitmap.maskObject;
    if (mask && detachMask(bitmap)) mask.destroy();
    return;
  }
  // Masks always use the laser view, whatever the canvas shows.
  const own = { ...record, viewType: ViewType.LASER };
  const { offsetX, offsetY } = record;
  let mask = bitmap.maskObject;
  if (mask && !isDescendantDisplay(bitmap, mask)) return;
  if (mask) mask.parseJSON(own);
  else mask = createDisplayFn(record.type ?? '', own) as Outlined | undefined;
  if (!mask) return;
  mask.eventMode = 'none';
  mask.position.set(offsetX ?? mask.x, offsetY ?? mask.y);
  if (mask.parent !== bitmap) bitmap.addChild(mask);
  attachMask(bitmap, mask);
}

/** The part of the display's outline that its mask leaves visible. */
export function getMaskedPathData(display: Outlined): PathData {
  return maskedPath(display.toPathData(), display);
}

/** The part of a path that the display's mask leaves visible, in the display's coordinates. */
export function maskedPath(path: PathData, display: Display): PathData {
  const mask = getMaskObject(display);
  if (!mask) return path;
  const matrix = toKitTransform(matrixIn(mask, display));
  return withKitPaths((keep, kit) => {
    const area = keep(toKitPath({ path: { data: path } }));
    const cut = keep(toKitPath({ path: { data: mask.toPathData(), matrix, fillRule: mask.fillRule } }));
    computed(area.op(cut, kit.PathOp.INTERSECT), 'mask');
    return parsePathString(kitPathText(area));
  });
}

/** The tight box of the visible outline, in the container's coordinates. */
export function getMaskedBounds(display: Outlined, container: Container = display): Rect {
  const matrix = matrixIn(display, container);
  return getPathDataBounds(getMaskedPathData(display), { matrix, isTight: true });
}
