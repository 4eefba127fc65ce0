import type { CanvasContext } from './canvas-context';

/**
 * Before a design is emptied or replaced: what is edited lies outside of it, would outlast it, and come back into the next
 * one. Without a step in the history, unless what follows has one.
 */
export function endEdit({ modes }: CanvasContext, willRecord = false): void {
  if (modes.curSubEditMode) modes.updateSubEditMode(null, { willRecord, autoSelected: false });
}
