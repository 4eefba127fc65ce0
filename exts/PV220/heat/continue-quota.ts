import { isRecord } from '@/common/records';
import { type AwakeTime, measureAwake } from '@/common/sleep-watch';
import { CONTINUE_PENDING_MS, OVERHEAT_CONTINUE_LIMIT } from '../model/open-constants';

export interface QuotaRecord {
  taskId: string;
  used: number;
}

type Log = (event: string, details: object) => void;

const PREFIX = 'PV220_OVERHEAT_CONTINUE';
const NO_SERIAL = `${PREFIX}:unknown`;
const NEXT_TASK = '<next>';

/**
 * Counts how often a job that was paused because of an overheated head has been continued. Survives a reload of the page.
 */
export class OverheatContinueQuota {
  /** A continued job that has not been seen to print again yet. The time in which the phone sleeps doesn't count. */
  private pending?: { taskId: string; age: AwakeTime };

  constructor(
    private readonly log: Log,
    private readonly serialNumber: () => unknown,
  ) {}

  key(): string {
    const serial = String(this.serialNumber() ?? '')
      .trim()
      .toLowerCase();
    if (serial) return `${PREFIX}:${serial}`;
    this.log('quota.key.noSn', {});
    return NO_SERIAL;
  }

  private usedBy(taskId: string): number {
    const record = this.read();
    return record?.taskId === taskId ? record.used : 0;
  }

  hasQuota(taskId: string): boolean {
    return !taskId || this.usedBy(taskId) < OVERHEAT_CONTINUE_LIMIT;
  }

  /** Counts as continued once the job prints again. */
  markPending(taskId: string): void {
    if (!taskId) return;
    this.dropPending();
    this.pending = { taskId, age: measureAwake(CONTINUE_PENDING_MS) };
    this.log('quota.markPending', { taskId });
  }

  markPendingForNextTask(): void {
    this.markPending(NEXT_TASK);
  }

  /** To be called when the job prints. Answers whether that uses up one of the allowed times. */
  settlePending(taskId: string): boolean {
    if (!this.pending || !taskId) return false;
    const { taskId: marked, age } = this.pending;
    const ageMs = age.elapsed;
    const mark = { taskId: marked, ageMs };
    this.dropPending();
    if (marked !== taskId && marked !== NEXT_TASK) {
      this.log('quota.settle.skip', { why: 'taskMismatch', mark, taskId });
      return false;
    }
    if (ageMs > CONTINUE_PENDING_MS) {
      this.log('quota.settle.skip', { why: 'pendingExpired', mark, taskId });
      return false;
    }
    const used = this.usedBy(taskId) + 1;
    this.write({ taskId, used });
    this.log('quota.consumed', { key: this.key(), taskId, used });
    return true;
  }

  clearPending(reason: string): void {
    if (!this.pending) return;
    this.log('quota.clearPending', { reason, taskId: this.pending.taskId });
    this.dropPending();
  }

  private dropPending(): void {
    this.pending?.age.end();
    this.pending = undefined;
  }

  /** Each job has a count of its own. */
  syncTask(taskId: string): void {
    const record = this.read();
    if (!taskId || !record || record.taskId === taskId) return;
    this.log('quota.reset', { key: this.key(), from: record.taskId, to: taskId });
    this.clear();
  }

  debugSnapshot(): { key: string; record: QuotaRecord | undefined } {
    return { key: this.key(), record: this.read() };
  }

  /** An unreadable record counts as none. */
  read(): QuotaRecord | undefined {
    try {
      const record: unknown = JSON.parse(localStorage.getItem(this.key()) ?? 'null');
      if (!isRecord(record) || typeof record.taskId !== 'string') return undefined;
      const { taskId, used } = record;
      return { taskId, used: typeof used === 'number' && used >= 0 ? used : 0 };
    } catch {
      return undefined;
    }
  }

  write(record: QuotaRecord): void {
    try {
      localStorage.setItem(this.key(), JSON.stringify(record));
    } catch (error) {
      this.log('quota.write.failed', { error: String(error) });
    }
  }

  clear(): void {
    try {
      localStorage.removeItem(this.key());
    } catch (error) {
      this.log('quota.clear.failed', { error: String(error) });
    }
  }
}
