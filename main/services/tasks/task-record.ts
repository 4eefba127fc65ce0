import { isRecord, type PlainRecord } from '@/common/records';

/** One processing task as the phone's store keeps it. */
export interface TaskRecord {
  id: string;
  orderId?: string | number;
  sideId?: string | number;
  currentStatus?: string;
  cannotReconnect?: boolean;
  manualSet?: boolean;
  imgUrl?: string;
  /** Seconds. */
  totalTime?: number;
  [field: string]: unknown;
}

const isEmpty = (value: unknown) => value === undefined || value === null || value === '' || value === 0;

/** The picture and the estimate of a task are made once: later reports don't know them better. */
function isFinal(field: string, stored: unknown): boolean {
  return field === 'imgUrl' ? Boolean(stored) : field === 'totalTime' && Number(stored) > 0;
}

/** The stored record with what the new one knows, record by record. */
export function mergeTask<T extends PlainRecord>(stored: T, next: PlainRecord): T {
  const merged: PlainRecord = { ...stored };
  for (const [field, value] of Object.entries(next)) {
    const old = stored[field];
    if (isFinal(field, old) || (isEmpty(value) && old !== undefined)) continue;
    merged[field] = isRecord(value) && isRecord(old) ? mergeTask(old, value) : value;
  }
  return merged as T;
}
