import type { KeyInput, PointerInput, PointerPhase } from '../core/pointer-input';
import { StateNode } from '../input/state-node';
import { drawingToolDisplayTypes, ToolMode } from '../vocab/tools';
import { DragViewTool } from './drag-view';
import { DrawTool } from './draw/draw-tool';
import { SelectTool } from './select/select-tool';
import { WriteTextTool } from './write-text';

/** The plugins' functions, which are called after the canvas has handled the input. */
const HOOKS = {
  down: 'onViewportPointerDown',
  move: 'onViewportPointerMove',
  up: 'onViewportPointerUp',
  cancel: 'onViewportPointerCancel',
} as const satisfies Record<PointerPhase, string>;

/** The state for each tool. Tools that aren't listed here use the selection. */
function toolState(mode: ToolMode | undefined): string {
  if (mode === ToolMode.DRAG) return DragViewTool.id;
  if (mode === ToolMode.TEXT) return WriteTextTool.id;
  return mode && drawingToolDisplayTypes[mode] ? DrawTool.id : SelectTool.id;
}

/** Receives all input. A sub-edit mode gets it first, then the tool. */
export class RootState extends StateNode {
  static override readonly id = 'root';
  static override readonly children = [SelectTool, DrawTool, DragViewTool, WriteTextTool];
  /** Moves the view as long as the host wants, whatever the present tool is. */
  private readonly hand = new DragViewTool(this.context, this);
  private isByHand = false;
  private isPressed = false;

  override onEnter(): void {
    this.context.modes.cancelPress = () => this.cancel();
    this.context.events.on('MODE_CHANGE', () => this.followTool());
    this.followTool();
  }

  private followTool(): void {
    const mode = this.context.modes.curMode;
    const id = toolState(mode);
    if (this.current && (this.current.constructor as typeof StateNode).id === id) return;
    this.cancel();
    this.enterChild(id, mode);
  }

  override handlePointer(input: PointerInput): void {
    const { modes, plugins, view } = this.context;
    const mode = modes.curSubEditMode;
    // Decided only at the start of a press, so that the end of a press goes where its start went.
    if (!this.isPressed) this.isByHand = view.isDragMode && modes.curMode !== ToolMode.DRAG;
    this.isPressed = input.phase === 'down' || (input.phase === 'move' && this.isPressed);
    if (this.isByHand) {
      this.hand.handlePointer(input);
    } else {
      mode?.handlePointer(input);
      if (!mode?.takesPointer) super.handlePointer(input);
    }
    const isOutside = input.phase === 'up' && input.isInView === false;
    plugins.call(isOutside ? 'onViewportPointerupoutside' : HOOKS[input.phase], input, view);
  }

  override onCancel(): void {
    this.hand.cancel();
  }

  override handleKey(input: KeyInput): void {
    const mode = this.context.modes.curSubEditMode;
    if (mode) mode.handleKey(input);
    else super.handleKey(input);
  }
}
