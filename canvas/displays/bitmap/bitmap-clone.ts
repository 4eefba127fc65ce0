import type { Container, Sprite } from 'pixi.js';
import { matrixOf, scaling } from '../../geometry/matrix';
import type { Size } from '../../geometry/types';
import { ViewType } from '../../vocab/display-types';
import { createDisplayFn } from '../factory';
import { matrixIn, setTransformFromMatrix } from '../transforms';
import type { BitmapDisplay } from './bitmap-display';

const SAME_RATIO = 1e-6;

/**
 * Turns a sprite into a copy of the picture at its place in the container, with one unit for each stored pixel. The copy has
 * the picture's ratio there, so one side may be longer than the number of its pixels.
 */
export function placeClone(
  sprite: Sprite,
  bitmap: BitmapDisplay,
  container: Container,
  { withMask = true }: { withMask?: boolean },
): Sprite {
  const { width: texWidth, height: texHeight } = sprite.texture;
  const matrix = matrixIn(bitmap, container);
  setTransformFromMatrix(sprite, matrix);
  const box = bitmap.getLocalBounds();
  const shown: Size = {
    width: Math.hypot(matrix.a, matrix.b) * box.width,
    height: Math.hypot(matrix.c, matrix.d) * box.height,
  };
  const own = texWidth / texHeight;
  const ratio = container === bitmap ? own : shown.width / shown.height;
  const isSame = Math.abs(ratio - own) < SAME_RATIO;
  sprite.setSize(
    isSame || ratio < own ? texWidth : texHeight * ratio,
    isSame || ratio > own ? texHeight : texWidth / ratio,
  );
  const record = withMask && bitmap.exportMaskJSON();
  const mask = record && createDisplayFn(record.type, { ...record, viewType: ViewType.LASER });
  if (!mask) return sprite;
  mask.position.set(record.offsetX, record.offsetY);
  mask.parseJSON({ isFill: true, enableFill: true });
  mask.updateLocalTransform();
  const { x, y } = bitmap.resourceScale;
  setTransformFromMatrix(mask, matrixOf(mask.localTransform, scaling(x, y)));
  sprite.addChild(mask);
  sprite.mask = mask;
  return sprite;
}
