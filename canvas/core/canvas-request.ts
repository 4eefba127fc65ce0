import type { CanvasContext } from './canvas-context';

/** A request that plugins and edit modes send to the canvas, under the name that it has in its table. */
export interface CanvasRequest<Data = never, Reply = unknown> {
  /** Completes before it returns: the sender reads the reply right after sending. Nothing returned, nothing replied. */
  run(context: CanvasContext, data: Data): Reply;
  /** The member of the answer that holds the reply. */
  replyIn?: 'result' | 'element' | 'hitResult';
}

/** Holds that each entry is a request, and keeps its own types. */
export function requestTable<T extends Record<string, CanvasRequest>>(table: T): T {
  return table;
}
