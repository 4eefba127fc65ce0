/** Files that belong to one machine. */
export const resourcePath = {
  capture: 'capture.png',
  calibImgPath: 'background.jpg',
  previewPath: 'preview.png',
  measurePath: 'measure.png',
  calibrationPreview: 'calibration_preview.png',
  calibJsonPath: 'global_calib.json',
  irJsonPata: 'global_ir.json',
  localIrTxtPath: 'local_ir.txt',
  flCalibForBigBluePath: 'fl_calib_BIG_BLUE.json',
  consistencyPreviewPath: 'consistency.png',
  consistencyJsonPath: 'consistency.json',
  consistencyTmpJsonPath: 'consistency.tmp.json',
  consistencyHashPath: 'consistency.hash',
  reportDataPath: 'reportData.json',
} as const;

/**
 * Derived from the keys, not from the file names, so a file that is added above is accepted at
 * once, and a misspelt key fails to compile instead of giving an undefined path.
 */
export type ResourceFile = keyof typeof resourcePath;
