/*
 * Follows a drag with a Selector and, on release, selects the elements between press and release
 * if the selection's area setting allows it. Otherwise the selection is cleared. Plugins hear of
 * each area that the selector accepts.
 */
import type { PointerInput } from '../../core/pointer-input';
import { isAdding } from '../../input/press';
import { StateNode } from '../../input/state-node';
import { selectAreaElements } from '../../selection/select';
import { Selector } from '../../selection/selector';

export class Brushing extends StateNode {
  static override readonly id = 'brushing';
  private press!: PointerInput;
  private selector: Selector | undefined;

  override onEnter({ press, input }: { press: PointerInput; input: PointerInput }): void {
    this.press = press;
    // Created at the first drag and kept for later ones, so onExit calls done instead of
    // destroying it.
    this.selector ??= this.context.view.addChild(new Selector(this.context));
    this.selector.start(press.world);
    this.selector.update(input.world);
  }

  override onPointerMove({ world }: PointerInput): void {
    this.selector!.update(world);
  }

  override onPointerUp(input: PointerInput): void {
    const { context, press, selector } = this;
    const isMeant = selector!.end(input.world);
    // Follows the call of end, as leaving this state calls done on the same selector.
    this.transition('idle');
    if (!isMeant) {
      if (!isAdding(context, press)) context.selection.clear();
      return;
    }
    const selects = context.selection.area.selects;
    if (selects) selectAreaElements(context, press.world, input.world, isAdding(context, press));
    else context.selection.clear();
    context.plugins.call('onSelectorEnd', press.world, input.world, { enableSelectElements: selects });
  }

  override onCancel(): void {
    this.transition('idle');
  }

  override onExit(): void {
    this.selector?.done();
  }
}
