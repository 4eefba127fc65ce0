import type { CanvasContext } from './canvas-context';

/** A request that plugins and edit modes send to the canvas. Its name is its key in the table. */
export interface CanvasRequest<Data = never, Reply = unknown> {
  /** Must be synchronous, as the sender reads the reply right after sending. If nothing is returned, no reply is sent. */
  run(context: CanvasContext, data: Data): Reply;
  /** The field of the answer for the reply. */
  replyIn?: 'result' | 'element' | 'hitResult';
}

/** Makes sure that all entries are requests, without losing their own types. */
export function requestTable<T extends Record<string, CanvasRequest>>(table: T): T {
  return table;
}
