/*
 * Resizes the selection by the pointer's offset from the press, always starting from the box that
 * the base class stored on entering.
 */
import type { ResizeHandle } from '../../core/canvas-transformer';
import type { PointerInput } from '../../core/pointer-input';
import { type BoxStep, scaleStep } from '../../selection/transformer/steps';
import { type DragInfo, TransformDrag } from './transform-drag';

export class Resizing extends TransformDrag<DragInfo & { handle: ResizeHandle }> {
  static override readonly id = 'resizing';
  protected override readonly kind = 'scale';

  protected override stepTo({ world }: PointerInput): BoxStep | undefined {
    const { press, handle } = this.info;
    const { selection, view } = this.context;
    const { limitSize, lockAspectRatio, options } = selection.transformer;
    // The pointer's movement is used, not its place, as a finger seldom hits the middle of a handle.
    const offset = { x: world.x - press.world.x, y: world.y - press.world.y };
    // The limit is divided by the zoom to match the box, which is in world units: at a zoom of 2,
    // a limit of 10 becomes 5.
    return scaleStep(this.start, handle, offset, {
      isLocked: lockAspectRatio,
      isCentered: options.centeredScaling,
      minLength: options.elementMinWidth,
      limit: { width: limitSize.width / view.zoom, height: limitSize.height / view.zoom },
    });
  }
}
