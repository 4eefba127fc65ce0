import { failureText } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import { sleep } from '@/common/timing';
import { assertWritten, hasWholeJson, replaceWhole } from '@/common/whole-file';
import { calibrationOf } from '../calibration/calibration-state';
import { ensureCameraCalibFile } from '../calibration/camera-calibration';
import { type PhotoFile, photoFolderPath, photoPath } from '../calibration/photo-folder';
import type { Cm420Ext } from '../device/cm420-ext';
import { correctionConfig } from './correction-config';

/** The algorithm kit's numbers for the two corrections. Its request spells the field `funtion`. */
export const CorrectFunction = { NEAR: 2, FAR: 5 } as const;

/** The kit did not find the rings by which it locates the bed. */
export const FIND_RING_FAILED = -503;
const HINT_MS = 2000;
const HINT_PROBES = 3;
const PROBE_PAUSE_MS = 300;
const WITHOUT_HINT: readonly number[] = [1, 2, 3];

interface KitAnswer {
  code: number;
  msg?: string;
  message?: string;
}

/** Functions of the algorithm kit that only this machine uses. */
export interface CameraKit {
  correctImageGVCameraSync?(options: { path: string; funtion: number; thick: number }): Promise<KitAnswer>;
  nearCamStitchSync?(options: { jsonData: string }): Promise<KitAnswer>;
}

export const kitOf = ({ zqm }: Cm420Ext) => zqm as unknown as CameraKit;
export const kitMessage = ({ msg, message }: KitAnswer) => msg || message || '';

export class CameraCorrectError extends Error {
  override readonly name = 'CameraCorrectError';

  constructor(
    readonly code: number,
    funtion: number,
    message: string,
  ) {
    const camera = funtion === CorrectFunction.NEAR ? '近景' : '远景';
    super(`[cm420 camera] ${camera}矫正算法失败 code=${code} msg=${message}`);
  }
}

async function prepareFolder(ext: Cm420Ext): Promise<void> {
  const folder = photoFolderPath(ext);
  const { prepared } = calibrationOf(ext);
  if (prepared.has(folder)) return;
  const { fileHelper } = ext;
  const write = (path: string, content: unknown) =>
    replaceWhole(fileHelper, path, (next) => fileHelper.writeData(next, JSON.stringify(content)));
  const provide = async (path: string, make: () => Promise<boolean>) => {
    try {
      const isThere = await make();
      if (!isThere) ext.logWarn('[cm420 camera] missing', path);
      return isThere;
    } catch (error) {
      ext.logWarn('[cm420 camera] not prepared', path, failureText(error));
      return false;
    }
  };
  const config = `${folder}/gv_config.json`;
  // Asked again although the file is there, as the camera may have been exchanged.
  const provideCamera = (file: PhotoFile, name: string) => {
    const path = photoPath(ext, file);
    return provide(path, async () => {
      const intrinsics = await ext.readings.getCameraCalibrationParams(name);
      if (!intrinsics) return hasWholeJson(fileHelper, path);
      await write(path, intrinsics);
      return true;
    });
  };
  const isWhole = [
    await provide(config, async () => {
      if (!(await hasWholeJson(fileHelper, config))) await write(config, correctionConfig);
      return true;
    }),
    await provideCamera('globalCam', 'far'),
    await provideCamera('localCam', 'near'),
  ];
  if (isWhole.every(Boolean)) prepared.add(folder);
}

/** Tells the native diagnosis which rings the kit has missed. */
async function tellMissingRings(ext: Cm420Ext, funtion: number): Promise<void> {
  if (WITHOUT_HINT.includes(funtion)) return;
  const { fileHelper } = ext;
  const stem = `${photoFolderPath(ext)}/${funtion === 4 ? '' : 'correct_'}`;
  const hint = `${stem}ring_detect_failed.json`;
  try {
    for (let probe = 1; !(await fileHelper.exists(hint)); probe++) {
      if (probe === HINT_PROBES) return;
      await sleep(PROBE_PAUSE_MS);
    }
    const found = await fileHelper.read2JSON(hint);
    const positions = isRecord(found) ? found.failed_positions : undefined;
    if (!Array.isArray(positions) || !positions.length) return;
    const picture = `${stem}extract_ring_img.jpg`;
    const imgPath = (await fileHelper.exists(picture)) ? picture : '';
    ext.emitExtMsg('ext:cm420:ringDetectHint', { positions, imgPath });
  } catch (error) {
    ext.logWarn('[cm420 camera] ring hint', failureText(error));
  }
}

/** Corrects the picture so that every point lies in its place on the bed. Answers where the kit has left the result. */
export async function correctImage(
  ext: Cm420Ext,
  thick: number,
  { correctKey, funtion }: { correctKey: PhotoFile; funtion: number },
): Promise<string> {
  await ensureCameraCalibFile(ext, funtion === CorrectFunction.NEAR ? 'localCalib' : 'globalCalib');
  await prepareFolder(ext);
  const corrected = photoPath(ext, correctKey);
  // On a full phone the kit may fail to write without saying so: then the last picture would pass for the new one.
  await ext.fileHelper.removeSync(corrected);
  const answer = await kitOf(ext).correctImageGVCameraSync?.({ path: photoFolderPath(ext), funtion, thick });
  if (!answer) throw new Error('[cm420 camera] the kit corrects no pictures');
  if (answer.code === 0) {
    await assertWritten(ext.fileHelper, corrected);
    return corrected;
  }
  if (answer.code === FIND_RING_FAILED) {
    await Promise.race([tellMissingRings(ext, funtion), sleep(HINT_MS)]);
  }
  throw new CameraCorrectError(answer.code, funtion, kitMessage(answer));
}
