/*
 * Holds the measures and programs by which the calibrations of the laser models differ. Full
 * records stand next to partial ones, which have to be laid over a full record before they can
 * serve as one. Programs are stored as functions, so their text is only made when called, and the
 * focus border can depend on the LaserInfo it is given. In each pair of BASE_POSITIONS, the lights
 * share x and lie 24 mm apart in y, as in 122 - 98.
 */
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { holeModel } from '../installation';
import type { CalibrationRecord } from './calibration-record';
import { lr390Focus, lr390FocusBorder, sabloMaxFocus, sabloMaxFocusBorder } from './programs/focus-programs';
import { lr360RedBlue, lr390Light, lr390RedBlue, sabloMaxRedBlue } from './programs/red-blue-programs';

/** Also for the models that share its bed. */
export const sabloMaxCalibration: CalibrationRecord = {
  BASE_POSITIONS: { blue: { x: 110, y: 98 }, red: { x: 110, y: 122 } },
  markDetection: { detector: 'LR340DetectMarkSync', size: 4.4, reach: 7 },
  redBlueCalibrationTxt: sabloMaxRedBlue,
  IMAGE_DST_W_H: 2200,
  photoOffset: { x: 20, y: 0 },
  supportFocus: true,
  focusTxt: sabloMaxFocus,
  focusBorderTxt: sabloMaxFocusBorder,
  needPfThickness: false,
  MAX_THICKNESS: 145,
  FOCUS_STEP_INDEX: { PREPARATIONS: 0, CARVING: 1, SELECT_CALIBRATION_VALUE: 2, COMPLETE: 3 },
  supportConsistencyCalibration: false,
  consistencyModelAssetUrl: '',
};

/**
 * Lacks required fields such as markDetection and needPfThickness, so it is no CalibrationRecord
 * by itself. "satisfies" still checks the fields that are there.
 */
export const lr360Calibration = {
  BASE_POSITIONS: { blue: { x: 67, y: 46 }, red: { x: 67, y: 70 } },
  redBlueCalibrationTxt: lr360RedBlue,
  engraveText: 't7k_click_engrave_press',
  IMAGE_DST_W_H: 1150,
  photoOffset: { x: 5, y: 0 },
  supportFocus: false,
  MAX_THICKNESS: 120,
} satisfies Partial<CalibrationRecord>;

const DEFAULT_FRAME_POWER = 35;

/**
 * The default only replaces a missing power, not a 0.
 */
function classOneBorder({
  smallWalkBorderPower: power = DEFAULT_FRAME_POWER,
  isPassThrough = false,
}: LaserInfo) {
  // The factor is made as text by putting the digits behind "0.": a power of 35 gives "0.35",
  // while the number 35 is passed on beside it.
  return lr390FocusBorder({ tag: 'LR390-1', isPassThrough, powerFactor: `0.${power}`, power });
}

/**
 * Unlike the border above, this one ignores smallWalkBorderPower: only the pass-through decides
 * between two fixed pairs. Factor and power belong together, so change them as a pair.
 */
function classFourBorder({ isPassThrough = false }: LaserInfo) {
  const light = isPassThrough ? { powerFactor: '0.51', power: 530 } : { powerFactor: '0.127', power: 127 };
  return lr390FocusBorder({ tag: 'LR390-4', isPassThrough, ...light });
}

/**
 * RESET comes first here, which moves the later steps up by one: CARVING is 2, but 1 in the record
 * without that step.
 */
export const lr390Calibration: CalibrationRecord = {
  BASE_POSITIONS: { blue: { x: 111, y: 98 }, red: { x: 111, y: 122 } },
  markDetection: { detector: 'LR390DetectMarkSync', size: 6.8, reach: 12 },
  redBlueCalibrationTxt: lr390RedBlue,
  lightCalibrationV2Txt: lr390Light,
  IMAGE_DST_W_H: 2000,
  photoOffset: { x: 20, y: 0 },
  supportFocus: true,
  focusTxt: lr390Focus,
  focusBorderTxt: classOneBorder,
  needPfThickness: true,
  MAX_THICKNESS: 150,
  FOCUS_STEP_INDEX: { RESET: 0, PREPARATIONS: 1, CARVING: 2, SELECT_CALIBRATION_VALUE: 3, COMPLETE: 4 },
  focusNumberShift: -0.33,
  supportConsistencyCalibration: true,
  consistencyModelAssetUrl: holeModel,
};

/** What edition "CLASS-4" has of its own. */
export const lr390Class4Calibration = {
  focusBorderTxt: classFourBorder,
} satisfies Partial<CalibrationRecord>;
