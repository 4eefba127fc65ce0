import { copyData } from '@/common/plain-data';
import type { CanvasContext } from './canvas-context';

/**
 * Runs work that only reads the design, with the design as it would be if the sub-edit mode ended now. The edit itself goes
 * on. A host may save at any moment, and the record has to include what the user is editing.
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
