import type { WorkerLike } from './worker-client';
import type { WorkerScope } from './worker-scope';

/** Runs a worker on the current thread, for tests. It uses the given scope instead of the global one. */
export function workerHere(start: (scope: WorkerScope) => void): WorkerLike {
  const { port1, port2 } = new MessageChannel();
  start(port1 as unknown as WorkerScope);
  port1.start();
  port2.start();
  return Object.assign(port2, { terminate: () => port2.close() }) as unknown as WorkerLike;
}
