/*
 * Holds a press on a handle until the pointer has moved far enough, then starts the drag that
 * belongs to the handle. The first press goes along, so the distance covered while waiting still
 * counts.
 */
import type { HandleName } from '../../core/canvas-transformer';
import type { PointerInput } from '../../core/pointer-input';
import { movesObject } from '../../input/press';
import { StateNode } from '../../input/state-node';

export class PressingHandle extends StateNode {
  static override readonly id = 'pressing-handle';
  private info!: { press: PointerInput; handle: HandleName };

  override onEnter(info: { press: PointerInput; handle: HandleName }): void {
    this.info = info;
  }

  override onPointerMove(input: PointerInput): void {
    const { press, handle } = this.info;
    if (!movesObject(press, input)) return;
    this.transition(handle === 'rotator' ? 'rotating' : 'resizing', { press, input, handle });
  }

  override onPointerUp(): void {
    this.transition('idle');
  }

  override onCancel(): void {
    this.transition('idle');
  }
}
