import { withTimeout } from '@/common/timing';

/** Settles as the operation does, or fails with "Timed out"; the operation itself goes on. */
export function raceTimeout<T>(operation: Promise<T>, ms: number): Promise<T> {
  return withTimeout(operation, ms, new Error('Timed out'));
}
