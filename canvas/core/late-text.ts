import type { Display } from '../displays/display';
import type { CanvasContext } from './canvas-context';
import type { DisplaySnapshot } from './operation-record';

/**
 * Called when a text's font has loaded late, or a picture without a stated size. Only now the display has its real size.
 * This is no step of the user, so the newest state in the history is corrected. Otherwise redo would restore the wrong size.
 */
export function completeLateText({ changes, history, scene, selection }: CanvasContext, text: Display): void {
  const { undoStack, initOperation } = history.stack;
  const newest = [initOperation, ...undoStack].findLast((record) => record?.curAttributes?.has(text.id));
  const read = () => history.snapshot([text]).curAttributes.get(text.id);
  // During a drag, the state is read at the place where the display would be without the drag.
  const snapshot = selection.drag ? selection.drag.atRest(text, read) : read();
  if (newest && snapshot) (newest.curAttributes as Map<string, DisplaySnapshot>).set(text.id, snapshot);
  changes.announce('all', () => [scene.record(text)]);
}
