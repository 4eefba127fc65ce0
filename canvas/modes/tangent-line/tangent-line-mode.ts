/*
 * Runs a plugin from a machine's extension as a sub-edit mode and makes entering, changing and
 * leaving it undoable. Starting the mode looks up the plugin, registers it and forwards its
 * messages; ending the mode reverses this. The plugin found at the start is kept in curPlugin,
 * which the later calls rely on, and without one they record nothing. Undo and redo don't touch
 * the plugin directly but go back through the context's modes, with recording switched off.
 */
import { copyData } from '@/common/plain-data';
import { nameSet, type ValueOf } from '@/common/value-set';
import type { CanvasPlugin } from '../../core/canvas-plugin';
import type { ChannelMessage } from '../../core/channels';
import type { RecordProps, ReplayRecord } from '../../core/operation-record';
import type { Display } from '../../displays/display';
import { DisplayType } from '../../vocab/display-types';
import { PluginMessage } from '../../vocab/messages';
import { SubEditMode, ToolMode } from '../../vocab/tools';
import { EditMode, type ModeOptions } from '../edit-mode';

export const TangentLinePluginMode = nameSet('DRAW', 'CLEAR');
export type TangentLinePluginMode = ValueOf<typeof TangentLinePluginMode>;

const TANGENT_LINE_EDIT_PLUGIN = 'TangentLineEditPlugin';

export interface TangentLineOptions extends ModeOptions {
  mode?: TangentLinePluginMode;
  /** The plugin's earlier state, for undo and redo. */
  modeInfo?: unknown;
}

/** The plugin that a machine's extension provides to edit tangent lines. */
export interface TangentLinePlugin extends CanvasPlugin {
  readonly mode: TangentLinePluginMode;
  updateMode(mode: TangentLinePluginMode, options?: TangentLineOptions): void;
  beforeExit?(): void;
  dataBeforeExitToStable?(): unknown;
}

interface ExtConfig {
  getPlugin?(name: string): TangentLinePlugin | undefined;
}

/** Lets the plugin of a machine's extension change the design, and records its steps. */
export class TangentLineMode extends EditMode {
  override readonly takesPointer = false;
  declare curPlugin?: TangentLinePlugin;

  /**
   * A field rather than a method, so that startMode and endMode pass the same function; off
   * couldn't find the listener otherwise.
   */
  private readonly forward = (message: ChannelMessage) =>
    void this.emit(PluginMessage.MESSAGE_TO_MANAGER, message);

  /** Does nothing if the extension provides no plugin. */
  override startMode(options: TangentLineOptions): void {
    const { mode = TangentLinePluginMode.DRAW, willRecord = true } = options;
    const plugin = this.getTangentLineEditPlugin();
    this.curPlugin = plugin;
    if (!plugin) return;
    this.context.plugins.register(plugin);
    // Listens before the first updateMode, so messages sent during that call are forwarded too.
    plugin.on?.(PluginMessage.MESSAGE_TO_MANAGER, this.forward);
    plugin.updateMode(mode, options);
    if (willRecord) {
      // The mode is read back from the plugin, as the plugin decides whether it takes the one
      // asked for.
      this.record('EnterTangentLineMode', {
        data: { pluginMode: plugin.mode },
        onUndo: this.leave(),
        onRedo: this.request({ mode: plugin.mode }),
      });
    }
  }

  override updateMode(options: TangentLineOptions): void {
    const { curPlugin: plugin } = this;
    if (!plugin) return;
    const prePluginMode = plugin.mode;
    // Without a mode in the options, the present one is passed again, so the plugin still receives
    // the other options.
    plugin.updateMode(options.mode ?? prePluginMode, options);
    if (options.willRecord === false) return;
    const curPluginMode = plugin.mode;
    const prevModeInfo = copyData(plugin.dataBeforeExitToStable?.());
    this.record('UpdateTangentLineMode', {
      data: { prePluginMode, curPluginMode, prevModeInfo },
      onUndo: this.request({ mode: prePluginMode, modeInfo: prevModeInfo }),
      onRedo: this.request({ mode: curPluginMode, modeInfo: prevModeInfo }),
    });
  }

  override endMode({ willRecord = true }: TangentLineOptions = {}): void {
    const { context, curPlugin: plugin } = this;
    this.onUpdateNormalMode(ToolMode.SELECT);
    if (!plugin) return;
    // Comes before the listener is removed, so a last message from the plugin still gets through.
    // The mode is read afterwards and includes any change made here.
    plugin.beforeExit?.();
    const { mode } = plugin;
    plugin.off?.(PluginMessage.MESSAGE_TO_MANAGER, this.forward);
    context.plugins.unregister(plugin);
    context.plugins.notify({ eventName: 'TANGENT_LINE_UPDATE', data: {} });
    if (willRecord) {
      this.record('ExitTangentLineMode', {
        data: { pluginMode: mode },
        onUndo: this.request({ mode }),
        onRedo: this.leave(),
      });
    }
  }

  private record(action: string, record: RecordProps): void {
    // The plugin has already made its change, so the callback is empty and just the record is
    // handed over.
    this.context.changes.run({ displays: [], record: { action, ...record } }, () => {});
  }

  /**
   * Builds a step that enters the mode or updates it. willRecord stands after the spread and so
   * wins; a replayed step would otherwise add a new record.
   */
  private request(options: TangentLineOptions): ReplayRecord {
    return () => {
      const { modes } = this.context;
      modes.updateSubEditMode(SubEditMode.TANGENT_LINE_EDIT, { ...options, willRecord: false });
      return { skipRedraw: true };
    };
  }

  private leave(): ReplayRecord {
    return () => {
      this.context.modes.updateSubEditMode(null, { willRecord: false });
      return { skipRedraw: true };
    };
  }

  getTangentLineEditPlugin(): TangentLinePlugin | undefined {
    return (this.context.options.extConfig as ExtConfig | undefined)?.getPlugin?.(TANGENT_LINE_EDIT_PLUGIN);
  }

  /** Pictures are left out, as they have no line for a tangent. */
  override setSelected(displays: Display[]): void {
    this.selected = displays.filter(({ type }) => type !== DisplayType.BITMAP);
    this.context.selection.show(displays);
  }
}
