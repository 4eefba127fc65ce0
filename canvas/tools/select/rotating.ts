/*
 * Turns the selection from the press to the pointer's present place, computing each step from the
 * box at the start of the drag.
 */
import type { PointerInput } from '../../core/pointer-input';
import { type BoxStep, rotateStep } from '../../selection/transformer/steps';
import { TransformDrag } from './transform-drag';

export class Rotating extends TransformDrag {
  static override readonly id = 'rotating';
  protected override readonly kind = 'rotate';

  protected override stepTo({ world, shiftKey }: PointerInput): BoxStep {
    return rotateStep(this.start, this.info.press.world, world, shiftKey);
  }
}
