import { withTimeout } from '@/common/timing';
import type { LaserWith } from '../device/laser-with';
import type { MarkDetection, Place } from './calibration-record';

export type PhotographedLaser = LaserWith<'snResourcePath'>;

/** Pixels of the corrected photo. */
export const PER_MM = 10;

const LIMIT_MS = 20_000;

export const photoPath = ({ appDataPath, snResourcePath }: PhotographedLaser) =>
  `${appDataPath}/${snResourcePath.calibImgPath}`;

/** Answers the photo's full path. The last photo is removed first, as it shows other marks. */
export async function photographMarks(ext: PhotographedLaser, take: () => Promise<unknown>): Promise<string> {
  const path = photoPath(ext);
  await ext.fileHelper.removeSync(path);
  await take();
  return path;
}

interface SoughtMark extends MarkDetection {
  /** Where the mark should be. */
  near: Place;
}

/** Finds marks on the last photo of the bed, in mm. Fails when one of them is missing. */
export function detectMarks(ext: PhotographedLaser, marks: readonly SoughtMark[]): Promise<Place[]> {
  const all = Promise.all(marks.map((mark) => detectMark(ext, mark)));
  return withTimeout(all, LIMIT_MS, new Error('autoAlignTimeout'));
}

async function detectMark(
  ext: PhotographedLaser,
  { detector, near, size, reach }: SoughtMark,
): Promise<Place> {
  const side = Math.round(size * PER_MM);
  const answer = await ext.zqm[detector]({
    filename: photoPath(ext).replace('localhost//', ''),
    mark_w: side,
    mark_h: side,
    roi_mn_x: (near.x - reach) * PER_MM,
    roi_mx_x: (near.x + reach) * PER_MM,
    roi_mn_y: (near.y - reach) * PER_MM,
    roi_mx_y: (near.y + reach) * PER_MM,
  });
  if (answer?.code !== 0) throw new Error(`十字识别失败 code=${answer?.code}`);
  const { x, y }: Partial<Place> = JSON.parse(answer.data?.detectResultJson ?? '{}');
  if (!(Number(x) >= 0 && Number(y) >= 0)) throw new Error(`未识别到十字: x=${x} y=${y}`);
  const found = { x: x! / PER_MM, y: y! / PER_MM };
  ext.logInfo('detectCross', { detected: found, base: near });
  return found;
}
