import { isRecord, type PlainRecord } from '@/common/records';

/** One processing task in the phone's store. */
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

/** The picture and the estimated time of a task are set only once. Later reports are not more accurate. */
function isFinal(field: string, stored: unknown): boolean {
  return field === 'imgUrl' ? Boolean(stored) : field === 'totalTime' && Number(stored) > 0;
}

/** The stored record, updated with the fields of the new one. Nested records are merged as well. */
export function mergeTask<T extends PlainRecord>(stored: T, next: PlainRecord): T {
  const merged: PlainRecord = { ...stored };
  for (const [field, value] of Object.entries(next)) {
    const old = stored[field];
    if (isFinal(field, old) || (isEmpty(value) && old !== undefined)) continue;
    merged[field] = isRecord(value) && isRecord(old) ? mergeTask(old, value) : value;
  }
  return merged as T;
}
