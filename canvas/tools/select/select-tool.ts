/*
 * Passes the pointer to the states of the tool and reports a press on the selection to the plugins
 * as well. The plugins get one end for each such press, whether it is lifted or cancelled.
 */
import type { PointerInput } from '../../core/pointer-input';
import { StateNode } from '../../input/state-node';
import { Brushing } from './brushing';
import { Idle } from './idle';
import { Moving } from './moving';
import { PressingBlank } from './pressing-blank';
import { PressingDisplay } from './pressing-display';
import { PressingHandle } from './pressing-handle';
import { Resizing } from './resizing';
import { Rotating } from './rotating';

export class SelectTool extends StateNode {
  static override readonly id = 'select';
  static override readonly children = [
    Idle,
    PressingHandle,
    PressingDisplay,
    PressingBlank,
    Moving,
    Resizing,
    Rotating,
    Brushing,
  ];

  /** The press on the selection's box or on one of its handles. The plugins follow it until it ends. */
  private press: PointerInput | undefined;

  /**
   * The order matters. Plugins hear of a move before the states act on it, but of a press only
   * afterwards, as the state then reached shows whether the selection or a handle was hit.
   */
  override handlePointer(input: PointerInput): void {
    const { plugins } = this.context;
    if (this.press && input.phase === 'move') plugins.call('onTransformerPointerMove', input);
    super.handlePointer(input);
    if (input.phase === 'up') this.endPress(input);
    const isHeld = this.current instanceof PressingHandle || this.current instanceof PressingDisplay;
    if (input.phase !== 'down' || !isHeld) return;
    this.press = input;
    plugins.call('onTransformerPointerDown', input);
  }

  override onCancel(): void {
    if (this.press) this.endPress({ ...this.press, phase: 'cancel' });
  }

  private endPress(input: PointerInput): void {
    if (!this.press) return;
    // Cleared before the call, so that a plugin which cancels the tool in turn doesn't cause a
    // second end.
    this.press = undefined;
    this.context.plugins.call('onTransformerPointerUp', input);
  }
}
