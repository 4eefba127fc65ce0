/*
 * Keeps a tracing alive for as long as the sub edit mode lasts. Starting empties the selection,
 * hides the design and puts a guest without steps in place of the undo history. Ending reverses
 * this and destroys the tracing together with the outlines that nobody has taken out.
 */
import type { Display } from '../../displays/display';
import { ToolMode } from '../../vocab/tools';
import { EditMode, type ModeOptions } from '../edit-mode';
import { hideDesign } from './hide-design';
import type { ImageTracing } from './image-tracing';

/** The preview has no undo history. */
const NO_HISTORY = { canUndo: false, canRedo: false, undo() {}, redo() {} };

/** Shows the preview of a traced picture instead of the design. */
export class ImageTracingMode extends EditMode {
  override selectScope: Display[] = [];
  tracing?: ImageTracing;
  private restore?: () => void;

  override startMode({ tracing }: ModeOptions & { tracing?: ImageTracing }): void {
    this.onUpdateNormalMode(ToolMode.SELECT);
    const { events, history, selection } = this.context;
    this.tracing = tracing;
    selection.show([], []);
    this.restore = hideDesign(this.context);
    history.guest = NO_HISTORY;
    events.emit('UNDO_HISTORY_CAN_DO_CHANGE', false, false);
    events.emit('UPDATE_IMAGE_TRACING_VISIBLE', true);
  }

  override endMode(): void {
    const { events, history, selection } = this.context;
    // Read before the tracing is cleared, as the picture is selected again below, unless it was
    // destroyed or isn't interactive any more.
    const source = this.tracing?.display;
    this.tracing?.destroy();
    this.tracing = undefined;
    this.restore?.();
    history.guest = undefined;
    selection.show(source && !source.destroyed && source.interactive ? [source] : [], []);
    events.emit('UNDO_HISTORY_CAN_DO_CHANGE', history.canUndo, history.canRedo);
    events.emit('UPDATE_IMAGE_TRACING_VISIBLE', false);
  }

  override setSelected(): void {}

  /**
   * Leaves without adding anything to the design.
   */
  override onEsc(): void {
    this.context.modes.updateSubEditMode(null);
  }

  override getCurModeEditDisplayId(): string | null {
    return this.tracing?.display.id ?? null;
  }
}
