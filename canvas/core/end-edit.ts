import type { Display } from '../displays/display';
import type { CanvasContext } from './canvas-context';
import { type DisplayQuery, resolveDisplays } from './resolve-displays';

/**
 * Ends the present edit. To be called before a design is emptied or replaced: the edited display lies outside of the design,
 * so it would remain and be added to the next one. Recorded only if the following change is, too.
 */
export function endEdit({ modes }: CanvasContext, willRecord = false): void {
  if (modes.curSubEditMode) modes.updateSubEditMode(null, { willRecord, autoSelected: false });
}

/**
 * The displays that a command is about to remove or replace. If something is being edited, the edit ends first, as the
 * edited display lies outside of the design and may have another form there. If all displays are parts of what is edited,
 * the edit goes on.
 */
export function resolveWhole(context: CanvasContext, query: DisplayQuery): Display[] {
  const { history, modes } = context;
  const displays = resolveDisplays(context, query);
  // A photo is edited separately from the design and is put back unchanged, so this needs no end of the edit.
  const isEdited = modes.curSubEditMode && !history.guest;
  if (!isEdited || displays.every(({ isPart }) => isPart)) return displays;
  endEdit(context, true);
  return resolveDisplays(
    context,
    displays.map(({ id }) => id),
  );
}
