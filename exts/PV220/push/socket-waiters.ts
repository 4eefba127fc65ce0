import { startLimit } from '@/common/timing';
import type { PushTopic } from '../model/push-topics';
import type { PushData } from '../uv-printer';

interface Waiter {
  resolve(data: PushData): void;
  fail(error: Error): void;
}

/** A cancellation is no failure: who waits tells them apart by this mark. */
export class DeviceCancellation extends Error {
  readonly isDeviceCancellation = true;
}

/** Who waits for a report of one printer. */
export class SocketWaiters {
  private readonly waiting = new Map<PushTopic, Waiter[]>();

  /** Ask before the request is sent whose outcome the report tells. */
  waitForSocketEvent(topic: PushTopic, ms: number, signal?: AbortSignal): Promise<PushData> {
    return new Promise((resolve, reject) => {
      const aborted = () => new DeviceCancellation(`waitForSocketEvent aborted: ${topic}`);
      if (signal?.aborted) {
        reject(aborted());
        return;
      }
      const end = <T>(settle: (value: T) => void) => {
        return (value: T) => {
          stopLimit();
          signal?.removeEventListener('abort', onAbort);
          const list = this.waiting.get(topic) ?? [];
          this.waiting.set(
            topic,
            list.filter((other) => other !== waiter),
          );
          settle(value);
        };
      };
      const waiter: Waiter = { resolve: end(resolve), fail: end(reject) };
      const onAbort = () => waiter.fail(aborted());
      const stopLimit = startLimit(ms, () => waiter.fail(new Error(`waitForSocketEvent timeout: ${topic}`)));
      signal?.addEventListener('abort', onAbort);
      this.waiting.set(topic, [...(this.waiting.get(topic) ?? []), waiter]);
    });
  }

  /** One report serves the one who has waited longest. */
  serve(topic: PushTopic, data: PushData): void {
    this.waiting.get(topic)?.[0]?.resolve(data);
  }

  /** Nothing that was begun is reported any more, but under the topics that are kept. */
  failAll(reason: string, kept: readonly PushTopic[] = []): void {
    const failed = [...this.waiting].filter(([topic]) => !kept.includes(topic));
    for (const waiter of failed.flatMap(([, list]) => list)) waiter.fail(new Error(reason));
  }
}
