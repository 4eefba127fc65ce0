import { createTaggedLogger } from '@/common/log';

const log = createTaggedLogger('[canvas]');

/** The shortest time between two calls, in milliseconds. Each call goes through the whole design. */
const SHORTEST_INTERVAL = { exportCanvasJSON: 1000, exportCanvasProjectJSON: 1000, getCanvasData: 500 };

const lastCalls = new Map<string, number>();

/** Warns developers if a function is called too often, on whatever canvas. The call itself isn't stopped. */
export function watchCall(name: keyof typeof SHORTEST_INTERVAL, now: number): void {
  const elapsed = now - (lastCalls.get(name) ?? Number.NEGATIVE_INFINITY);
  const interval = SHORTEST_INTERVAL[name];
  lastCalls.set(name, now);
  if (elapsed >= interval) return;
  log.warn(`Function executed 【${name}】 again after ${elapsed}ms, less than ${interval}ms.`);
}
