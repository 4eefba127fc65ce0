import type { CanvasContext } from '../../core/canvas-context';
import type { OperationRecord, RecordProps, ReplayRecord } from '../../core/operation-record';
import type { AnchorLists } from '../../geometry/anchors';
import { redraw } from '../../history/redraw';
import { SubEditMode, VectorEditAction } from '../../vocab/tools';
import { makeWay } from './edited-display';
import type { VectorState } from './vector-state';

/** One spell of editing, from the way in to the way out. */
export interface VectorSession {
  /** The id of the edited display; none for a new drawing. */
  readonly displayId?: string;
  /** What the display shows: as long as the contours are these, it needs no change. */
  readonly initial: AnchorLists;
}

/** What undo and redo need of the mode, which may be another object by then. */
interface Replaying {
  readonly editor?: { readonly session: VectorSession; readonly state: VectorState };
  replay?(state: VectorState): void;
}

/**
 * Pen and node editor share these functions for all that can be undone. Since a state is one value that nobody changes, each step
 * leads to it, from wherever the canvas is.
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
      // The design first: the editor hides its display as it was.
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
