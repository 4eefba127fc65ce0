import { copyData, pickFields } from '@/common/plain-data';
import type { CanvasContext } from '../../core/canvas-context';
import { topOrder } from '../../core/display-order';
import type { OperationRecord } from '../../core/operation-record';
import { removeDisplays } from '../../core/remove-displays';
import type { Display } from '../../displays/display';
import type { OutlinedDisplay } from '../../displays/display-paths';
import { createDisplayFn } from '../../displays/factory';
import { KGraphic } from '../../displays/k-graphic';
import { HANDED_ON_KEYS } from '../../displays/style-record';
import { matrixIn } from '../../displays/transforms';
import {
  type AnchorList,
  type AnchorLists,
  HandleSlot,
  toAnchorLists,
  toContour,
  visibleHandle,
} from '../../geometry/anchors';
import { IDENTITY } from '../../geometry/matrix';
import { contourCommands, PathContours } from '../../geometry/path-contours';
import { PathData } from '../../geometry/path-data';
import { pointsNear } from '../../geometry/points';
import { findAttributes } from '../../history/redraw';
import type { DisplayPatch } from '../../vocab/display-json';
import { DisplayType } from '../../vocab/display-types';

/** The fields that a path takes over from the display that it replaces. */
const KEPT = [...HANDED_ON_KEYS, 'fillRule', 'customData', 'processId'] as const;

/** The number of decimals, which is enough for every machine. */
const PRECISION = 8;

/** The contours of the display, in world coordinates. */
export function readContours({ services, view }: CanvasContext, display: Display | undefined): AnchorLists {
  const path = (display as OutlinedDisplay | undefined)?.toPathData?.();
  if (!path) return [];
  const contours = new PathContours().fromPathData(path.transform(matrixIn(display!, view)));
  return toAnchorLists(contours.getPoints(), services.newId);
}

/** Whether a contour has any length. Drawings may have very short lines, and loops with a single anchor. */
function isDrawn({ anchors, isClosed }: AnchorList): boolean {
  if (anchors.length < 2 && !isClosed) return false;
  return anchors.some(
    (anchor) =>
      visibleHandle(anchor, HandleSlot.IN) ||
      visibleHandle(anchor, HandleSlot.OUT) ||
      !pointsNear(anchor.position, anchors[0]!.position),
  );
}

export const pathTextOf = (lists: AnchorLists): string =>
  PathData.fromCommands(contourCommands(lists.map(toContour)))
    .transform(IDENTITY, { fractionPrecision: PRECISION })
    .toString();

const keptOf = (display: Display): DisplayPatch => ({
  ...Object.fromEntries(KEPT.map((name) => [name, display[name as keyof Display]])),
  ...copyData(display.displayStyle),
});

/**
 * Makes a path of the contours, to replace the display or to be added to the current layer. Undefined if nothing would be
 * visible.
 */
function createPath(
  { config }: CanvasContext,
  old: Display | undefined,
  lists: AnchorLists,
): Display | undefined {
  const dPath = pathTextOf(lists.filter(isDrawn));
  if (!dPath) return undefined;
  const own = old ? keptOf(old) : pickFields(config.displayConfig, ['layerTag', 'layerColor']);
  const path = createDisplayFn(DisplayType.PATH, { ...own, dPath });
  if (path?.isVaild()) {
    if (old) path.id = old.id;
    return path;
  }
  // All nodes lie at the same point.
  path?.destroy();
  return undefined;
}

/** Replaces the display by such a path for a moment, without any event. Returns a function that puts the display back. */
export function swapForPath(
  context: CanvasContext,
  old: Display | undefined,
  lists: AnchorLists,
): () => void {
  const { scene, view } = context;
  const { displayLayer } = view;
  const path = createPath(context, old, lists);
  const at = old?.parent ? displayLayer.getChildIndex(old) : undefined;
  const order = old?.zOrder ?? topOrder(scene.query()) + 1;
  old?.removeFromParent();
  if (path) {
    scene.prepare([path]);
    path.zOrder = order;
    displayLayer.addChild(path);
    if (!old) scene.renumber();
  }
  return () => {
    path?.destroy({ children: true });
    if (old && at !== undefined) displayLayer.addChildAt(old, at);
  };
}

/**
 * Replaces the display by a path, or adds the path to the current layer if there was none. Without contours, the display is
 * removed. Only to be called inside of a change.
 */
export function replaceByPath(
  context: CanvasContext,
  old: Display | undefined,
  lists: AnchorLists,
): Display | undefined {
  const { events, id: canvasId, plugins, scene } = context;
  const path = createPath(context, old, lists);
  if (!path) {
    if (old) removeDisplays(context, [old], { forceUploadCloud: true });
    return undefined;
  }
  if (old) {
    // Only the display itself is removed. Its layer and group are still needed by the path.
    const removed = scene.record(old);
    scene.remove([old]);
    events.emit('DISPLAYS_REMOVED', [removed], { canvasId, forceUploadCloud: true });
    plugins.notify({ eventName: 'DISPLAYS_REMOVED', data: { removeEles: [removed] } });
  }
  scene.add([path], { autoSelected: false, ignoreUpdateZOrder: !!old });
  if (old instanceof KGraphic && path instanceof KGraphic) handOverLine(old, path);
  return path;
}

/** Moves the line of a gradient, which a host shows over the display, to the path. */
function handOverLine(old: KGraphic, path: KGraphic): void {
  const { scaleLine } = old;
  if (!scaleLine) return;
  scaleLine.replaceAttachedDisplay(path, old);
  path.scaleLine = scaleLine;
  scaleLine.updateEndPoints(0);
}

/**
 * Called before the history restores displays. It can only set attributes, but not turn a path back into a rectangle. So
 * displays whose type has changed are removed, and the history builds them anew.
 */
export function makeWay({ history, scene }: CanvasContext, { curIDs = new Set() }: OperationRecord): void {
  const changed = scene.query({ scope: 'all', ids: [...curIDs] }).filter((display) => {
    const known = findAttributes(history.stack, display.id);
    return known && known.type !== display.type;
  });
  if (changed.length > 0) scene.remove(changed);
}
