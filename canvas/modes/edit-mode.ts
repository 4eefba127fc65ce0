import { createTaggedLogger } from '@/common/log';
import type { CanvasContext, SubEditModeObject } from '../core/canvas-context';
import type { CanvasPlugin } from '../core/canvas-plugin';
import type { ChannelMessage } from '../core/channels';
import type { HistoryStack, OperationRecord } from '../core/operation-record';
import type { Display } from '../displays/display';
import { StateNode } from '../input/state-node';
import { ManagerNotice, PluginMessage } from '../vocab/messages';
import type { SubEditMode, ToolMode } from '../vocab/tools';
import { DEFAULT_MODE_CONFIG, type ModeConfig } from './mode-config';

const log = createTaggedLogger('[edit-mode]');

/** Options for entering and leaving a mode. Each mode has more of its own. */
export interface ModeOptions extends Record<string, unknown> {
  willRecord?: boolean;
  autoSelected?: boolean;
}

/** A special kind of editing, such as the nodes of a path, a text, or the parts of a component. */
export abstract class EditMode extends StateNode implements SubEditModeObject {
  readonly modeConfig: ModeConfig;
  curPlugin?: CanvasPlugin;
  /** The displays that can be selected in this mode. */
  selectScope: 'displayLayer' | 'tempLayer' | Display[] = 'displayLayer';
  selected: Display[] = [];
  /** If true, the tool gets no pointer input. */
  readonly takesPointer: boolean = true;

  constructor(
    context: CanvasContext,
    readonly name: SubEditMode,
    config: Partial<ModeConfig> = {},
  ) {
    super(context);
    this.modeConfig = { ...DEFAULT_MODE_CONFIG, ...config };
  }

  abstract startMode(options: ModeOptions): void;
  abstract endMode(options?: ModeOptions): void;
  /** Called when the mode is entered again while it is the present one. */
  updateMode(_next: ModeOptions, _previous?: ModeOptions): void {}

  setSelected(displays: Display[]): void {
    this.selected = displays;
  }

  getSelected(): Display[] {
    return this.selected;
  }

  removeSelected(): void {
    this.selected = [];
  }

  getCurModeEditDisplayId(): string | null {
    return null;
  }

  finishCurMode(): void {}

  // Keys that the host passes on.

  onDelete(): void {}

  onEsc(event?: unknown): void {
    this.curPlugin?.onEsc?.(event);
  }

  onDirection(direction: unknown): void {
    log.log('[ onDirection ] >', direction);
  }

  onEnterKey(): void {
    log.log('[ onEnter ] >');
  }

  onCopy(): string {
    log.log('[ onCopy ] >');
    return '';
  }

  onCut(): string {
    log.log('[ onCut ] >');
    return '';
  }

  onPaste(_data: unknown): void {
    log.log('[ onPaste ] >');
  }

  selectAll?(): void;
  settle?(): void;
  layDown?(): () => void;
  afterUndo?(stack: HistoryStack, record: OperationRecord): void;
  afterRedo?(stack: HistoryStack, record: OperationRecord): void;
  onPointerOverTarget?(display: Display): void;

  /** Passes the plugin's messages on to the manager. For modes that create their plugin later. */
  setupPluginToManagerEvents(): void {
    const channel = PluginMessage.MESSAGE_TO_MANAGER;
    this.curPlugin?.on?.(channel, (message: ChannelMessage) => this.emit(channel, message));
  }

  protected onUpdateNormalMode(mode: ToolMode): void {
    const message = { eventName: ManagerNotice.UPDATE_EDIT_MODE, data: { mode } };
    this.emit(PluginMessage.MESSAGE_TO_MANAGER, message);
    log.log('[ mode ] >', mode);
  }
}
