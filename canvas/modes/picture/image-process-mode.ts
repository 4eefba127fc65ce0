/*
 * Connects one picture edit to the canvas for as long as the mode lasts. Starting hides the
 * design, registers the crop plugin and makes the process the guest of the history; ending takes
 * these back and selects the original picture if it can still be selected. In between, pointer
 * input goes to the process unless the crop box is shown. Without a process, starting just
 * switches to the select tool and ending does nothing.
 */
import type { PointerInput } from '../../core/pointer-input';
import type { Display } from '../../displays/display';
import { GuideLineMessage } from '../../plugins/guide-lines';
import { ToolMode } from '../../vocab/tools';
import { EditMode, type ModeOptions } from '../edit-mode';
import { hideDesign } from './hide-design';
import type { ImageProcess } from './image-process';
import { ImageProcessPlugin } from './image-process-plugin';

/** Passes pointer input to the tools of the picture editor. The crop box is moved by the selection's handles. */
export class ImageProcessMode extends EditMode {
  /** False while there is a crop box, which is moved like a selection. */
  override takesPointer = true;
  override selectScope: Display[] = [];
  /**
   * The declare keyword emits no field, so a value set by a base constructor would not be
   * overwritten.
   */
  declare curPlugin?: ImageProcessPlugin;
  process?: ImageProcess;
  private restore?: () => void;

  override startMode({ process }: ModeOptions & { process?: ImageProcess }): void {
    this.onUpdateNormalMode(ToolMode.SELECT);
    if (!process) return;
    const { events, history, plugins, selection } = this.context;
    this.process = process;
    selection.show([], []);
    this.restore = hideDesign(this.context);
    plugins.notify({ eventName: GuideLineMessage.TOGGLE_GUIDE_LINE_ENABLED, data: false });
    this.curPlugin = new ImageProcessPlugin(this.context, process);
    plugins.register(this.curPlugin);
    history.guest = process;
    process.operationStack.on('UNDO_HISTORY_CAN_DO_CHANGE', (canUndo, canRedo) =>
      events.emit('UNDO_HISTORY_CAN_DO_CHANGE', canUndo, canRedo),
    );
    // The listener above hears later changes only, so the state at the start is sent once by hand.
    events.emit('UNDO_HISTORY_CAN_DO_CHANGE', process.canUndo, process.canRedo);
    events.emit('UPDATE_IMAGE_PROCESS_VISIBLE', true);
  }

  override endMode(): void {
    const { process, context } = this;
    if (!process) return;
    const { events, history, plugins, selection } = context;
    // Cleared before the teardown, so that a nested call of endMode returns at once. The steps
    // below use the local variable.
    this.process = undefined;
    history.guest = undefined;
    if (this.curPlugin) plugins.unregister(this.curPlugin);
    this.curPlugin = undefined;
    process.destroyAll();
    this.restore?.();
    plugins.notify({ eventName: GuideLineMessage.TOGGLE_GUIDE_LINE_ENABLED, data: true });
    const { oldDisplay } = process;
    // The original may have been destroyed or moved out of the display layer during the edit. Then
    // the selection is left empty.
    selection.show(
      !oldDisplay.destroyed && oldDisplay.interactive && oldDisplay.parent === context.view.displayLayer
        ? [oldDisplay]
        : [],
      [],
    );
    events.emit('UNDO_HISTORY_CAN_DO_CHANGE', history.canUndo, history.canRedo);
    events.emit('UPDATE_IMAGE_PROCESS_VISIBLE', false);
  }

  override onPointerDown(input: PointerInput): void {
    // Decided anew on presses and moves, as the crop box can appear or go in between.
    this.takesPointer = !this.process?.cutter.isShown;
    if (this.takesPointer) this.process?.onPointerDown(input);
  }

  override onPointerMove(input: PointerInput): void {
    this.takesPointer = !this.process?.cutter.isShown;
    if (this.takesPointer) this.process?.onPointerMove(input);
  }

  override onPointerUp(input: PointerInput): void {
    // Uses the decision of the last press or move, so the release goes where that input went.
    if (this.takesPointer) this.process?.onPointerUp(input);
  }

  override onCancel(): void {
    // Passed on even while the crop box is shown, so a stroke that is already open is not left
    // hanging.
    this.process?.onPointerCancel();
  }

  /** The crop box always stays selected, even after a tap beside it. */
  override setSelected(): void {
    const box = this.process?.cutter.selector;
    // Skips the call if the box is already the first selected display.
    if (box && this.context.selection.displays[0] !== box) this.context.selection.show([box], []);
  }

  override getSelected(): Display[] {
    return [...this.context.selection.displays];
  }

  override removeSelected(): void {
    // The delete command drops the current tool's work here, not a display of the design.
    this.process?.cancel();
  }

  /** The first Escape removes the crop box, the next one leaves the editor without a result. */
  override onEsc(): void {
    if (this.process?.cutter.selector) this.process.cancel();
    else this.context.modes.updateSubEditMode(null);
  }

  override onEnterKey(): void {
    this.process?.confirm();
  }

  override getCurModeEditDisplayId(): string | null {
    return this.process?.oldDisplay.id ?? null;
  }
}
