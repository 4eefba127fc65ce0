import { Bounds } from '@/gcode/job/bounds';
import { processingOf } from '@/gcode/job/component-parts';
import type { BoundingRect, CanvasElement } from '@/gcode/job/types';
import type { SabloMaxDevice } from '../device/sablo-max-device';

interface Selection {
  num?: number;
  data?: { id: string }[];
}

/** What the user has selected on the canvas and the job burns. */
export interface FrameSelection {
  ids: string[];
  rect: BoundingRect;
}

export async function selectionToFrame(ext: SabloMaxDevice): Promise<FrameSelection | undefined> {
  const { num = 0, data = [] } = (ext.appContext.canvasSelectedData ?? {}) as Selection;
  const displays = ext.dataSource?.currentDeviceData.displays;
  const ids = num ? data.map(({ id }) => id) : [];
  if (ids.length === 0 || !ext.canvas) return undefined;
  // A photo counts only as large as its visible part. That is found by its pixels, which are not exported.
  const dataImageExport = async () => undefined;
  const options = { ids, imageData: false, path: false, clearSelected: false, dataImageExport };
  const selected = await ext.canvas.getCanvasData({ ...options, excludeHidden: true });
  const elements = (selected as unknown as CanvasElement[]).filter(
    (element) => !(displays && processingOf(element, displays)?.processIgnore),
  );
  if (elements.length === 0) return undefined;
  // A component is framed with all its parts, so its id stands for theirs.
  const shown = new Set(elements.map(({ id, rootComponentId }) => String(rootComponentId || id)));
  return { ids: [...shown], rect: Bounds.around(elements).rect };
}
