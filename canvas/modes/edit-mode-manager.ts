/*
 * Holds the current tool and sub-edit mode and announces their changes as events. The tool changes
 * through the `curMode` setter. Sub-edit modes change through `updateSubEditMode`, which swaps
 * them or updates the running one and then emits `MODE_CHANGE`. In a swap, the old mode has ended
 * before the new one starts, and each half is reported before and after. Modes answer through
 * messages, which are passed on from here, except for the one that sets the tool.
 */
import { EventEmitter } from '@/common/events';
import { pickFields } from '@/common/plain-data';
import type { CanvasContext } from '../core/canvas-context';
import type { SubEditModeChange, SubModeSide } from '../core/canvas-events';
import type { ChannelMessage } from '../core/channels';
import { ManagerNotice, PluginMessage } from '../vocab/messages';
import { SubEditMode, type ToolMode } from '../vocab/tools';
import type { EditMode, ModeOptions } from './edit-mode';
import { DEFAULT_MODE_CONFIG, type ModeConfig } from './mode-config';
import { SUB_EDIT_MODE_REGISTRY } from './registry';

/**
 * One object is built per change and sent in both phases, so `subEditMode` is the mode that ran
 * when the change began, even if a listener has left it since.
 */
export interface EditModeChange {
  prev: { editMode?: ToolMode };
  next: { editMode?: ToolMode };
  phase: 'before' | 'after';
  subEditMode: EditMode | null;
  actionTag: string;
}

interface ManagerEvents {
  MODE_CHANGE: [change: { mode?: ToolMode; subMode?: SubEditMode; otherData?: Record<string, unknown> }];
  EDIT_MODE_CHANGED: [change: EditModeChange];
  SUB_EDIT_MODE_CHANGED: [change: SubEditModeChange];
  MESSAGE_TO_MAIN: [message: ChannelMessage];
  MESSAGE_TO_PLUGIN: [message: ChannelMessage];
}

/** Keeps the present tool and sub-edit mode, and changes between them in a fixed order. */
export class EditModeManager extends EventEmitter<ManagerEvents> {
  /**
   * Holds only the modes whose registry row is persistent. Others are built anew each time
   * `getSubMode` is asked for them.
   */
  readonly subEditModes = new Map<SubEditMode, EditMode>();
  private mode: ToolMode | undefined;
  private subMode: EditMode | null = null;
  /**
   * Weak, so that remembering a mode here doesn't keep it in memory.
   */
  private readonly forwarded = new WeakSet<EditMode>();

  constructor(private readonly context: CanvasContext) {
    super();
  }

  get curMode(): ToolMode | undefined {
    return this.mode;
  }

  set curMode(mode: ToolMode | undefined) {
    if (mode === this.mode) return;
    const change = {
      prev: { editMode: this.mode },
      next: { editMode: mode },
      subEditMode: this.subMode,
      actionTag: this.generateRecordId(),
    };
    this.emit('EDIT_MODE_CHANGED', { ...change, phase: 'before' });
    // Set between the two events: a listener that reads `curMode` gets the old tool in the first
    // phase and the new one in the second.
    this.mode = mode;
    this.emit('EDIT_MODE_CHANGED', { ...change, phase: 'after' });
    this.emit('MODE_CHANGE', { mode, subMode: this.curSubEditModeName });
  }

  get curSubEditMode(): EditMode | null {
    return this.subMode;
  }

  set curSubEditMode(mode: EditMode | null) {
    this.subMode = mode;
    if (mode) this.forward(mode);
  }

  get curSubEditModeName(): SubEditMode | undefined {
    return this.subMode?.name;
  }

  /** Never removed, as undoing a record needs the mode that made it, even long after the mode has ended. */
  private forward(mode: EditMode): void {
    // A persistent mode is entered again and again. Without this check it would gain listeners
    // each time, and its messages would be sent on more than once.
    if (this.forwarded.has(mode)) return;
    this.forwarded.add(mode);
    mode.on(PluginMessage.MESSAGE_TO_PLUGIN, (message) =>
      this.emit(PluginMessage.MESSAGE_TO_PLUGIN, message),
    );
    mode.on(PluginMessage.MESSAGE_TO_MANAGER, ({ eventName, data }) => {
      if (eventName === ManagerNotice.UPDATE_EDIT_MODE) this.curMode = (data as { mode: ToolMode }).mode;
      else this.emit(PluginMessage.MESSAGE_TO_MAIN, { eventName, data });
    });
  }

  willFinishWhenEditModeChange(mode: ToolMode): boolean {
    const name = this.curSubEditModeName;
    // True without a sub-edit mode, and also if its row has no list. If the row lists the tool,
    // the result is false and the mode can go on under it.
    return !(name && SUB_EDIT_MODE_REGISTRY[name]?.noAutoFinishModes?.includes(mode));
  }

  getSubMode(name?: SubEditMode | null): EditMode | null {
    const row = name && SUB_EDIT_MODE_REGISTRY[name];
    if (!row) return null;
    const kept = this.subEditModes.get(name);
    if (kept) return kept;
    const mode = new row.Mode(this.context, name, row.config);
    if (row.isPersistent) this.subEditModes.set(name, mode);
    return mode;
  }

