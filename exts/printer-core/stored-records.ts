import { failureRecord } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';

type Keeper = Pick<DeviceExtBase, 'instanceId' | 'storage' | 'logWarn'>;

/** Records about the tasks of one printer, which outlive the app. What the phone refuses to store lasts as long as it. */
export class StoredRecords<T extends { id: string }> {
  private known: { key: string; records: readonly T[] } = { key: '', records: [] };

  constructor(
    private readonly ext: Keeper,
    private readonly name: string,
  ) {}

  get all(): readonly T[] {
    // A printer has its serial number only once it has told it.
    const key = `${this.name}:${this.ext.instanceId}`;
    if (this.known.key !== key) {
      const stored = this.ext.storage.get<unknown>(key, []);
      // Earlier versions kept some ids alone.
      const toRecord = (row: unknown) => (typeof row === 'string' ? { id: row } : row);
      const records = Array.isArray(stored) ? stored.map(toRecord).filter(isRecord) : [];
      this.known = { key, records: records as T[] };
    }
    return this.known.records;
  }

  /** In the place of the one with the same id. */
  put(record: T): void {
    this.write([...this.all.filter(({ id }) => id !== record.id), record]);
  }

  remove(id: string): void {
    if (this.all.some((record) => record.id === id))
      this.write(this.all.filter((record) => record.id !== id));
  }

  private write(records: readonly T[]): void {
    this.known = { ...this.known, records };
    try {
      this.ext.storage.set(this.known.key, records);
    } catch (error) {
      this.ext.logWarn('the phone does not store', this.name, failureRecord(error));
    }
  }
}
