import type { CanvasContext, CanvasScene } from '../core/canvas-context';
import { byOrder, topOrder } from '../core/display-order';
import { removeDisplays } from '../core/remove-displays';
import type { Display } from '../displays/display';
import type { OperationRecordType } from '../vocab/events';

export interface ReplaceOptions {
  autoSelected?: boolean;
  willRecord?: boolean;
}

interface Replacement {
  old?: readonly Display[];
  /** What undo selects. By default this is the current selection. */
  prevSelectedIDs?: readonly string[];
  next: Display[];
  /** Orders and groups the new displays. Returns the groups that are to be selected as a whole. */
  arrange?(): readonly string[];
}

/** Moves the displays to the top, in their present order. */
export function putOnTop(scene: CanvasScene, displays: readonly Display[]): void {
  const moved = new Set(displays);
  const top = topOrder(scene.query().filter((display) => !moved.has(display)));
  [...displays].sort(byOrder).forEach((display, index) => {
    display.zOrder = top + index + 1;
  });
}

/** Replaces old displays by new ones in one step of the history. The caller decides where the new ones lie in the order. */
export function replaceDisplays(
  context: CanvasContext,
  type: OperationRecordType,
  { old = [], next, arrange, prevSelectedIDs = context.selection.ids }: Replacement,
  { autoSelected = true, willRecord = true }: ReplaceOptions = {},
): void {
  const { changes, scene, selection } = context;
  const removeIDs = old.map(({ id }) => id);
  const addIDs = next.map(({ id }) => id);
  const prevSelectedGroupTags = [...selection.groupTags];
  const change = {
    type,
    displays: next,
    operation: { type, addIDs, removeIDs },
    needRecord: willRecord,
    record: () => ({
      prevSelectedIDs,
      nextSelectedIDs: selection.ids,
      prevSelectedGroupTags,
      nextSelectedGroupTags: [...selection.groupTags],
    }),
    effectData: { removeIDs },
  };
  changes.run(change, () => {
    // The new ones come first, so that their layers and groups are never empty, which would remove them.
    if (next.length > 0) scene.add(next, { autoSelected: false, ignoreUpdateZOrder: true });
    if (old.length > 0) removeDisplays(context, [...old], {});
    const groupTags = arrange?.() ?? [];
    scene.renumber();
    scene.refreshAttributes(next);
    if (autoSelected) selection.select(next, groupTags);
  });
}
