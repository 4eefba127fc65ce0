import type { CalibrationKit } from '@/ext-framework/contract/calibration-kit';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';

/** The two lights of a laser. "red" stands for the infrared or the UV one, which only a red pointer makes visible. */
export type Light = 'red' | 'blue';

export interface Place {
  x: number;
  y: number;
}

/** How far the lights are off, or where their marks are, in mm. */
export interface LaserOffsets {
  redX: number;
  redY: number;
  blueX: number;
  blueY: number;
}

export interface MarkDetection {
  detector: keyof Pick<CalibrationKit, 'LR340DetectMarkSync' | 'LR390DetectMarkSync'>;
  /** The side of the square that holds a mark, in mm. */
  size: number;
  /** How far from its expected place a mark may be found, in mm. */
  reach: number;
}

export const FocusStep = {
  RESET: 'RESET',
  PREPARATIONS: 'PREPARATIONS',
  CARVING: 'CARVING',
  SELECT_CALIBRATION_VALUE: 'SELECT_CALIBRATION_VALUE',
  COMPLETE: 'COMPLETE',
} as const;
export type FocusStep = keyof typeof FocusStep;

/** What differs between the calibrations of the models. Places are in mm on the bed. */
export interface CalibrationRecord {
  // The lights.
  /** Where the program would mark with each light if both were aligned. */
  BASE_POSITIONS: Readonly<Record<Light, Place>>;
  markDetection: MarkDetection;
  redBlueCalibrationTxt(): string;
  /** The text that says how the engraving is started, if it isn't the usual one. */
  engraveText?: string;
  /** Marks only with the second light, as the blue one is then seen through the lenses. */
  lightCalibrationV2Txt?(): string;

  // The photo of the bed.
  /** The side of the photo in pixels, ten for each mm. */
  IMAGE_DST_W_H: number;
  /** How far the photo is moved when it is first shown. */
  photoOffset: Place;

  // The focus.
  supportFocus: boolean;
  focusTxt?(): string;
  focusBorderTxt?(info: LaserInfo): string;
  /** The material lies on a separate plate, whose thickness counts, too. */
  needPfThickness: boolean;
  MAX_THICKNESS: number;
  FOCUS_STEP_INDEX: Readonly<Partial<Record<FocusStep, number>>>;
  /** The difference between the number of a mark and the height that is stored. */
  focusNumberShift?: number;

  // The camera.
  supportConsistencyCalibration: boolean;
  /** The address of the model by which the phone finds the holes of the bed. */
  consistencyModelAssetUrl: string;
}
