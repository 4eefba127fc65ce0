import { EventEmitter } from '@/common/events';

/** No limit, as a number. */
const UNLIMITED = Number.MAX_VALUE;

/** Keeps the states that undo and redo lead to. What a record holds is its owner's business. */
export class OperationStack<T = unknown> extends EventEmitter<{
  UNDO_HISTORY_CAN_DO_CHANGE: [canUndo: boolean, canRedo: boolean];
}> {
  /** The state before the first record; never pushed, dropped or cleared. */
  initOperation: T | undefined;
  private undos: T[] = [];
  private redos: T[] = [];
  private reported = { canUndo: false, canRedo: false };

  constructor(private readonly limit = UNLIMITED) {
    super();
  }

  get undoStack(): readonly T[] {
    return this.undos;
  }

  get redoStack(): readonly T[] {
    return this.redos;
  }

  get canUndo(): boolean {
    return this.undos.length > 0;
  }

  get canRedo(): boolean {
    return this.redos.length > 0;
  }

  /** The current state. */
  get top(): T | undefined {
    return this.undos.at(-1) ?? this.initOperation;
  }

  push(record: T): void {
    this.undos.push(record);
    if (this.undos.length > this.limit) this.undos.shift();
    this.redos = [];
    this.emitCanDoEvent();
  }

  undo(): void {
    if (!this.canUndo) return;
    this.redos.push(this.undos.pop()!);
    this.emitCanDoEvent();
  }

  redo(): void {
    if (!this.canRedo) return;
    this.undos.push(this.redos.pop()!);
    this.emitCanDoEvent();
  }

  /** Reports nothing: the next report compares with the last one. */
  clearRedoStack(): void {
    this.redos = [];
  }

  clear(): void {
    this.undos = [];
    this.redos = [];
    this.emitCanDoEvent();
  }

  emitCanDoEvent(): void {
    const { canUndo, canRedo, reported } = this;
    // First, since a listener may lead to the next report.
    this.updateCanDo();
    if (canRedo !== reported.canRedo || canUndo !== reported.canUndo) {
      this.emit('UNDO_HISTORY_CAN_DO_CHANGE', canUndo, canRedo);
    }
  }

  updateCanDo(): void {
    this.reported = { canUndo: this.canUndo, canRedo: this.canRedo };
  }
}
