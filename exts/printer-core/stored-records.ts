import { failureRecord } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';

type Keeper = Pick<DeviceExtBase, 'instanceId' | 'storage' | 'logWarn'>;

/** Stored records about the tasks of one printer. Records that the phone fails to store last until the app ends. */
export class StoredRecords<T extends { id: string }> {
  private known: { key: string; records: readonly T[] } = { key: '', records: [] };

  constructor(
    private readonly ext: Keeper,
    private readonly name: string,
  ) {}

  get all(): readonly T[] {
    // The id changes when the printer has told its serial number.
    const key = `${this.name}:${this.ext.instanceId}`;
    if (this.known.key !== key) {
      const stored = this.ext.storage.get<unknown>(key, []);
      // Earlier versions stored some records as bare ids.
      const toRecord = (row: unknown) => (typeof row === 'string' ? { id: row } : row);
      const records = Array.isArray(stored) ? stored.map(toRecord).filter(isRecord) : [];
      this.known = { key, records: records as T[] };
    }
    return this.known.records;
  }

  /** Replaces the record with the same id. */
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
