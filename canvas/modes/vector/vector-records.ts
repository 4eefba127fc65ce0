import type { CanvasContext } from '../../core/canvas-context';
import type { OperationRecord, RecordProps, ReplayRecord } from '../../core/operation-record';
import type { AnchorLists } from '../../geometry/anchors';
import { redraw } from '../../history/redraw';
import { SubEditMode, VectorEditAction } from '../../vocab/tools';
import { makeWay } from './edited-display';
import type { VectorState } from './vector-state';

/** One session of the editor, from opening to closing it. */
export interface VectorSession {
  /** The id of the edited display. Undefined for a new drawing. */
  readonly displayId?: string;
  /** The display's contours at the start. If they are still the same at the end, the display isn't changed. */
  readonly initial: AnchorLists;
}

/** The members of the mode that undo and redo need. The mode may have been created anew meanwhile. */
interface Replaying {
  readonly editor?: { readonly session: VectorSession; readonly state: VectorState };
  replay?(state: VectorState): void;
}

/**
 * Returns the undo or redo function that leads to the state. States are never changed, so this works whatever the canvas
 * shows now.
 */
export function leadTo(context: CanvasContext, session: VectorSession, state: VectorState): ReplayRecord {
  return () => {
    const { modes } = context;
    const current = modes.curSubEditMode as Replaying | null;
    if (current?.replay && current.editor?.state.mode === state.mode) current.replay(state);
    else {
      const options = { session, state, mode: state.mode, willRecord: false, isByHistory: true };
      modes.updateSubEditMode(SubEditMode.VECTOR_EDITOR, options);
    }
    return { skipRedraw: true };
  };
}

function leave({ modes }: CanvasContext): void {
  modes.updateSubEditMode(null, { saveChanged: false, willRecord: false, isByHistory: true });
}

export function enterRecord(context: CanvasContext, session: VectorSession, state: VectorState): RecordProps {
  return {
    action: VectorEditAction.ENTER_VECTOR_EDIT,
    selectedIDs: session.displayId ? [session.displayId] : [],
    onUndo: () => leave(context),
    onRedo: leadTo(context, session, state),
  };
}

export function exitRecord(context: CanvasContext, session: VectorSession, state: VectorState): RecordProps {
  const enter = leadTo(context, session, state);
  return {
    action: VectorEditAction.EXIT_VECTOR_EDIT,
    onUndo(stack, record: OperationRecord) {
      // The design is restored first, as the editor then hides the display in that state.
      makeWay(context, record);
      redraw(context, stack, record, false);
      return enter(stack, record);
    },
    onRedo(_stack, record: OperationRecord) {
      leave(context);
      makeWay(context, record);
    },
  };
}
