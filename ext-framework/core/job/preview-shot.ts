/*
 * Has the current mode's job drawn by shootJob, letting through just the element kinds that the
 * device's preview filter allows, and writes the picture into the app data folder. Without a data
 * source or a shot, nothing is written and the caller gets undefined.
 */
import type { DeviceExtBase } from '../base/device-ext-base';
import { type JobShot, shootJob } from './job-shot';

const PNG_PREFIX = 'data:image/png;base64,';

export interface PreviewShotOptions {
  scale?: number;
  /** Relative to the app data folder. */
  fileName?: string;
}

/** Saves a picture of the job next to its files. */
export async function takePreviewShot(
  ext: DeviceExtBase,
  { scale, fileName }: PreviewShotOptions,
): Promise<JobShot | undefined> {
  const { dataSource, config } = ext;
  if (!dataSource) return undefined;
  // Without a filter for this mode every element is kept. With one, a kind that it doesn't list is
  // dropped.
  const kept = config.previewFilter?.[dataSource.currentDeviceData.mode];
  const shot = await shootJob(
    dataSource,
    (elements) => elements.filter((element) => !kept || kept[kindOf(element)]),
    scale,
  );
  if (!shot) return undefined;
  const file = fileName ?? ext.taskManager.getTask(ext.deviceInfo.snCode ?? '').currentTaskPreview;
  // The text is written as base64, so the data address prefix has to be cut off first.
  await ext.fileHelper.write(`${ext.appDataPath}/${file}`, shot.picture.replace(PNG_PREFIX, ''), {
    encoding: 'base64',
  });
  return shot;
}

function kindOf({ type, isFill }: Record<string, unknown>) {
  if (type === 'BITMAP') return 'BITMAP';
  return isFill ? 'VECTOR_FILL' : 'VECTOR';
}
