/*
 * Maps named requests to calls on the context's history, so that a sender needs only a name and a
 * payload.
 */
import type { CanvasContext, CanvasModes } from '../core/canvas-context';
import { requestTable } from '../core/canvas-request';
import type { RecordOptions, RecordProps } from '../core/operation-record';
import type { Display } from '../displays/display';

interface RecordRequest {
  props?: RecordProps | ((modes: CanvasModes) => RecordProps);
  /** Whether the record consists only of the props. */
  ignoreSelected?: boolean;
  objs?: Display[];
  options?: RecordOptions;
}

export const historyRequests = requestTable({
  RECORD: {
    run({ history, modes }: CanvasContext, { props, ignoreSelected, objs = [], options }: RecordRequest) {
      // A function is called only when the request runs, so it sees the modes of that moment.
      const own = typeof props === 'function' ? props(modes) : props;
      // `objs` is left unused in this case.
      if (ignoreSelected) history.recordFinal(own ?? {}, options);
      else history.record(objs, own, options);
    },
  },
  UNDO: {
    run({ history }) {
      history.undo();
    },
  },
  REDO: {
    run({ history }) {
      history.redo();
    },
  },
  GENERATOR_RECORD_ID: {
    run({ history }, { cb }: { cb(actionTag: string): void }) {
      // The tag is handed to the callback before `run` returns.
      cb(history.actionTag);
    },
  },
});
