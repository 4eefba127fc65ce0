/*
 * Makes the preview picture of a job: it picks the canvas elements that the job processes, has the
 * canvas draw just these, and writes the result as a PNG into the app's data folder. Without
 * displays, mode or canvas nothing is drawn or written.
 */
import type { ProcessMode } from '../../contract/processing';
import type { DisplayProcessing } from '../../contract/project-data';
import type { DeviceExtBase } from '../base/device-ext-base';

const PNG_PREFIX = 'data:image/png;base64,';

export interface PreviewShotOptions {
  scale?: number;
  /** Relative to the app data folder. */
  fileName?: string;
}

/** Draws the displays that take part in the job and saves the picture beside the job's files. */
export async function takePreviewShot(
  ext: DeviceExtBase,
  { scale = 2, fileName }: PreviewShotOptions,
): Promise<{ canvas: HTMLCanvasElement } | undefined> {
  const { displays, mode } = ext.dataSource?.currentDeviceData ?? {};
  const { canvas } = ext;
  if (!displays || !mode || !canvas) return undefined;
  const displayIds = await processedIds(ext, displays, mode);
  const shot = await canvas.getSpecifiedDisplaysShotById({ displayIds, scaleNum: scale, mode: 'pixi' });
  // The file is written from base64, so the data URL's prefix, which isn't part of the picture,
  // must go.
  const picture = shot.canvas.toDataURL('image/png', 0.8).replace(PNG_PREFIX, '');
  const file = fileName ?? ext.taskManager.getTask(ext.deviceInfo.snCode ?? '').currentTaskPreview;
  await ext.fileHelper.write(`${ext.appDataPath}/${file}`, picture, { encoding: 'base64' });
  return shot;
}

async function processedIds(
  ext: DeviceExtBase,
  displays: Map<string, DisplayProcessing>,
  mode: ProcessMode,
): Promise<string[]> {
  const elements = await ext.canvas!.getCanvasData({ vectorScaleNum: 30, imageData: false, path: false });
  // Without a filter for the mode all kinds are kept. With one, a kind that it doesn't list is
  // dropped.
  const kept = ext.config.previewFilter?.[mode];
  return elements
    .filter((element) => !kept || kept[kindOf(element)])
    .map(({ id }) => String(id))
    .filter((id) => displays.has(id) && !displays.get(id)!.processIgnore);
}

function kindOf({ type, isFill }: Record<string, unknown>) {
  // Comes first, so a bitmap stays a BITMAP even if `isFill` is set.
  if (type === 'BITMAP') return 'BITMAP';
  return isFill ? 'VECTOR_FILL' : 'VECTOR';
}
