/*
 * Gives the rest of the program one shared client per worker module, and a function that makes
 * socket clients. Each shared client gets a function that creates its worker, not the worker
 * itself, so importing this module doesn't construct these workers here. The operations are
 * imported as types only: they tell the compiler what a client can call, without loading the
 * worker's code into the importing thread.
 */
import type { CacheOperations } from './cacheWorker';
import type { CameraOperations } from './cameraWorker';
import type { DxfOperations } from './dxfWorker';
import type { OutlineOperations } from './outlineWorker';
import type { PathSimplifyOperations } from './pathSimplifyWorker';
import type { PotraceOperations } from './potraceWorker';
import type { ShapeMatchOperations } from './shapeMatchWorker';
import { SocketClient } from './socket-client';
import type { SvgPathCombinedOperations } from './svgPathCombinedWorker';
import { PortReplyClient, ReqIdClient } from './worker-client';

// The bundler only finds a worker if its file name is written directly in the call.

export const cacheWorker = new PortReplyClient<CacheOperations>(
  () => new Worker(new URL('./cacheWorker.ts', import.meta.url), { type: 'module' }),
);
export const cameraWorker = new ReqIdClient<CameraOperations>(
  () => new Worker(new URL('./cameraWorker.ts', import.meta.url), { type: 'module' }),
);
export const outlineWorker = new ReqIdClient<OutlineOperations>(
  () => new Worker(new URL('./outlineWorker.ts', import.meta.url), { type: 'module' }),
);
export const pathSimplifyWorker = new PortReplyClient<PathSimplifyOperations>(
  () => new Worker(new URL('./pathSimplifyWorker.ts', import.meta.url), { type: 'module' }),
);
export const shapeMatchWorker = new ReqIdClient<ShapeMatchOperations>(
  () => new Worker(new URL('./shapeMatchWorker.ts', import.meta.url), { type: 'module' }),
);
export const svgPathCombinedWorker = new PortReplyClient<SvgPathCombinedOperations>(
  () => new Worker(new URL('./svgPathCombinedWorker.ts', import.meta.url), { type: 'module' }),
);
/**
 * The kind of client has to suit the worker's end: `dxfWorker.ts` answers through
 * `ReqIdWorkerRpc`, hence `ReqIdClient` here.
 */
export const dxfWorker = new ReqIdClient<DxfOperations>(
  () => new Worker(new URL('./dxfWorker.ts', import.meta.url), { type: 'module' }),
);
export const potraceWorker = new PortReplyClient<PotraceOperations>(
  () => new Worker(new URL('./potraceWorker.ts', import.meta.url), { type: 'module' }),
);

/** Each device needs its own client. */
export function createSocketClient(): SocketClient {
  // Unlike above, the worker itself is passed, so each call starts another one at once.
  return new SocketClient(new Worker(new URL('./socketWorker.ts', import.meta.url), { type: 'module' }));
}
