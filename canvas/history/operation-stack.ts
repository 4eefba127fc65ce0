import { EventEmitter } from '@/common/events';

/** Stands for "no limit". */
const UNLIMITED = Number.MAX_VALUE;

/** The states to which undo and redo lead. The owner decides what a record contains. */
export class OperationStack<T = unknown> extends EventEmitter<{
  UNDO_HISTORY_CAN_DO_CHANGE: [canUndo: boolean, canRedo: boolean];
}> {
  /** The state before the first record. It is never removed. */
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

  /** Doesn't emit an event. The next one is compared with the last that was emitted. */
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
    // Updated first, as a listener may cause the next report.
    this.updateCanDo();
    if (canRedo !== reported.canRedo || canUndo !== reported.canUndo) {
      this.emit('UNDO_HISTORY_CAN_DO_CHANGE', canUndo, canRedo);
    }
  }

  updateCanDo(): void {
    this.reported = { canUndo: this.canUndo, canRedo: this.canRedo };
  }
}
