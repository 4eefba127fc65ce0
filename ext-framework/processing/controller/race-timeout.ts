import { withTimeout } from '@/common/timing';

/** Settles as the operation does, or rejects with "Timed out". The operation itself isn't stopped. */
export function raceTimeout<T>(operation: Promise<T>, ms: number): Promise<T> {
  return withTimeout(operation, ms, new Error('Timed out'));
}
