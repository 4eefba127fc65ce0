/*
 * Tells plugins before and after a text's weld, alignment or letter case changes. The start step
 * compares the wanted style with the current one and returns a state, which the caller must hand
 * to the matching finish step once the displays have changed. All three kinds are sent as the same
 * 'weld' operation.
 */
import type { CanvasContext } from '../core/canvas-context';
import { notifyOperation, type OperationNotice } from '../core/operation-notice';
import type { Display } from '../displays/display';
import type { DisplayPatch } from '../vocab/display-json';

interface TextFlags {
  isWeld?: boolean;
  align?: string;
  isUppercase?: boolean;
}

const styleOf = (item: object) => (item as { style?: TextFlags }).style;

/** Changes that make a text's outlines anew. Plugins are told of them before and after. */
const CHANGES = {
  changeWeld: { field: 'isWeld', isSet: (value: unknown) => typeof value === 'boolean' },
  changeTextAlign: { field: 'align', isSet: (value: unknown) => !!value },
  changeCase: { field: 'isUppercase', isSet: (value: unknown) => typeof value === 'boolean' },
} as const;
type TextChange = keyof typeof CHANGES;

/** The changes that are going on, and their tag. */
type Started = { actionTag: string | null } & { [K in TextChange]?: boolean };

/** The notices before and after one kind of change. */
function noticesOf({ history, plugins }: CanvasContext, change: TextChange) {
  const { field, isSet } = CHANGES[change];
  const notify = (displays: readonly Display[], phase: 'before' | 'after', actionTag: string | null) => {
    // The same ids are both added and removed, since the displays stay while their outlines are
    // replaced.
    const ids = displays.map(({ id }) => id);
    notifyOperation(plugins, 'weld', { addIDs: ids, removeIDs: ids }, { phase, actionTag });
  };
  return {
    start(displays: readonly Display[], attributes: DisplayPatch, { isApply = false } = {}): Started {
      const wanted = styleOf(attributes)?.[field];
      // Must run before the attributes are applied, or no difference is left to find. One
      // differing display is enough, and the notice then names them all: wanting true for texts
      // with true and undefined is due.
      const isDue = isSet(wanted) && displays.some((display) => styleOf(display)?.[field] !== wanted);
      const actionTag = isApply ? history.actionTag : null;
      if (isDue) notify(displays, 'before', actionTag);
      return { actionTag, [change]: isDue };
    },
    finish(displays: readonly Display[], _attributes: DisplayPatch, started: Started): void {
      // Relies on the noted state, because the displays may already hold the wanted value by now.
      // The tag is the one read at the start, so both notices carry the same one.
      if (started[change]) notify(displays, 'after', started.actionTag);
    },
  };
}

/** Announces the change to the plugins. Returns a function that announces its end. */
export function notifyTextChange(
  context: CanvasContext,
  displays: Display[],
  attributes: DisplayPatch,
  isApply: boolean,
): (changed: Display[]) => void {
  // The 'before' notices go out here, while the list is built. Attributes that change both align
  // and isUppercase send two of them, and later two 'after' notices in the same order.
  const notices = (Object.keys(CHANGES) as TextChange[]).map((change) => {
    const { start, finish } = noticesOf(context, change);
    const started = start(displays, attributes, { isApply });
    return (changed: Display[]) => finish(changed, attributes, started);
  });
  return (changed) => {
    for (const finish of notices) finish(changed);
  };
}

/** For callers that change displays themselves. */
export function operationNoticesApi(context: CanvasContext) {
  const weld = noticesOf(context, 'changeWeld');
  const align = noticesOf(context, 'changeTextAlign');
  const letterCase = noticesOf(context, 'changeCase');
  return {
    sendOperationExecMsgToPlugin: (
      type: string,
      ids: OperationNotice,
      options?: Parameters<typeof notifyOperation>[3],
    ) => notifyOperation(context.plugins, type, ids, options),
    sendStartWeldMessage: weld.start,
    sendFinishWeldMessage: weld.finish,
    sendStartTextAlignMessage: align.start,
    sendFinishTextAlignMessage: align.finish,
    sendStartChangeTextCaseMessage: letterCase.start,
    sendFinishTextCaseMessage: letterCase.finish,
  };
}
