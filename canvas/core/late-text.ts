import type { Display } from '../displays/display';
import type { CanvasContext } from './canvas-context';
import type { DisplaySnapshot } from './operation-record';

/**
 * A text whose font has loaded late is as large only now as it was meant to be, and so is a picture that said nothing of
 * its size. That is no step of the user's: the state that the history holds of it is completed, or redo would change it.
 */
export function completeLateText({ changes, history, scene, selection }: CanvasContext, text: Display): void {
  const { undoStack, initOperation } = history.stack;
  const newest = [initOperation, ...undoStack].findLast((record) => record?.curAttributes?.has(text.id));
  const read = () => history.snapshot([text]).curAttributes.get(text.id);
  // In the middle of a drag it lies where it never was.
  const snapshot = selection.drag ? selection.drag.atRest(text, read) : read();
  if (newest && snapshot) (newest.curAttributes as Map<string, DisplaySnapshot>).set(text.id, snapshot);
  changes.announce('all', () => [scene.record(text)]);
}
