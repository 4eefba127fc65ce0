/** The short name of the printers, with which their print files begin. */
const PRINT = 'PV21';

export const PrintFile = {
  HEAD: `${PRINT}.pd`,
  PRINT: `${PRINT}.prn`,
  PARAMS: 'prn_param.json',
  CALIBRATION: 'printerCali.json',
  WORK: 'workDes.json',
  OPTIONS: 'optConfig.json',
  PREVIEW_OPTIONS: 'previewConfig.json',
  PROGRESS: 'progressValue.txt',
  ARCHIVE: 'output.zip',
  IMAGE: 'preLook.png',
  THUMB: 'preLook.thumb.png',
  COLOR_STRIP: 'preLook.colorStrip.png',
  WHITE_LAYER: 'whiteLayer.png',
} as const;

/** For a project without a name. */
export const UNNAMED_PROJECT = 'vyxFile.vyx';
