import { type PartElement, processingOf } from '@/gcode/job/component-parts';
import type { ProjectDataSource } from '../../contract/project-data';

type CanvasElements = Record<string, unknown>[];

export interface JobShot {
  canvas: HTMLCanvasElement;
  /** The PNG as a data URL. */
  picture: string;
}

/** Draws the displays that are processed. `choose` may leave out further elements of the canvas. */
export async function shootJob(
  { canvasManager, currentDeviceData: { displays } }: ProjectDataSource,
  choose: (elements: CanvasElements) => CanvasElements,
  scaleNum = 2,
): Promise<JobShot | undefined> {
  const elements = await canvasManager.canvas.getCanvasData({
    vectorScaleNum: 30,
    imageData: false,
    path: false,
    // Only the ids are needed. Trimming would take seconds for ten photos, and the memory for all their pixels.
    trimImage: false,
    excludeHidden: true,
  });
  const chosen = choose(elements) as unknown as PartElement[];
  const displayIds = chosen.flatMap((element) => {
    const { id, rootComponentId } = element;
    // A component is drawn as a whole, with its parts.
    return processingOf(element, displays)?.processIgnore === false ? String(rootComponentId || id) : [];
  });
  const shot = await canvasManager.currentCanvas.getSpecifiedDisplaysShotById({ displayIds, scaleNum });
  return shot ? { canvas: shot.canvas, picture: shot.canvas.toDataURL('image/png', 0.8) } : undefined;
}
