/*
 * Wraps a context's history in an object of plain functions and getters. Recording, undo and redo
 * are passed on to the shared history, so the object keeps no state of its own. Snapshots and
 * redrawing come from the neighbouring modules, and are given the view or the stack where they
 * need it.
 */
import type { CanvasContext } from '../core/canvas-context';
import type { OperationRecord, RecordOptions, RecordProps } from '../core/operation-record';
import type { Display } from '../displays/display';
import { redraw } from './redraw';
import { snapshotDisplays, snapshotForHistory } from './snapshot';

export function historyApi(context: CanvasContext) {
  const { history, view } = context;
  return {
    get operationStack() {
      return history.stack;
    },
    // A getter, so that each access asks the history anew. A destructured copy would keep its old
    // value.
    get canUndo(): boolean {
      return history.canUndo;
    },
    get canRedo(): boolean {
      return history.canRedo;
    },
    undo: () => history.undo(),
    redo: () => history.redo(),
    // The ids replace those of the record in a copy, so the caller's record stays as it is.
    redraw: (ids: Iterable<string>, isRedo: boolean, record: OperationRecord) =>
      redraw(context, history.stack, { ...record, curIDs: new Set(ids) }, isRedo),
    generatorRecordId: () => history.actionTag,
    clearRedoStack: () => history.stack.clearRedoStack(),
    recordOperationLog: (displays: Display[], options?: RecordOptions) =>
      history.record(displays, {}, options),
    recordOperationLogWithProps: (displays?: Display[], props?: RecordProps, options?: RecordOptions) =>
      history.record(displays ?? [], props ?? {}, options),
    recordVectorEditorOperationLog: (record: RecordProps) => history.recordFinal(record),
    recordFinalOperationLog: (record: RecordProps, options?: RecordOptions) =>
      history.recordFinal(record, options),
    snapshotDisplays,
    snapshotForHistory,
    createOperationLogOnViewport: (displays: Display[]) =>
      snapshotForHistory(displays, [view.displayLayer, view.tempLayer], view),
  };
}
