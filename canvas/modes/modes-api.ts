/*
 * Hands the host the tool and mode functions of a canvas, bound so that they work without their
 * object, together with handlers for keys. Escape, directions, Enter and the clipboard keys go to
 * the current sub-edit mode; without one, only Escape has an effect.
 */
import type { CanvasContext } from '../core/canvas-context';
import { ToolMode } from '../vocab/tools';

export function modesApi({ modes, selection }: CanvasContext) {
  return {
    get modeManager() {
      return modes.manager;
    },
    updateEditMode: modes.updateEditMode.bind(modes),
    updateEditModeCursor: modes.updateEditModeCursor.bind(modes),
    updateSubEditMode: modes.updateSubEditMode.bind(modes),
    finishCurMode: modes.finishCurMode.bind(modes),

    // Keys that the host passes on. Most of them only matter in sub-edit modes.

    onEsc(event?: unknown): void {
      if (modes.curSubEditMode) {
        modes.curSubEditMode.onEsc(event);
        return;
      }
      modes.cancelPress();
      selection.clear();
      // Ends by choosing the select tool, so another Escape finds nothing left to finish.
      if (modes.curMode !== ToolMode.SELECT) modes.finishCurMode();
    },
    onDirection: (direction: unknown) => modes.curSubEditMode?.onDirection(direction),
    onEnter: () => modes.curSubEditMode?.onEnterKey(),
    onCopy: () => modes.curSubEditMode?.onCopy(),
    onCut: () => modes.curSubEditMode?.onCut(),
    onPaste: (data: unknown) => modes.curSubEditMode?.onPaste(data),
    onDelete(): void {},
  };
}
