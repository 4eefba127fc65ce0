import type { Display } from '../displays/display';
import type { CanvasContext } from './canvas-context';
import { type DisplayQuery, resolveDisplays } from './resolve-displays';

/**
 * Before a design is emptied or replaced: what is edited lies outside of it, would outlast it, and come back into the next
 * one. Without a step in the history, unless what follows has one.
 */
export function endEdit({ modes }: CanvasContext, willRecord = false): void {
  if (modes.curSubEditMode) modes.updateSubEditMode(null, { willRecord, autoSelected: false });
}

/**
 * The displays that a command takes off the design or replaces. What is being edited lies outside of it, perhaps as something
 * else: the edit ends first, unless only what belongs to it is meant.
 */
export function resolveWhole(context: CanvasContext, query: DisplayQuery): Display[] {
  const { history, modes } = context;
  const displays = resolveDisplays(context, query);
  // A photo is edited beside the design, and comes back as it was left.
  const isEdited = modes.curSubEditMode && !history.guest;
  if (!isEdited || displays.every(({ isPart }) => isPart)) return displays;
  endEdit(context, true);
  return resolveDisplays(
    context,
    displays.map(({ id }) => id),
  );
}
