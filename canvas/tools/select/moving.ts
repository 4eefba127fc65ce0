/*
 * Moves the selection by the distance from the press to the pointer, corrected by the guide lines
 * if their plugin is present. The base class applies the step that is returned here.
 */
import type { PointerInput } from '../../core/pointer-input';
import { GUIDE_LINES, type GuideLinesPlugin } from '../../selection/snapping/guide-lines-plugin';
import { type BoxStep, moveStep } from '../../selection/transformer/steps';
import { type DragInfo, TransformDrag } from './transform-drag';

export class Moving extends TransformDrag {
  static override readonly id = 'moving';
  protected override readonly kind = 'translate';
  private guides: GuideLinesPlugin | undefined;

  override onEnter(info: DragInfo): void {
    this.guides = this.context.plugins.find(GUIDE_LINES) as GuideLinesPlugin | undefined;
    // Must come before `super.onEnter`, which already handles the first move and so calls `snap`.
    this.guides?.begin();
    super.onEnter(info);
  }

  protected override stepTo({ world, ctrlKey, metaKey }: PointerInput): BoxStep {
    const { press } = this.info;
    const offset = { x: world.x - press.world.x, y: world.y - press.world.y };
    // With Ctrl or the command key nothing snaps.
    const isFree = ctrlKey || metaKey || !this.guides;
    if (isFree) this.guides?.end();
    return moveStep(this.start, isFree ? offset : this.guides!.snap(this.start, offset));
  }

  override onExit(): void {
    super.onExit();
    this.guides?.end();
  }
}
