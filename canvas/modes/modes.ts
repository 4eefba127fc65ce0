import type { CanvasContext, CanvasModes } from '../core/canvas-context';
import type { ChannelMessage } from '../core/channels';
import type { Display } from '../displays/display';
import { PluginMessage } from '../vocab/messages';
import { drawingToolDisplayTypes, SubEditMode, ToolMode } from '../vocab/tools';
import { type BitmapMaskState, bitmapMaskState } from './bitmap-mask/mask-state';
import type { EditMode, ModeOptions } from './edit-mode';
import { EditModeManager } from './edit-mode-manager';

const CURSORS: Partial<Record<ToolMode, string>> = { PEN: 'pen', TEXT: 'text-add', DRAG: 'grab' };

/** The tool and the mode of a canvas, and the changes on the canvas that go with them. */
export class Modes implements CanvasModes {
  readonly manager: EditModeManager;
  /** The display that a tool is drawing at the moment. */
  drawn: (Display & { done?(): void }) | undefined;
  /** Called when the mode ends, to close tools of other folders such as image processing and mask editing. */
  readonly closers: (() => void)[] = [];

  cancelPress: () => void = () => {};

  constructor(private readonly context: CanvasContext) {
    this.manager = new EditModeManager(context);
    this.relay();
  }

  private relay(): void {
    const { events } = this.context;
    this.manager.on('MODE_CHANGE', ({ mode, subMode, otherData }) => {
      events.emit('MODE_CHANGE', mode, subMode, otherData);
    });
    this.manager.on('SUB_EDIT_MODE_CHANGED', (data) => {
      this.context.plugins.notify({ eventName: 'SUB_EDIT_MODE_CHANGED', data });
      events.emit('SUB_EDIT_MODE_CHANGED', data);
    });
    this.manager.on('EDIT_MODE_CHANGED', (data) => {
      this.context.plugins.notify({ eventName: 'EDIT_MODE_CHANGED', data });
    });
    this.manager.on(PluginMessage.MESSAGE_TO_PLUGIN, (message) => {
      events.emit(PluginMessage.MESSAGE_TO_PLUGIN, message);
    });
    this.manager.on(PluginMessage.MESSAGE_TO_MAIN, (message) => {
      const isWrapped =
        message.eventName === PluginMessage.MESSAGE_TO_MAIN ||
        message.eventName === PluginMessage.MESSAGE_TO_PLUGIN;
      if (isWrapped) events.emit(message.eventName as 'MESSAGE_TO_MAIN', message.data as ChannelMessage);
      else events.emit(PluginMessage.MESSAGE_TO_MAIN, message);
    });
  }

  get curMode(): ToolMode | undefined {
    return this.manager.curMode;
  }

  get curSubEditMode(): EditMode | null {
    return this.manager.curSubEditMode;
  }

  get curSubEditModeName(): SubEditMode | undefined {
    return this.manager.curSubEditModeName;
  }

  get bitmapMaskState(): BitmapMaskState {
    return bitmapMaskState(this.context);
  }

  updateEditMode(mode: ToolMode = ToolMode.SELECT): void {
    if (mode === this.curMode) return;
    if (this.manager.willFinishWhenEditModeChange(mode)) this.finishCurMode({ resetEditMode: false });
    this.manager.curMode = mode;
    const { view } = this.context;
    if (mode !== ToolMode.DRAG && view.isDragMode) view.toWheelMode();
    this.updateEditModeCursor(mode);
    if (mode !== ToolMode.SELECT) this.context.selection.clear();
    if (mode === ToolMode.PEN)
      this.updateSubEditMode(SubEditMode.VECTOR_EDITOR, { mode: 'ADD', willRecord: true });
  }

  updateEditModeCursor(mode: ToolMode): void {
    const plain = drawingToolDisplayTypes[mode] ? 'crosshair' : 'default';
    this.context.surface.setCursor(CURSORS[mode] ?? plain);
  }

  updateSubEditMode(name?: SubEditMode | null, options?: ModeOptions): void {
    // A part of a component or of an edited path can't be edited: an edit takes its display out of its parent, and may
    // replace it.
    if (name && this.isPart(options?.display ?? options?.target)) return;
    // Cancels the press of the tool now, as a mode that takes the pointer wouldn't tell the tool when the press ends.
    if (name && name !== this.curSubEditModeName) this.cancelPress();
    const { modeConfig } = this.manager.updateSubEditMode(name, options);
    this.context.view.displayLayer.interactiveChildren = modeConfig.enableDisplayLayerInteractive;
  }

  private isPart(display: unknown): boolean {
    const { scene } = this.context;
    return !!(typeof display === 'string' ? scene.find(display) : (display as Display | undefined))?.isPart;
  }

  finishCurMode({ resetEditMode = true }: { resetEditMode?: boolean } = {}): void {
    this.drawn?.done?.();
    for (const close of this.closers) close();
    if (this.curSubEditMode) this.updateSubEditMode(null);
    if (resetEditMode) this.updateEditMode(ToolMode.SELECT);
    this.drawn = undefined;
    this.context.surface.setCursor('default');
  }
}
