/*
 * Gives a host plain functions that forward to the open vector editor. Replacing the path also
 * works without the editor, where it goes through the change runner to a display instead.
 */
import type { CanvasContext } from '../../core/canvas-context';
import { type DisplayQuery, resolveDisplays } from '../../core/resolve-displays';
import type { Display } from '../../displays/display';
import { PathDisplay } from '../../displays/path-display';
import type { AnchorType } from '../../geometry/path-contours';
import { VectorEditModel } from '../../vocab/tools';
import type { EditorPath, EditorPathInfo } from './path-info';
import { VectorEditMode } from './vector-edit-mode';

/** Functions for a host's panel in the vector editor. They do nothing while that is closed. */
export function vectorApi(context: CanvasContext) {
  const { changes, modes } = context;
  // Looked up again at each call, so the returned functions stay valid when the editor is closed
  // and opened again.
  const editor = () => {
    const { curSubEditMode } = modes;
    return curSubEditMode instanceof VectorEditMode ? curSubEditMode : undefined;
  };

  return {
    isVecAddMode: (): boolean => editor()?.editor.state.mode === VectorEditModel.ADD,
    updateAnchorType: (type: AnchorType): void => editor()?.updateAnchorType(type),
    toggleVectorEditorTool: (tool: { name: string; args?: { available?: boolean } }): void =>
      editor()?.toggleTools(tool),
    // The host gets null, not undefined, while the editor is closed.
    getCurEditorPathInfo: (): EditorPathInfo | null => editor()?.getCurEditorPathInfo() ?? null,
    recordSimplifyPathLog: (nodes: unknown): void => editor()?.recordSimplifyPathLog(nodes),

    /** Returns the number of anchors of the edited path. While the editor is closed, the path is given to a display. */
    updateCurEditorPath(
      { path, points }: EditorPath,
      {
        needRecord = false,
        updateDisplay = 'selected',
      }: { needRecord?: boolean; updateDisplay?: string | Display } = {},
    ): number {
      // An empty path text counts as none. Without points either, the current path is left as it
      // is.
      if (!path && !points?.length) return 0;
      const mode = editor();
      if (mode) {
        // Read before the update, which replaces the anchors, so that the log receives the nodes
        // as they were.
        const { curNodes } = mode.getCurEditorPathInfo();
        const count = mode.updateCurEditorPath({ path, points });
        if (needRecord) mode.recordSimplifyPathLog(curNodes);
        return count;
      }
      const query: DisplayQuery = updateDisplay === 'selected' ? 'selected' : [updateDisplay];
      const [display] = resolveDisplays(context, query);
      // Only a path text can be given to a display. Points alone are ignored here, as is any
      // display of another kind.
      if (!path || !(display instanceof PathDisplay)) return 0;
      changes.run({ displays: [display], attributes: 'path', needRecord }, () =>
        display.updatePath({ dPath: path }),
      );
      // The count is 0 even if the display was updated, so a host can't tell from it whether
      // anything changed.
      return 0;
    },
  };
}
