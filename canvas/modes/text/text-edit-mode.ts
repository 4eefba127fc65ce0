/*
 * Turns pointer, keyboard, clipboard and history calls into calls on one TextEditPlugin, which
 * holds the text, the caret and the selected range. startMode registers the plugin and starts the
 * edit; endMode ends the edit and unregisters the plugin. A press is stored either as one on the
 * text or as one beside it. Moves and the release act on whichever is set, and onCancel forgets
 * both. Escape and a tap beside the text leave through the same private method.
 */
import type { HistoryStack } from '../../core/operation-record';
import type { PointerInput } from '../../core/pointer-input';
import type { Display } from '../../displays/display';
import { isDrag, RIGHT_BUTTON } from '../../input/press';
import { ToolMode } from '../../vocab/tools';
import { EditMode, type ModeOptions } from '../edit-mode';
import type { TextEditOptions } from './text-edit-config';
import { TextEditPlugin } from './text-edit-plugin';

/** Edits a text: a press sets the caret, a drag selects, and a tap beside the text ends the edit. */
export class TextEditMode extends EditMode {
  override readonly curPlugin = new TextEditPlugin(this.context, () => this.leave());
  override selectScope: 'tempLayer' | Display[] = 'tempLayer';
  /**
   * Stays set after the end, when the plugin has already let go of its text.
   */
  private displayId: string | null = null;
  /** The present press on the text, and the index at which its drag has begun. */
  private press: PointerInput | undefined;
  /**
   * Undefined until the pointer has moved far enough for a drag. From then on it is the fixed end
   * of the range.
   */
  private dragAnchor: number | undefined;
  private pressBeside: PointerInput | undefined;

  override startMode(options: TextEditOptions): void {
    this.onUpdateNormalMode(ToolMode.SELECT);
    this.context.plugins.register(this.curPlugin);
    this.curPlugin.startTextEditModeAction(options);
    this.displayId = this.curPlugin.activeTarget?.id ?? null;
  }

  override endMode(options?: ModeOptions): void {
    // Read before onCancel clears it, because the plugin selects what lies under this press.
    const { pressBeside } = this;
    this.onCancel();
    this.curPlugin.endTextEditModeAction(options, pressBeside);
    this.context.plugins.unregister(this.curPlugin);
    this.context.surface.setCursor('default');
  }

  private leave(): void {
    const { modes } = this.context;
    // The key may have been meant for the next mode, which is already active.
    if (modes.curSubEditMode !== this) return;
    modes.updateSubEditMode(null, {});
    modes.updateEditMode(ToolMode.SELECT);
  }

  override layDown(): () => void {
    return this.curPlugin.layDown();
  }

  override getCurModeEditDisplayId(): string | null {
    return this.displayId;
  }

  /** Keeps the text selected, whatever is pressed. */
  override setSelected(): void {
    const { selection } = this.context;
    const { activeTarget } = this.curPlugin;
    const wanted = activeTarget ? [activeTarget] : [];
    if (selection.displays.length === wanted.length && selection.displays[0] === wanted[0]) return;
    selection.show(wanted, []);
  }

  override getSelected(): Display[] {
    const { activeTarget } = this.curPlugin;
    return activeTarget ? [activeTarget] : [];
  }

  // Pointer input.

  override onPointerDown(input: PointerInput): void {
    const { curPlugin } = this;
    if (!curPlugin.isOver(input)) {
      this.pressBeside = input;
      return;
    }
    this.press = input;
    // A right press looks up no index and so leaves the selected range as it is, but it still
    // focuses the field.
    const hit = input.button === RIGHT_BUTTON ? undefined : curPlugin.findCharIndexByPoint(input.screen);
    curPlugin.focus();
    if (!hit) return;
    const { selectionStart: start, selectionEnd: end } = curPlugin;
    const { charIndex } = hit;
    // With Shift, the nearer end moves: for the range 1 to 6, a press at 4 compares 3 with 2 and
    // gives 1 to 4. From a bare caret both distances are equal, so the indices can be passed in
    // descending order.
    if (!input.shiftKey) curPlugin.setSelection(charIndex);
    else if (Math.abs(charIndex - start) <= Math.abs(charIndex - end)) curPlugin.setSelection(charIndex, end);
    else curPlugin.setSelection(start, charIndex);
  }

  override onPointerMove(input: PointerInput): void {
    const { curPlugin, context } = this;
    if (input.pointerType === 'mouse' && !this.press)
      context.surface.setCursor(curPlugin.isOver(input) ? 'text' : 'default');
    if (!this.press || this.press.button === RIGHT_BUTTON) return;
    // The distance counts only until the drag has begun. Later moves back towards the starting
    // point must still shrink the range.
    if (this.dragAnchor === undefined && !isDrag(this.press, input)) return;
    const anchor = this.dragAnchor ?? curPlugin.selectionStart;
    this.dragAnchor = anchor;
    const hit = curPlugin.findCharIndexByPoint(input.screen);
    if (!hit) return;
    const { charIndex } = hit;
    if (charIndex === anchor) curPlugin.setSelection(charIndex);
    else curPlugin.setSelection(anchor, charIndex, charIndex > anchor ? 'forward' : 'backward');
  }

  /** Focused again here, as phones open their keyboard only after the finger is lifted. */
  override onPointerUp(): void {
    // pressBeside must still be set while the mode ends, so the clearing below comes last.
    if (this.pressBeside) this.leave();
    else if (this.press) this.curPlugin.focus();
    this.onCancel();
  }

  override onCancel(): void {
    this.press = undefined;
    this.pressBeside = undefined;
    this.dragAnchor = undefined;
  }

  // Keys, panels and the clipboard.

  override onEsc(): void {
    // During a composition, Escape only ends that.
    if (!this.curPlugin.isComposing) this.leave();
  }

  override selectAll(): void {
    this.curPlugin.setAllSelection();
  }

  override onCopy(): string {
    return this.curPlugin.onCopy();
  }

  override onCut(): string {
    return this.curPlugin.onCut() ?? '';
  }

  override onPaste(data: unknown): void {
    if (typeof data === 'string') this.curPlugin.onPaste(data);
  }

  override onDelete(): void {
    this.curPlugin.onDelete();
  }

  override removeSelected(): void {
    this.onDelete();
  }

  // Undo and redo.

  override settle(): void {
    this.curPlugin.settle();
  }

  override afterUndo({ top }: HistoryStack): void {
    const { modes } = this.context;
    // The step now on top holds the range to return to. Without an active text the mode closes,
    // and isByHistory makes the plugin drop pending keys instead of recording them as a new step.
    if (this.curPlugin.activeTarget) this.curPlugin.follow(top?.data?.selection);
    else modes.updateSubEditMode(null, { willRecord: false, isByHistory: true });
  }

  override afterRedo(stack: HistoryStack): void {
    this.afterUndo(stack);
  }
}
