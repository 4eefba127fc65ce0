import type { CanvasContext } from './canvas-context';

/** A request that plugins and edit modes send to the canvas, under the name that it has in its table. */
export interface CanvasRequest<Data = never, Reply = unknown> {
  /** Completes before it returns: the sender reads the reply right after sending. Nothing returned, nothing replied. */
  run(context: CanvasContext, data: Data): Reply;
  /** The member of the answer that holds the reply. */
  replyIn?: 'result' | 'element' | 'hitResult';
}

/** Keeps the types of each request's data and reply, for those who send it. */
export function requestTable<T extends Record<string, CanvasRequest>>(table: T): T {
  return table;
}

/** What a request of a table is sent with. */
export type RequestData<T, Name extends keyof T> = T[Name] extends {
  run(context: CanvasContext, data: infer Data): unknown;
}
  ? Data
  : never;
export type RequestReply<T, Name extends keyof T> = T[Name] extends { run(...args: never[]): infer Reply }
  ? Reply
  : never;
