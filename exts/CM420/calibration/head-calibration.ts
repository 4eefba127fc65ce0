import { failureText } from '@/common/failure-text';
import { isRecord, type PlainRecord } from '@/common/records';
import { askAgainIfEmpty } from '@/common/timing';
import { replaceWhole } from '@/common/whole-file';
import { isMissingFile } from '@/ext-framework/core/files/machine-document';
import type { Cm420Ext } from '../device/cm420-ext';
import { headOf, isInkjetHead, isRedHead } from '../heads';
import { calibrationOf } from './calibration-state';
import { DEFAULT_HEAD, headFolderOf, localName, photoFolderPath, removeFile } from './photo-folder';

/** The machine's code for a head that was never calibrated. 404 would only say that it doesn't know the question. */
const NEVER_CALIBRATED = [-7];
/** How far the Z axis reaches down, in mm, while the head doesn't tell its own value. */
const MAX_Z = 31.5;

const CAMERA_FILES = ['global_calib.json', 'local_calib.json'];

/** These heads sit beside the laser's place, and have no camera files of their own. */
export const isOffsetHead = (type: unknown) => isInkjetHead(type) || isRedHead(type);

/**
 * Null when the machine has no such file, undefined when it could not be fetched. The difference matters: without its
 * calibration the material would seem thicker or thinner than it is, and a print would lie beside its place.
 */
async function fetchConfig(ext: Cm420Ext, folder: string, file: string): Promise<unknown> {
  /** False when the machine says that it has no such file. */
  const ask = async () => {
    try {
      const answer = await ext.apis!.downLoadConfig!({ params: { filename: `${folder}/${file}` } });
      // An empty file comes as an empty text.
      return answer !== null && !isMissingFile(answer, NEVER_CALIBRATED) && (answer || undefined);
    } catch (error) {
      if (isMissingFile(error, NEVER_CALIBRATED)) return false;
      throw error;
    }
  };
  try {
    return (await askAgainIfEmpty(ask)) || null;
  } catch (error) {
    ext.logWarn('[calibration] not fetched', file, failureText(error));
    return undefined;
  }
}

/** As `fetchConfig`, by default for the head that sits in the machine. */
export async function downloadCalibFile(
  ext: Cm420Ext,
  file: string,
  folder = headFolderOf(ext),
): Promise<unknown> {
  const isShared = CAMERA_FILES.includes(file) && isOffsetHead(headOf(ext).type);
  return fetchConfig(ext, isShared ? DEFAULT_HEAD : folder, file);
}

export function parseRecord(value: unknown): PlainRecord | undefined {
  if (typeof value !== 'string') return isRecord(value) ? value : undefined;
  try {
    return parseRecord(JSON.parse(value) ?? undefined);
  } catch {
    return undefined;
  }
}

export async function readDeviceCalibMd5(
  ext: Cm420Ext,
  folder: string,
): Promise<PlainRecord | null | undefined> {
  const answer = await fetchConfig(ext, folder, 'calib_md5.json');
  if (answer === undefined) return undefined;
  return answer ? (parseRecord(answer) ?? {}) : null;
}

const mirrorOf = (ext: Cm420Ext, folder: string) => {
  const mirror = `${photoFolderPath(ext)}/calib/${localName(folder)}`;
  return { record: `${mirror}/calib.json`, md5: `${mirror}/calib_md5.json` };
};

async function readLocal(ext: Cm420Ext, path: string): Promise<PlainRecord | undefined> {
  try {
    return (await ext.fileHelper.exists(path))
      ? parseRecord(await ext.fileHelper.read2JSON(path))
      : undefined;
  } catch {
    return undefined;
  }
}

export async function mirrorHeadCalibration(
  ext: Cm420Ext,
  folder: string,
  record: PlainRecord,
  md5?: PlainRecord | null,
): Promise<void> {
  const { fileHelper } = ext;
  const mirror = mirrorOf(ext, folder);
  // The record first: with the new digest, an older record would pass for the machine's present one.
  await replaceWhole(fileHelper, mirror.record, (next) => fileHelper.writeData(next, JSON.stringify(record)));
  if (md5?.calib) await fileHelper.writeData(mirror.md5, JSON.stringify(md5));
}

/**
 * The calibration of the head that sits in the machine, from the phone if that has the same one. Null when there is none,
 * undefined when the machine doesn't tell.
 */
export async function readHeadCalibration(ext: Cm420Ext): Promise<PlainRecord | null | undefined> {
  const state = calibrationOf(ext);
  const { sn = '' } = headOf(ext);
  const last = sn && state.head?.sn === sn ? state.head : undefined;
  const folder = headFolderOf(ext);
  const mirror = mirrorOf(ext, folder);
  const md5 = await readDeviceCalibMd5(ext, folder);
  // The user may have calibrated the head from the computer since.
  if (last && (!md5?.calib || md5.calib === last.digest)) {
    // A new connection may have cleared the state meanwhile.
    state.head ??= last;
    return last.record;
  }
  const keep = (record: PlainRecord) => {
    if (sn) state.head = { sn, record, digest: md5?.calib };
    return record;
  };
  const isSame = md5?.calib && (await readLocal(ext, mirror.md5))?.calib === md5.calib;
  if (md5 === undefined || isSame) {
    const known = await readLocal(ext, mirror.record);
    ext.logInfo('[calibration] from the phone', { folder, isKnown: Boolean(known) });
    if (known) return keep(known);
    if (md5 === undefined) return undefined;
  }
  // Meanwhile another head may have been put in.
  const answer = await downloadCalibFile(ext, 'calib.json', folder);
  if (answer === undefined) return undefined;
  const record = parseRecord(answer);
  if (record) {
    await mirrorHeadCalibration(ext, folder, record, md5).catch((error) =>
      ext.logWarn('[calibration] not kept', failureText(error)),
    );
    return keep(record);
  }
  if (md5 === null) {
    for (const path of Object.values(mirror)) await removeFile(ext, path).catch(() => undefined);
  }
  return null;
}

export const loadHeadCalibration = async (ext: Cm420Ext): Promise<PlainRecord | null> =>
  (await readHeadCalibration(ext)) ?? null;

/** How far the measuring tip reaches down to the bed, in mm. The material stops it earlier, by its thickness. */
export function maxZDistance(ext: Parameters<typeof headOf>[0]): number {
  const { head } = calibrationOf(ext);
  const distance = head && head.sn === headOf(ext).sn ? head.record.maxZVDistance : undefined;
  return typeof distance === 'number' && distance > 0 ? distance : MAX_Z;
}

export async function readMaxZDistance(ext: Cm420Ext): Promise<number> {
  await loadHeadCalibration(ext);
  return maxZDistance(ext);
}

/** Where the inkjet head touches the material, seen from the laser. */
export async function readTouchShift(ext: Cm420Ext): Promise<{ x: unknown; y: unknown } | null> {
  const { touch_offset_x: x, touch_offset_y: y } = (await loadHeadCalibration(ext)) ?? {};
  return x === undefined || y === undefined ? null : { x, y };
}
