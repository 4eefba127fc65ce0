import type { TransformKind } from '../../core/operation-record';
import type { PointerInput } from '../../core/pointer-input';
import type { OrientedBounds } from '../../geometry/oriented-bounds';
import { StateNode } from '../../input/state-node';
import { DragTransform, filterTransformDisplays } from '../../selection/transform';
import type { BoxStep } from '../../selection/transformer/steps';

export interface DragInfo {
  press: PointerInput;
  input: PointerInput;
}

/** A drag that moves, resizes or turns the selection. The subclasses compute the step for the pointer's place. */
export abstract class TransformDrag<Info extends DragInfo = DragInfo> extends StateNode {
  protected abstract readonly kind: TransformKind;
  protected info!: Info;
  /** The box at the start of the drag, in the world. */
  protected start!: OrientedBounds;
  protected drag!: DragTransform;

  protected abstract stepTo(input: PointerInput): BoxStep | undefined;

  override onEnter(info: Info): void {
    this.info = info;
    this.start = this.context.selection.transformer.worldBox;
    this.drag = new DragTransform(this.context, filterTransformDisplays(this.context), this.kind);
    this.context.selection.drag = this.drag;
    this.onPointerMove(info.input);
  }

  override onExit(): void {
    this.context.selection.drag = undefined;
  }

  override onPointerMove(input: PointerInput): void {
    const { changes, plugins, selection } = this.context;
    const step = this.drag.isEmpty ? undefined : this.stepTo(input);
    if (!step) return;
    this.drag.apply(step.matrix);
    selection.transformer.follow(step.box);
    changes.step('matrix');
    plugins.call('onTransformerPointerMoved', input);
  }

  override onPointerUp(input: PointerInput): void {
    const { changes, selection } = this.context;
    const { drag, kind } = this;
    this.onPointerMove(input);
    // Done before the host is told: if it then changes the tool, this state would be left and the drag undone.
    this.transition('idle');
    const { displays } = drag;
    if (displays.length === 0) return;
    changes.run({ displays, attributes: 'matrix', transform: kind }, () => {
      drag.commit();
      selection.transformer.follow();
    });
  }

  override onCancel(): void {
    const { changes, selection } = this.context;
    this.drag.reset();
    selection.transformer.follow();
    if (!this.drag.isEmpty) changes.step('matrix');
    this.transition('idle');
  }
}
