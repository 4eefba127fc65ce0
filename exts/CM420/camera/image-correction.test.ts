/*
 * Runs `correctImage` against a phone whose files are a map in memory, and checks which lens data
 * is left afterwards. The cases differ in what the machine answers when asked for its lens, and in
 * whether the phone can still write. After a first correction the calibration is invalidated and
 * the machine answers anew, which shows when it is asked again.
 */
import { expect, test } from 'vitest';
import { invalidateCameraCalibration } from '../calibration/camera-calibration';
import { photoFolderPath, photoPath } from '../calibration/photo-folder';
import type { Cm420Ext } from '../device/cm420-ext';
import { correctionConfig } from './correction-config';
import { CorrectFunction, correctImage } from './image-correction';

test.each([
  ['an exchanged camera is corrected by its own lens', 'G1', async () => ({ fx: 2 }), { fx: 2 }],
  ['a machine that tells nothing leaves what is known', 'G2', async () => null, { fx: 1 }],
  ['a failed question leaves what is known', 'G3', () => Promise.reject(new Error('busy')), { fx: 1 }],
  ['a full phone keeps what is known', 'FULL', async () => ({ fx: 2 }), { fx: 1 }],
])('%s', async (_, snCode, getCameraCalibrationParams, expected) => {
  const files = new Map<string, string>();
  const ext = {
    appDataPath: '/app',
    deviceInfo: { snCode },
    fileHelper: {
      exists: async (path: string) => files.has(path),
      read2JSON: async (path: string) => JSON.parse(files.get(path)!),
      // The full phone stores nothing and answers false instead of throwing.
      writeData: async (path: string, text: string) =>
        snCode === 'FULL' ? false : void files.set(path, text),
      emptyAppDirSync: async (path: string) => void files.delete(path),
      removeSync: async (path: string) => void files.delete(path),
      rename: async (path: string, newPath: string) => void files.set(newPath, files.get(path)!),
    },
    readings: { getCameraCalibrationParams },
    zqm: {
      async correctImageGVCameraSync() {
        // The kit reports success in both cases. On the full phone it leaves no picture, so the
        // missing file is the one sign of the failure.
        if (snCode !== 'FULL') files.set(photoPath(ext, 'globalCorrect'), 'photo');
        return { code: 0 };
      },
    },
    logInfo() {},
    logWarn() {},
  } as unknown as Cm420Ext;
  const lens = photoPath(ext, 'globalCam');
  files.set(lens, JSON.stringify({ fx: 1 }));
  // The phone has lost its power while the settings of the kit were being written: half of the file is left.
  const config = `${photoFolderPath(ext)}/gv_config.json`;
  files.set(config, '{"devi');
  const correct = async () => {
    const photo = correctImage(ext, 2, { correctKey: 'globalCorrect', funtion: CorrectFunction.FAR });
    // A refused or empty lens answer doesn't stop the correction. Just the full phone makes it
    // reject, once the kit's result turns out to be missing.
    await (snCode === 'FULL' ? expect(photo).rejects.toThrow('has not written') : photo);
  };
  await correct();
  expect(JSON.parse(files.get(lens)!)).toEqual(expected);
  if (snCode !== 'FULL') expect(JSON.parse(files.get(config)!)).toEqual(correctionConfig);

  // The machine was off meanwhile, so its camera may have been exchanged.
  Object.assign(ext.readings, { getCameraCalibrationParams: async () => ({ fx: 3 }) });
  // In the first case the folder already counts as prepared, so without this call the next
  // correction would not ask for the lens and { fx: 2 } would stay.
  await invalidateCameraCalibration(ext);
  await correct();
  expect(JSON.parse(files.get(lens)!)).toEqual(snCode === 'FULL' ? expected : { fx: 3 });

  if (snCode === 'FULL') return;
  // Half a file counts as none: the machine is asked until it answers.
  files.set(lens, '{"f');
  await invalidateCameraCalibration(ext);
  // The calibration is invalidated once for both rounds. After null the folder must not count as
  // prepared, or the second round would never fetch { fx: 4 }.
  for (const answer of [null, { fx: 4 }]) {
    Object.assign(ext.readings, { getCameraCalibrationParams: async () => answer });
    await correct();
  }
  expect(JSON.parse(files.get(lens)!)).toEqual({ fx: 4 });
});
