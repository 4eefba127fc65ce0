import { defaultPrinterCali } from '@/exts/PV220/model/printer-calibration';
import { defaultCisCalibration } from '@/exts/PV220/model/sensor-calibration';

// The state of a printer before anybody has used it.

/** Settings that have no value until the app stores one. */
const unset = [
  'tempUnit',
  'printCaliComplete',
  'motionCaliZPlaneDegree',
  'cisLinearExposureDpi300',
  'rBestRegions',
  'gBestRegions',
  'bBestRegions',
];

export const configs = {
  initCaliComplete: true,
  cisAlignCaliComplete: true,
  guideStep: 6,
  noRasterEnable: false,
  printHeadOverheatThreshold: 45,
  linearToHeadDistance: 12,
  bestPrintHeight: 6,
  bestScanHeight: 5,
  measureXPos: 200,
  rollerMaterialYPos: 0,
  rollerMaterialZPos: 60,
  processCount: 12,
  processTotalTime: 54_000,
  standbyTime: 360_000,
  airPurifierRunTime: 3600,
  airPurifierSpeed: 2,
  fillLightPower: 50,
  beepEnable: true,
  ...Object.fromEntries(unset.map((name) => [name, undefined])),
};

/** The switches for what a person can do to the printer. */
export const createSwitches = (sku: number) => ({
  sku,
  plate: 1,
  objectHeight: 3,
  plateTilt: 12,
  frontDoorOpen: false,
  rearDoorOpen: false,
  headTemp: 32,
  inkLevel: 80,
  cyanMissing: false,
  whiteStirring: 0,
  /** The seconds for which the printer cares for its heads before a print, and for which a print dries. */
  headCare: 0,
  drying: 0,
  /** The seconds for which the printer reports to be idle between two steps of a print. */
  rest: 0,
  wasteFull: false,
  wasteMissing: false,
  filter: true,
  rotary: false,
  rollStand: false,
  laminator: false,
  asleep: false,
  lowPower: false,
  moveFails: false,
  sensorDirty: false,
  nothingFound: false,
  otherPhonePrints: false,
  /** Nobody has set it up yet. */
  newFromBox: false,
  /** The code of an alarm that lasts. */
  alarm: 0,
});

/** The printer's files, by file type and name. */
export const createFiles = (): Record<string, string> => ({
  '3/printerCali.json': JSON.stringify(defaultPrinterCali()),
  '3/wave.txt': 'wave 1\n',
  '3/cisCalibData.json': JSON.stringify(defaultCisCalibration()),
  '3/comCalibData.json': '{}',
});
