import { withTimeout } from '@/common/timing';

/** The longest that one connect or reconnect is waited for. */
export const CONNECT_BUDGET_MS = 360_000;

/** Waits for the operation, at most `limit`; it is not cancelled then, only no longer waited for. */
export function withBudget<T>(operation: () => Promise<T>, limit: number, message: string): Promise<T> {
  return withTimeout(operation, limit, Object.assign(new Error(message), { code: 'timeout' }));
}

export function isBudgetTimeout(error: unknown): boolean {
  return typeof error === 'object' && error !== null && 'code' in error && error.code === 'timeout';
}
