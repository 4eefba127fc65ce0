/*
 * Decides whether a double click opens an editor, and which one. After the guards the pending
 * press is cancelled, and the type of the only selected display picks the sub-edit mode. Text,
 * components and masked bitmaps have their own modes, and other displays with a path go to the
 * vector editor if it is enabled.
 */
import type { CanvasContext } from '../core/canvas-context';
import type { PointerInput } from '../core/pointer-input';
import { getMaskObject } from '../displays/bitmap/bitmap-mask';
import type { Display } from '../displays/display';
import type { PathData } from '../geometry/path-data';
import { pickAt } from '../selection/select';
import { DisplayType } from '../vocab/display-types';
import { SubEditMode, ToolMode } from '../vocab/tools';

/** Modes that use a double click for something else. */
const DEAF_MODES: readonly unknown[] = [
  SubEditMode.COMPOUND_PATH_EDIT,
  SubEditMode.TANGENT_LINE_EDIT,
  SubEditMode.COMPONENT_EDIT,
];

/** Starts to edit the selected display, if it has an editor. */
export function openByDoubleClick(context: CanvasContext, { screen, world }: PointerInput): void {
  const { modes, options, selection } = context;
  const { enableDBClick } = selection.transformer.options;
  const [display, ...others] = selection.displays;
  if (!enableDBClick || modes.curMode !== ToolMode.SELECT || DEAF_MODES.includes(modes.curSubEditModeName))
    return;
  if (!display?.enableTransform || others.length > 0) return;
  // The click has to hit the display itself, in world coordinates, or the selection's bounds, in
  // screen coordinates. So it still works on an empty part of the bounds or where another display
  // lies on top.
  if (pickAt(context, world) !== display && !selection.transformer.groupBounds.contains(screen)) return;

  // The second press may have started a drag.
  modes.cancelPress();
  if (display.type === DisplayType.TEXT) {
    const text = { target: display, globalPoint: screen, willRecord: true };
    modes.updateSubEditMode(SubEditMode.TEXT_EDIT, text);
  } else if (display.type === DisplayType.COMPONENT) {
    const component = { target: display.id, willRecord: true, enterPoint: world };
    modes.updateSubEditMode(SubEditMode.COMPONENT_EDIT, component);
  } else if (display.type === DisplayType.BITMAP) {
    const maskId = getMaskObject(display)?.id;
    const mask = { target: display.id, maskId, type: 'update', willRecord: true };
    // A bitmap without a mask opens nothing, and doesn't fall through to the vector editor.
    if (maskId) modes.updateSubEditMode(SubEditMode.BITMAP_MASK, mask);
  } else if (options.vectorEditorConfig?.enable && hasPath(display)) {
    const { id } = display;
    selection.clear();
    modes.updateSubEditMode(SubEditMode.VECTOR_EDITOR, { display: id });
    options.vectorEditorConfig.lifeCycleConfig?.onStart?.();
  }
}

function hasPath(display: Display & { toPathData?(): PathData }): boolean {
  // A display without toPathData gives 0 here, like one with an empty path.
  return (display.toPathData?.().commands.length ?? 0) > 0;
}
