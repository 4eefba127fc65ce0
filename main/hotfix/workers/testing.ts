import type { WorkerLike } from './worker-client';
import type { WorkerScope } from './worker-scope';

/** A worker on this thread: what it does with its global scope, it does with the given one. */
export function workerHere(start: (scope: WorkerScope) => void): WorkerLike {
  const { port1, port2 } = new MessageChannel();
  start(port1 as unknown as WorkerScope);
  port1.start();
  port2.start();
  return Object.assign(port2, { terminate: () => port2.close() }) as unknown as WorkerLike;
}
