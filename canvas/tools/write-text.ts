/*
 * Opens the text editor for a new text after a tap, and leaves this tool for the select mode in
 * doing so.
 */
import type { PointerInput } from '../core/pointer-input';
import { StateNode } from '../input/state-node';
import { SubEditMode, ToolMode } from '../vocab/tools';

/** A tap starts a new text at the place where the finger is lifted. */
export class WriteTextTool extends StateNode {
  static override readonly id = 'write-text';
  private isPressed = false;

  override onPointerDown(): void {
    this.isPressed = true;
  }

  override onPointerUp({ screen }: PointerInput): void {
    // Ignores the end of a press that began before this tool was active or that has been
    // cancelled.
    if (!this.isPressed) return;
    this.isPressed = false;
    const { modes } = this.context;
    modes.updateEditMode(ToolMode.SELECT);
    modes.updateSubEditMode(SubEditMode.TEXT_EDIT, {
      target: null,
      globalPoint: screen,
      type: 'create',
      willRecord: true,
      selection: 'all',
    });
  }

  override onCancel(): void {
    this.isPressed = false;
  }
}
