import type { CanvasPlugins } from './canvas-context';

export interface OperationNotice {
  /** The ids of displays. */
  addIDs?: readonly string[];
  removeIDs?: readonly string[];
}

/** Tells the plugins that an operation is about to begin, or has ended. */
export function notifyOperation(
  plugins: CanvasPlugins,
  type: string,
  { addIDs = [], removeIDs = [] }: OperationNotice,
  { phase = 'before', actionTag = null }: { phase?: 'before' | 'after'; actionTag?: string | null } = {},
): void {
  const data = { type, data: { addIDs, removeIDs }, phase, actionTag };
  plugins.notify({ eventName: 'OPERATION_EXEC', data });
}
