/*
 * Turns what was done on a canvas into records on a stack, and leads the canvas back and forth
 * along them. A record passes through recordFinal and complete, and then either becomes a step or
 * renews the start state; plugins hear of both, the host of steps only. Undo and redo first move
 * the stack and then replay, since redraw takes the state to restore from its top. While a guest
 * is set, both go to the guest alone.
 */
import { copyData } from '@/common/plain-data';
import type { CanvasContext, CanvasHistory, HistoryGuest } from '../core/canvas-context';
import type {
  DisplaySnapshot,
  DisplaysSnapshot,
  OperationRecord,
  RecordOptions,
  RecordProps,
  ReplayRecord,
} from '../core/operation-record';
import type { ComponentPart } from '../displays/component/component-leaves';
import type { Display } from '../displays/display';
import { SubEditMode } from '../vocab/tools';
import { keepSnapshots } from './moved-snapshots';
import { OperationStack } from './operation-stack';
import { type RedrawResult, redraw, restoreStanding } from './redraw';
import { captureOrder } from './scene-order';
import { snapshotDisplays } from './snapshot';

/** Undo and redo, without a limit. Each record holds the displays that an action touched, and which ones there were afterwards. */
export class History implements CanvasHistory {
  readonly stack = new OperationStack<OperationRecord>();
  guest: HistoryGuest | undefined;
  /**
   * Made when actionTag is first read and cleared when recordFinal ends, so reads in between get
   * the same tag.
   */
  private heldTag: string | undefined;

  constructor(private readonly context: CanvasContext) {
    this.stack.on('UNDO_HISTORY_CAN_DO_CHANGE', (canUndo, canRedo) =>
      context.events.emit('UNDO_HISTORY_CAN_DO_CHANGE', canUndo, canRedo),
    );
  }

  get canUndo(): boolean {
    return (this.guest ?? this.stack).canUndo;
  }

  get canRedo(): boolean {
    return (this.guest ?? this.stack).canRedo;
  }

  get actionTag(): string {
    this.heldTag ??= this.context.services.newId();
    return this.heldTag;
  }

  /** For parts of a component the whole component is recorded, as only that can restore them. */
  snapshot(displays: readonly Display[], options?: { texture?: boolean }): DisplaysSnapshot {
    const components = displays.flatMap((display: ComponentPart) =>
      display.rootComponentId ? (display.getRoot?.() ?? []) : [],
    );
    return snapshotDisplays([...new Set([...components, ...displays])], this.context.view, options);
  }

  record(displays: readonly Display[], props: RecordProps = {}, options: RecordOptions = {}): void {
    const { type = props.type } = options;
    // The type stands last, as the one in props would otherwise win over the one in options.
    this.recordFinal({ ...this.snapshot(displays), ...props, type }, options);
  }

  /** Completes a record that was made elsewhere, and keeps it. */
  recordFinal(props: RecordProps, options: RecordOptions = {}): void {
    if (props.curIDs && this.guest?.owns?.(props.curIDs)) {
      this.heldTag = undefined;
      return;
    }
    // Comes before the push, as captureOrder needs the previous step on top.
    const record = this.complete(props, options);
    const actionTag = options.actionTag ?? this.actionTag;
    const isStep = options.needRecord !== false;
    let logID: Promise<string> | undefined;
    if (isStep) {
      // keep runs before push, so its search for earlier snapshots can't find this very record.
      // The host gets the whole record, not the kept form.
      this.stack.push(this.keep(record));
      logID = this.announce(record, actionTag, options.callback);
    } else {
      this.beginWith(record);
    }
    const { type, curIDs = [] } = record;
    // logID is undefined without a step. With one, it is a promise that stays pending until the
    // host calls back.
    const data = { curIDs: [...curIDs], type, logID, actionTag, ...options.effectData };
    this.context.plugins.notify({ eventName: 'RECORD_ADD', data });
    this.heldTag = undefined;
  }

  /** Records share equal data with earlier ones, so that a long history of a large design stays small. */
  private keep(record: OperationRecord): OperationRecord {
    const { curAttributes, curIDs } = record;
    const { undoStack, initOperation, top } = this.stack;
    if (!curAttributes || !curIDs) return record;
    const isSame = top?.curIDs?.size === curIDs.size && [...curIDs].every((id) => top.curIDs!.has(id));
    // The newest step that has the display counts: after steps for a, b and b, a new snapshot of a
    // is compared with the first. The start record is used if no step has it.
    const findEarlier = (id: string) =>
      (undoStack.findLast((step) => step.curAttributes?.has(id)) ?? initOperation)?.curAttributes;
    const kept = keepSnapshots(curAttributes, findEarlier);
    return { ...record, curIDs: isSame ? top.curIDs : curIDs, curAttributes: kept };
  }

  /** A later start record may hold only some displays: what the history knew of the others is still needed. */
  private beginWith(record: OperationRecord): void {
    const { stack } = this;
    const { curAttributes: known = new Map<string, DisplaySnapshot>() } = stack.initOperation ?? {};
    const isFresh = !stack.canUndo && !stack.canRedo;
    // With no steps either way, nothing can bring back a display that is gone, so its attributes
    // are dropped. Otherwise an undo may need them: if a and b are known and only b is left, a is
    // kept as well.
    const needed = [...known].filter(([id]) => !isFresh || record.allIDs.has(id));
    const curAttributes = new Map([...needed, ...(record.curAttributes ?? [])]);
    stack.initOperation = { ...record, curAttributes };
  }

