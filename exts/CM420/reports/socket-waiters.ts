import { startLimit } from '@/common/timing';
import type { AwaitedTopic } from './topics';

/** The user has ended what he waited for: no failure of the machine. */
export class DeviceCancellation extends Error {
  override readonly name = 'DeviceCancellation';
  readonly isDeviceCancellation = true;

  constructor(key: string) {
    super(`waitForSocketEvent aborted: ${key}`);
  }
}

export const isDeviceCancellation = (error: unknown): boolean =>
  (error as Partial<DeviceCancellation> | undefined)?.isDeviceCancellation === true;

export function throwIfCanceled(signal?: AbortSignal): void {
  if (signal?.aborted) throw new DeviceCancellation('operation');
}

interface Waiter {
  key: string;
  /** Whose report it is that ends the wait; that of any machine when absent. */
  owner?: object;
  release(data: unknown): void;
}

const waiters: Waiter[] = [];

/** Resolves with the machine's next report of that kind. Belongs ahead of the command that the report answers. */
export function waitForSocketEvent(
  key: AwaitedTopic,
  timeoutMs: number,
  signal?: AbortSignal,
  owner?: object,
): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const cancel = () => end(() => reject(new DeviceCancellation(key)));
    const stopLimit = startLimit(timeoutMs, () => {
      end(() => reject(new Error(`waitForSocketEvent timeout: ${key}`)));
    });
    const waiter: Waiter = { key, owner, release: (data) => end(() => resolve(data)) };
    const end = (settle: () => void) => {
      const at = waiters.indexOf(waiter);
      if (at >= 0) waiters.splice(at, 1);
      stopLimit();
      signal?.removeEventListener('abort', cancel);
      settle();
    };
    waiters.push(waiter);
    signal?.addEventListener('abort', cancel, { once: true });
    if (signal?.aborted) cancel();
  });
}

/** One report ends one wait, the oldest. False when nobody waits. */
export function releaseWaiter(key: AwaitedTopic, data: unknown, owner: object): boolean {
  const waiter = waiters.find((known) => known.key === key && (!known.owner || known.owner === owner));
  waiter?.release(data);
  return waiter !== undefined;
}

/**
 * Sends a command and waits for the report of its end. When the command fails, the wait ends with it: the next
 * report belongs to the next attempt.
 */
export async function commandUntilReport(
  send: () => Promise<unknown>,
  wait: (signal: AbortSignal) => Promise<unknown>,
  signal?: AbortSignal,
): Promise<unknown> {
  const attempt = new AbortController();
  const cancel = () => attempt.abort();
  if (signal?.aborted) cancel();
  signal?.addEventListener('abort', cancel, { once: true });
  try {
    const [data] = await Promise.all([wait(attempt.signal), send()]);
    return data;
  } finally {
    signal?.removeEventListener('abort', cancel);
    cancel();
  }
}
