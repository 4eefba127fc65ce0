import type { CanvasContext } from '../core/canvas-context';
import type { PointerInput } from '../core/pointer-input';
import { pointDistance } from '../geometry/points';
import { ModifierKey } from '../vocab/tools';

/** The right button selects, but drags nothing. */
export const RIGHT_BUTTON = 2;

/** In screen pixels. A press that moves less than this is a tap, as a finger never stays quite still. */
const TAP_REACH = 4;

export const isDrag = (press: PointerInput, { screen }: PointerInput) =>
  pointDistance(press.screen, screen) > TAP_REACH;

/** Whether a press adds to the selection. */
export function isAdding({ config, options, selection }: CanvasContext, input: PointerInput): boolean {
  const key = options.shortcutKeyConfig?.multiSelectKey as ModifierKey;
  return selection.isMulti || (config.pointer.multiSelectEnabled && input[ModifierKey[key] ?? 'shiftKey']);
}
