/** Folders of the printer in the app's data folder. */
export const uvFolders = {
  preview3d: 'preview3d',
  /** With one folder for each task. */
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
  /** The kit leaves it behind. */
  gcode: 'gcode.txt',
  wave: 'wave.txt',
  printerCali: 'printerCali.json',
  printerCaliValue: 'printerCaliValue.json',
  /** What the printer makes its print from. */
  input: 'input.zip',
  printFile: 'PV22',
  preLook: 'preLook.png',
  preLookThumb: 'preLook.thumb.png',
  whiteLayer: 'whiteLayer.png',
  retainedWhite: 'retainedWhite.png',
  reliefWhiteBase: 'relief_white_base.png',
  baseProfile: 'AdobeRGB1998.icc',
} as const;

/** What the app keeps for printers of this model. */
export const deviceFolderOf = ({
  basePath,
  id,
}: {
  readonly basePath: string;
  readonly id: string;
}): string => `${basePath}/${id}`;
