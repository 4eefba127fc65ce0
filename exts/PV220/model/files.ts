/** Folders of the printer in the app's data folder. */
export const uvFolders = {
  preview3d: 'preview3d',
  /** Has one folder for each task. */
  task: 'task',
  resume: 'resume',
  calibration: 'calibration',
  render: 'render',
} as const;

/** Below the app data folder itself. */
export const sharedFolders = {
  scanResults: 'temp_project/cisScanRes',
  icc: 'pv220/icc',
} as const;

export const uvFiles = {
  sliceParam: 'slice_param.json',
  warpDepthParam: 'warp_depth_param.json',
  prnParam: 'prn_param.json',
  userConfig: 'userConfig.json',
  workDescription: 'workDes.json',
  /** The kit leaves this file behind. */
  gcode: 'gcode.txt',
  wave: 'wave.txt',
  printerCali: 'printerCali.json',
  printerCaliValue: 'printerCaliValue.json',
  /** The archive from which the printer makes its print. */
  input: 'input.zip',
  printFile: 'PV22',
  preLook: 'preLook.png',
  preLookThumb: 'preLook.thumb.png',
  whiteLayer: 'whiteLayer.png',
  retainedWhite: 'retainedWhite.png',
  reliefWhiteBase: 'relief_white_base.png',
  baseProfile: 'AdobeRGB1998.icc',
} as const;

/** The folder for files of this printer model. */
export const deviceFolderOf = ({
  basePath,
  id,
}: {
  readonly basePath: string;
  readonly id: string;
}): string => `${basePath}/${id}`;
