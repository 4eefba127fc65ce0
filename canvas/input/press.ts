import type { CanvasContext } from '../core/canvas-context';
import type { PointerInput } from '../core/pointer-input';
import { pointDistance } from '../geometry/points';
import type { Point } from '../geometry/types';
import { ModifierKey } from '../vocab/tools';

export interface Press {
  pointerType: string;
  /** In pixels of the drawing surface. */
  screen: Point;
}

/** The right button selects, but drags nothing. */
export const RIGHT_BUTTON = 2;

/** In screen pixels. A press that moves less than this is a tap, as a finger never stays quite still. */
const TAP_REACH = 4;
/** Wider where a tap would move something, as that would then be burnt or printed beside its place. */
const TOUCH_TAP_REACH = 9;

export const isDrag = (press: PointerInput, { screen }: PointerInput) =>
  pointDistance(press.screen, screen) > TAP_REACH;

/** As `isDrag`, for a press that would move a shape, a handle or a line. */
export const movesObject = (press: Press, { screen }: Pick<Press, 'screen'>) =>
  pointDistance(press.screen, screen) > (press.pointerType === 'touch' ? TOUCH_TAP_REACH : TAP_REACH);

/** Whether a press adds to the selection. */
export function isAdding({ config, options, selection }: CanvasContext, input: PointerInput): boolean {
  const key = options.shortcutKeyConfig?.multiSelectKey as ModifierKey;
  return selection.isMulti || (config.pointer.multiSelectEnabled && input[ModifierKey[key] ?? 'shiftKey']);
}
