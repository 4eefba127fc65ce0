import { moveDisplays, resizeDisplays } from '../../commands/transform-units';
import type { CanvasContext, CanvasView } from '../../core/canvas-context';
import { completeLateText } from '../../core/late-text';
import { type DisplayQuery, resolveDisplays } from '../../core/resolve-displays';
import type { Display } from '../../displays/display';
import type { Transformed } from '../../displays/display-tree';
import { matrixIn } from '../../displays/transforms';
import { approxEqual } from '../../geometry/numbers';
import {
  alignModeTopLeft,
  alignOffset,
  fitWithin,
  limitSize,
  resizableSides,
  type SizeLimits,
} from '../../geometry/sizes';
import type { Point, Size } from '../../geometry/types';
import { DrawEvent } from '../../vocab/events';
import { displaysRect } from '../shots/shot-rects';

export interface PlaceOptions {
  /** The selection by default. */
  query?: DisplayQuery;
  width?: number;
  height?: number;
  /** The size is first fitted into this box. */
  fitSize?: Partial<Size> & SizeLimits;
  /** Shrinks displays that are larger than the work area. */
  fitToViewPort?: boolean;
  /** The share of the work area that may be filled. */
  fitViewportRatio?: number;
  /** In millimetres, or one of "left", "center" and "right" on both axes. */
  offsetX?: number | string;
  offsetY?: number | string;
  ignoreWorldPaddingOffset?: boolean;
  /** The point of the displays that the offset refers to. */
  alignMode?: string;
  needRecord?: boolean;
  afterPlaced?(move: { deltaX: number; deltaY: number }): void;
}

/** If a size differs by less than this, the displays aren't scaled. */
const SAME_LENGTH = 1e-9;
const FILLING = { displaysAsGroup: true, isUpright: true } as const;

/** Sets the size and place of displays as if they were one. */
export function placeDisplay(
  context: CanvasContext,
  { query = 'selected', ...options }: PlaceOptions = {},
): void {
  const displays = resolveDisplays(context, query);
  if (displays.length === 0) return;
  const { needRecord = true, afterPlaced } = options;
  const { changes, events, selection, view } = context;
  const before = displaysRect(displays, view);
  const commit = needRecord ? ({ attributes: 'matrix', transform: 'matrix' } as const) : {};
  changes.run({ displays, ...commit, needRecord }, () => {
    const size = targetSize(before, view, options);
    scaleTo(displays, before, size, view);
    moveDisplays(view, displays, { ...targetCorner(size, view, options), ...FILLING });
    for (const display of displays as Transformed[]) {
      display.transformUpdate?.();
      display.transformCommit?.('scale');
    }
    selection.transformer.updateGroupBounds();
  });
  placeAgainWithFonts(context, displays, options);
  // Announced again, as the host shows the selection's place and size.
  events.emit('SELECT_OBJECT', selection.payload());
  if (!afterPlaced) return;
  const { x, y } = displaysRect(displays, view);
  afterPlaced({ deltaX: x - before.x, deltaY: y - before.y });
}

/** The place of the corner of the display's box, and the display's angle and scale. */
function placeOf(display: Display, view: CanvasView): number[] {
  const { x, y } = display.getPointToRelativeElement(view);
  const { a, b, c, d } = matrixIn(display, view);
  return [x, y, a, b, c, d];
}

/** A text has no size until its font has loaded. Then all displays are placed again, unless somebody has moved them. */
function placeAgainWithFonts(
  context: CanvasContext,
  displays: Display[],
  { afterPlaced: _afterPlaced, ...options }: PlaceOptions,
): void {
  const late = displays.filter((display: Display & { isFontMissing?: boolean }) => display.isFontMissing);
  if (late.length === 0) return;
  const { view } = context;
  const places = displays.map((display) => placeOf(display, view));
  const hasStayed = (display: Display, at: number) =>
    !display.destroyed &&
    placeOf(display, view).every((value, index) => approxEqual(value, places[at]![index]!));
  const placeAgain = () => {
    for (const text of late) text.off(DrawEvent.CONTENT_UPDATED, placeAgain);
    if (!displays.every(hasStayed)) return;
    placeDisplay(context, { ...options, query: displays, needRecord: false });
    for (const display of displays) completeLateText(context, display);
  };
  for (const text of late) text.on(DrawEvent.CONTENT_UPDATED, placeAgain);
}

function contentSize({ worldWidth, worldHeight, worldPadding }: CanvasView): Size {
  const { left, right, top, bottom } = worldPadding;
  return { width: worldWidth - left - right, height: worldHeight - top - bottom };
}

function targetSize(own: Size, view: CanvasView, options: PlaceOptions): Size {
  const { fitSize, fitToViewPort, fitViewportRatio = 1 } = options;
  let { width, height } = resizableSides(options, own);
  if (fitSize) {
    const wanted = { width: width ?? own.width, height: height ?? own.height };
    ({ width, height } = limitSize(wanted, fitSize));
  }
  const size = limitSize({ width: own.width, height: own.height }, { width, height });
  if (!fitToViewPort) return size;
  const content = contentSize(view);
  return fitWithin(
    size.width,
    size.height,
    content.width * fitViewportRatio,
    content.height * fitViewportRatio,
  );
}

function scaleTo(displays: Display[], own: Size, { width, height }: Size, view: CanvasView): void {
  if (Math.abs(width - own.width) < SAME_LENGTH && Math.abs(height - own.height) < SAME_LENGTH) return;
  const side = width >= height ? { width } : { height };
  // By default lines don't keep their ratio, but a drawing that consists only of lines has to.
  resizeDisplays(view, displays, { ...side, ...FILLING, lockAspectRatio: true });
}

function targetCorner(size: Size, view: CanvasView, options: PlaceOptions): Point {
  const { offsetX = 0, offsetY = 0, ignoreWorldPaddingOffset = false, alignMode = '' } = options;
  const content = contentSize(view);
  const offset = (wanted: number | string, room: number, length: number) =>
    typeof wanted === 'number' ? wanted : alignOffset(wanted, room, length);
  const point = {
    x: offset(offsetX, content.width, size.width),
    y: offset(offsetY, content.height, size.height),
  };
  if (!ignoreWorldPaddingOffset) {
    point.x += view.worldPadding.left;
    point.y += view.worldPadding.top;
  }
  return alignModeTopLeft({ ...size, alignMode, point });
}
