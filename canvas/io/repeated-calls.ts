import { createTaggedLogger } from '@/common/log';

const log = createTaggedLogger('[canvas]');

/** Milliseconds that should lie between two calls: each of them walks over the whole design. */
const SHORTEST_INTERVAL = { exportCanvasJSON: 1000, exportCanvasProjectJSON: 1000, getCanvasData: 500 };

const lastCalls = new Map<string, number>();

/** Tells developers of a caller that asks again and again, whichever canvas it asks. The call itself goes on. */
export function watchCall(name: keyof typeof SHORTEST_INTERVAL, now: number): void {
  const elapsed = now - (lastCalls.get(name) ?? Number.NEGATIVE_INFINITY);
  const interval = SHORTEST_INTERVAL[name];
  lastCalls.set(name, now);
  if (elapsed >= interval) return;
  log.warn(`Function executed 【${name}】 again after ${elapsed}ms, less than ${interval}ms.`);
}
