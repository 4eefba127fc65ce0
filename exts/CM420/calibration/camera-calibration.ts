import { failureText } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import { replaceWhole } from '@/common/whole-file';
import type { Cm420Ext } from '../device/cm420-ext';
import { headOf, isHeadTypeTransient, isInkjetHead } from '../heads';
import { calibrationGate, calibrationOf } from './calibration-state';
import { downloadCalibFile, isOffsetHead, loadHeadCalibration, parseRecord } from './head-calibration';
import { photoFiles, photoFolderPath, photoPath, removeFile } from './photo-folder';

/** The far camera sees the whole bed, the near one what lies below it. */
type CameraScope = 'global' | 'local';
type CalibFile = 'globalCalib' | 'localCalib';

const EMPTY = ['', 'null', '{}'];

/** Fetches the camera's calibration for the present head. Answers whether the phone has it. */
export async function ensureCameraCalibFile(
  ext: Cm420Ext,
  file: CalibFile,
  { isRenewed = false } = {},
): Promise<boolean> {
  const path = photoPath(ext, file);
  const { fetched } = calibrationOf(ext);
  try {
    const isKnown = fetched.has(path) && (await ext.fileHelper.exists(path));
    if (isKnown && !isRenewed) return true;
    const answer = await downloadCalibFile(ext, photoFiles[file]);
    // The head was exchanged meanwhile: this is the old one's file.
    if (fetched !== calibrationOf(ext).fetched) return ensureCameraCalibFile(ext, file);
    // The computer may be writing the file just now: half of it must not replace the whole one.
    if (isKnown && answer !== null && !parseRecord(answer)) return true;
    const text = isRecord(answer) ? JSON.stringify(answer) : String(answer ?? '');
    if (EMPTY.includes(text.trim())) {
      ext.logInfo('[calibration] the camera is not calibrated', file);
      return false;
    }
    if (isKnown && fetched.get(path) === text) return true;
    const { fileHelper } = ext;
    await replaceWhole(fileHelper, path, (next) => fileHelper.writeData(next, text));
    fetched.set(path, text);
    return true;
  } catch (error) {
    ext.logWarn('[calibration] camera file', file, failureText(error));
    return false;
  }
}

/** Whether the camera's pictures can be corrected, so that they fit the bed. */
export async function checkCameraCalibData(ext: Cm420Ext, camera: CameraScope): Promise<boolean> {
  if (calibrationGate.isOpen) return true;
  try {
    // The user may have calibrated the camera from the computer since the connection.
    if (!(await ensureCameraCalibFile(ext, `${camera}Calib`, { isRenewed: true }))) return false;
    if (!isOffsetHead(headOf(ext).type)) return true;
    const { touch_offset_x: x, touch_offset_y: y } = (await loadHeadCalibration(ext)) ?? {};
    return Boolean(x && y);
  } catch (error) {
    ext.logWarn('[calibration] gate', camera, failureText(error));
    return false;
  }
}

export async function isCameraCalibrated(ext: Cm420Ext): Promise<boolean> {
  return (await checkCameraCalibData(ext, 'global')) && (await checkCameraCalibData(ext, 'local'));
}

/** To be called when another head or camera may sit in the machine. */
export async function invalidateCameraCalibration(ext: Cm420Ext): Promise<void> {
  const state = calibrationOf(ext);
  state.head = undefined;
  state.fetched = new Map();
  state.prepared.delete(photoFolderPath(ext));
  state.lastProbedHead = '';
  for (const file of ['globalCalib', 'localCalib'] as const) {
    const path = photoPath(ext, file);
    try {
      if (await ext.fileHelper.exists(path)) await removeFile(ext, path);
    } catch (error) {
      ext.logWarn('[calibration] not removed', file, failureText(error));
    }
  }
}

/** Fetches in advance what the first picture will need. If something is missing, the user is only told when he takes one. */
export async function probeCameraCalibration(ext: Cm420Ext): Promise<void> {
  const state = calibrationOf(ext);
  const { sn, type, direction } = headOf(ext);
  const isUnsettled = isHeadTypeTransient(type) || (!isInkjetHead(type) && direction === 'unknown');
  if (!sn || isUnsettled || sn === state.lastProbedHead) return;
  state.lastProbedHead = sn;
  try {
    const [far, near] = [await checkCameraCalibData(ext, 'global'), await checkCameraCalibData(ext, 'local')];
    if (!far || !near) ext.logInfo('[calibration] incomplete', { sn, far, near });
  } catch (error) {
    ext.logWarn('[calibration] probe', failureText(error));
  }
}