  private complete(props: RecordProps, options: RecordOptions): OperationRecord {
    const { modes, scene, selection } = this.context;
    const { selectedIDs = selection.ids, selectedGroupTags = [...selection.groupTags], ...own } = props;
    // Parts of a component don't count for the order. An id without attributes does.
    const touched = [...(own.curIDs ?? [])].filter((id) => !own.curAttributes?.get(id)?.rootComponentId);
    const order = captureOrder(scene.all(), touched, this.stack.top);
    const fills = Object.fromEntries(scene.elementsFillMap);
    // Emptied so that a noted fill ends up in one record only, where findRemoved reads it by id.
    scene.elementsFillMap.clear();
    // What stands before `...own` can be replaced by the caller. The mode, groups and order below
    // it are taken from the canvas in any case.
    return {
      allIDs: order.allIDs,
      prevSelectedIDs: selectedIDs,
      nextSelectedIDs: selectedIDs,
      prevSelectedGroupTags: selectedGroupTags,
      nextSelectedGroupTags: selectedGroupTags,
      layerData: copyData(scene.layerMap),
      ...own,
      mode: modes.curMode,
      // A mode that is being left still records what it did. A mode with steps of its own can't be restored by undo.
      subMode: own.subMode ?? (this.guest ? undefined : modes.curSubEditModeName),
      groupData: copyData(scene.groupMap),
      zOrderImage: order.zOrderImage,
      effectData: { ...own.effectData, ...fills, ...options.effectData },
    };
  }

  private announce(
    { curAttributes }: OperationRecord,
    actionTag: string,
    onLogId?: (logId: string) => void,
  ): Promise<string> {
    const { events, id: canvasId } = this.context;
    return new Promise((resolve) => {
      const callback = (logId: string) => {
        onLogId?.(logId);
        resolve(logId);
      };
      const displaysInfo = [...(curAttributes?.values() ?? [])];
      events.emit('HISTORY_ADD', { canvasId, displaysInfo, callback, actionTag });
    });
  }

  undo(): void {
    if (this.guest) {
      // A guest that can't undo ends the call, too, so the canvas's own steps stay as they are.
      if (this.guest.canUndo) this.guest.undo();
      return;
    }
    const { stack } = this;
    // Comes before the check of canUndo, so that a step added here would count.
    this.context.modes.curSubEditMode?.settle?.();
    if (!stack.canUndo) return;
    // What a pointer has begun is no state to come back to.
    this.context.modes.cancelPress();
    this.context.selection.clear();
    // Read before the stack moves. With steps r1 and r2, undone is r2 and stack.top is then r1;
    // after one more undo it is the start record, or undefined if there is none.
    const undone = stack.top!;
    stack.undo();
    const result = this.replay(undone, undone.onUndo, stack.top);
    this.context.modes.curSubEditMode?.afterUndo?.(stack, undone);
    this.notify('UNDO', stack.top, undone, result);
  }

  redo(): void {
    if (this.guest) {
      if (this.guest.canRedo) this.guest.redo();
      return;
    }
    const { stack } = this;
    this.context.modes.curSubEditMode?.settle?.();
    if (!stack.canRedo) return;
    this.context.modes.cancelPress();
    const previous = stack.top;
    this.context.selection.clear();
    stack.redo();
    const redone = stack.top!;
    const result = this.replay(redone, redone.onRedo, redone, true);
    const { modes, scene } = this.context;
    // Comes after the replay, in which redraw sets layerMap from the record.
    if (redone.cmd === 'EndTextEdit' && scene.query().length === 0) scene.layerMap = {};
    modes.curSubEditMode?.afterRedo?.(stack, redone);
    this.notify('REDO', redone, previous, result);
  }

  /** Restores the state of the target: by the record's own function, or from the snapshots. */
  private replay(
    record: OperationRecord,
    own: ReplayRecord | undefined,
    target: OperationRecord | undefined,
    isRedo = false,
  ): RedrawResult | undefined {
    const { modes } = this.context;
    let skipRedraw: boolean | undefined;
    if (own) {
      // The record's own function replaces the change of mode only: unless it returns skipRedraw,
      // redraw still follows for a record with curIDs.
      skipRedraw = own(this.stack, record)?.skipRedraw;
    } else {
      // The mode comes from the state to return to, but its data from the step that was undone or
      // redone.
      const subMode = target?.subMode;
      if (subMode !== modes.curSubEditModeName && !this.hasNoParts(record, subMode))
        modes.updateSubEditMode(subMode, record.data);
      skipRedraw = record.data?.skipRedraw;
    }
    if (!own && skipRedraw && target) restoreStanding(this.context, this.stack, record);
    // Without curIDs nothing is redrawn, but an empty set still leads to redraw, which restores
    // the order, groups and selection.
    if (skipRedraw === true || !record.curIDs) return undefined;
    return redraw(this.context, this.stack, record, isRedo);
  }

  /** Whether the component whose parts were edited is gone: it may have been removed without a record. */
  private hasNoParts({ data }: OperationRecord, subMode?: SubEditMode): boolean {
    return subMode === SubEditMode.COMPONENT_EDIT && !this.context.scene.find(String(data?.target));
  }

  private notify(
    eventName: 'UNDO' | 'REDO',
    shown: OperationRecord | undefined,
    previous: OperationRecord | undefined,
    reDrawRes: RedrawResult | undefined,
  ): void {
    const list = (ids?: ReadonlySet<string>) => (ids ? [...ids] : null);
    const data = {
      curIDs: list(shown?.curIDs),
      allIDs: list(shown?.allIDs),
      recordLogId: shown?.id,
      preRecordLogId: previous?.id,
      reDrawRes: reDrawRes ?? {},
    };
    this.context.plugins.notify({ eventName, data });
  }
}