  /** Leaves the present mode and enters the named one. If that is the present one, updates it. */
  updateSubEditMode(
    name?: SubEditMode | null,
    options?: ModeOptions,
    previousOptions?: ModeOptions,
  ): { prevModeName?: SubEditMode; nextModeName?: SubEditMode; modeConfig: ModeConfig } {
    const current = this.subMode;
    const prevModeName = current?.name;
    // Turns null into undefined. Otherwise asking for no mode while none is running would compare
    // as different and be treated as a change.
    const nextModeName = name || undefined;
    const nextOptions = nextModeName && (options ?? {});
    // Options given for the old mode come first. Without them, a mode that is merely left gets all
    // of `options`, but one that gives way to another gets only the fields that `inherited` picks.
    const wishes = previousOptions ?? (nextModeName ? inherited(options) : options);
    const leavingOptions = current || !nextModeName ? wishes : undefined;
    // If no mode is running and none is asked for, neither branch runs, and only `MODE_CHANGE` is
    // emitted.
    if (prevModeName !== nextModeName) this.change(nextModeName, nextOptions, leavingOptions);
    else if (current) this.update(current, nextOptions || {}, leavingOptions);

    const otherData = describe(nextModeName, nextOptions || undefined, prevModeName === nextModeName);
    this.emit('MODE_CHANGE', { mode: this.mode, subMode: this.curSubEditModeName, otherData });
    return { prevModeName, nextModeName, modeConfig: this.subMode?.modeConfig ?? DEFAULT_MODE_CONFIG };
  }

  private change(name?: SubEditMode, nextOptions?: ModeOptions | '', leavingOptions?: ModeOptions): void {
    const leaving = this.subMode;
    // Cleared first, in case something asks to leave the mode while it is already ending.
    this.curSubEditMode = null;
    // A name without a registry row gives null: the old mode is still left, but none is entered.
    const entering = this.getSubMode(name);
    const report = this.startReport();
    const options = nextOptions || undefined;
    const prev: SubModeSide = { subEditMode: leaving?.name, options: leavingOptions };
    const next: SubModeSide = { subEditMode: name, options };
    if (leaving) {
      // Asked before `endMode`, as a mode can forget its display there, and the event after it
      // needs the id too.
      const editorDisplay = editedBy(leaving);
      report({ ...prev, editorDisplay }, next, 'before');
      leaving.exit();
      leaving.endMode(leavingOptions);
      report({ ...prev, editorDisplay }, next, 'after');
    }
    // Set before `startMode`, so that messages which the mode sends while starting are already
    // passed on.
    this.curSubEditMode = entering;
    if (!entering) return;
    report(prev, next, 'before');
    entering.startMode(options ?? {});
    entering.enter(options);
    // Only this event names the new mode's display, because the mode learns it while starting.
    report(prev, { ...next, editorDisplay: editedBy(entering) }, 'after');
  }

  private update(mode: EditMode, options: ModeOptions, previousOptions?: ModeOptions): void {
    const report = this.startReport();
    // The mode keeps running, so neither `endMode` nor `startMode` is called from here, and a
    // single event follows with the same name on both sides.
    mode.updateMode(options, previousOptions);
    const side = { subEditMode: mode.name };
    report({ ...side, options: previousOptions }, { ...side, options }, 'after');
  }

  /** All events of one change have the same tag, which is also that of its record. */
  private startReport() {
    const actionTag = this.generateRecordId();
    return (prev: SubModeSide, next: SubModeSide, phase: 'before' | 'after'): void => {
      this.emit('SUB_EDIT_MODE_CHANGED', { prev, next, phase, editMode: this.mode, actionTag });
    };
  }

  generateRecordId(): string {
    return this.context.history.actionTag;
  }

  selectingElements(isSelecting: boolean): void {
    // Does nothing if there is no mode, if it has no plugin, or if the plugin doesn't handle this.
    this.subMode?.curPlugin?.selectingElements?.(isSelecting);
  }

  removeSelected(): void {
    this.subMode?.removeSelected();
  }
}

/** The options for the mode that is left when another one is entered directly. */
function inherited(options: ModeOptions | undefined): ModeOptions | undefined {
  // The target and the other fields are meant for the mode being entered. From `{ target: 'a',
  // willRecord: false }`, the old mode learns only that it shouldn't record.
  return options && pickFields(options, ['willRecord', 'autoSelected']);
}

function editedBy(mode: EditMode): string[] {
  const id = mode.getCurModeEditDisplayId();
  // A missing id gives an empty list, never a list with null in it.
  return id ? [id] : [];
}

function describe(name: SubEditMode | undefined, options: ModeOptions = {}, formModeChanged: boolean) {
  const { mode, tools, target } = options;
  // The target can be a display or an id, and both come out as an id: `{ id: 'c1' }` and `'c1'`
  // each give `'c1'`. For other modes it stays undefined.
  const componentEditTarget =
    name === SubEditMode.COMPONENT_EDIT ? ((target as { id?: string } | undefined)?.id ?? target) : undefined;
  return { mode, formModeChanged, isCutting: tools === 'Cutting', componentEditTarget };
}
