import { copyData } from '@/common/plain-data';
import type { CanvasContext } from './canvas-context';

/**
 * Runs the work, which only reads, on the design as it would be if the sub-edit mode ended now. A host saves at any moment:
 * what the user is editing must be in the record, and the edit goes on.
 */
export function readFinishedDesign<T>(context: CanvasContext, work: () => T): T {
  const { modes, scene } = context;
  const mode = modes.curSubEditMode;
  if (!mode?.layDown) return work();
  const { groupMap, layerMap } = scene;
  const orders = scene.all().map((display) => ({ display, zOrder: display.zOrder }));
  scene.groupMap = copyData(groupMap);
  scene.layerMap = copyData(layerMap);
  let takeBack: (() => void) | undefined;
  try {
    takeBack = mode.layDown();
    const used = new Set(scene.query().map(({ groupTag }) => groupTag));
    for (const tag of Object.keys(scene.groupMap)) if (!used.has(tag)) delete scene.groupMap[tag];
    return work();
  } finally {
    takeBack?.();
    for (const { display, zOrder } of orders) display.zOrder = zOrder;
    Object.assign(scene, { groupMap, layerMap });
  }
}
