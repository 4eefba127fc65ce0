import type { ProjectDataSource } from '../../contract/project-data';

type CanvasElements = Record<string, unknown>[];

export interface JobShot {
  canvas: HTMLCanvasElement;
  /** The PNG as a data address. */
  picture: string;
}

/** Draws the displays that are processed; `choose` may leave more of the canvas's elements out. */
export async function shootJob(
  { canvasManager, currentDeviceData: { displays } }: ProjectDataSource,
  choose: (elements: CanvasElements) => CanvasElements,
  scaleNum = 2,
): Promise<JobShot | undefined> {
  const elements = await canvasManager.canvas.getCanvasData({
    vectorScaleNum: 30,
    imageData: false,
    path: false,
  });
  const displayIds = choose(elements)
    .map(({ id }) => String(id))
    .filter((id) => displays.get(id)?.processIgnore === false);
  const shot = await canvasManager.currentCanvas.getSpecifiedDisplaysShotById({ displayIds, scaleNum });
  return shot ? { canvas: shot.canvas, picture: shot.canvas.toDataURL('image/png', 0.8) } : undefined;
}
