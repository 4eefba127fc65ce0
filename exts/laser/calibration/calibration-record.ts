import type { CalibrationKit } from '@/ext-framework/contract/calibration-kit';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';

/** The two lights of a laser. "red" stands for the infrared or the UV one, which is seen by a red pointer. */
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
  /** Of the square that holds a mark, in mm. */
  size: number;
  /** How far from its place a mark is looked for, in mm. */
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

/** In what the calibrations of the models differ. Places are in mm on the bed, programs are made when they are needed. */
export interface CalibrationRecord {
  // The lights.
  /** Where the program marks with each light, if both hit where they should. */
  BASE_POSITIONS: Readonly<Record<Light, Place>>;
  markDetection: MarkDetection;
  redBlueCalibrationTxt(): string;
  /** The message that says how the engraving is started, where it is another one. */
  engraveText?: string;
  /** Marks with the second light alone: the blue one is then seen through the lenses. */
  lightCalibrationV2Txt?(): string;

  // The photo of the bed.
  /** Its side in pixels, ten for each mm. */
  IMAGE_DST_W_H: number;
  /** How far the photo is moved when it is first shown. */
  photoOffset: Place;

  // The focus.
  supportFocus: boolean;
  focusTxt?(): string;
  focusBorderTxt?(info: LaserInfo): string;
  /** The material lies on a plate of its own, whose thickness counts. */
  needPfThickness: boolean;
  MAX_THICKNESS: number;
  FOCUS_STEP_INDEX: Readonly<Partial<Record<FocusStep, number>>>;
  /** From the number of a mark to the height that is stored. */
  focusNumberShift?: number;

  // The camera.
  supportConsistencyCalibration: boolean;
  /** Of the model by which the phone finds the holes of the bed. */
  consistencyModelAssetUrl: string;
}
