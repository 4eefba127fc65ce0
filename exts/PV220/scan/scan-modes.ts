import type { ValueOf } from '@/common/value-set';

// Names that the phone's algorithm kit uses. They also stand in the calibration, which both the kit and the printer read.

export const CisScanMode = {
  LARGE_BOARD: 'largeBoard',
  SMALL_BOARD: 'smallBoard',
  /** A strip that the head has printed. */
  PRINT_HEAD_Y: 'printHeadY',
} as const;
export type CisScanMode = ValueOf<typeof CisScanMode>;

export const CisProcessMode = {
  IMG_STITCHING: 'imgStitching',
  GET_ACBS_IMAGE: 'getAcbsImage',
  XY_AXIS_CALIBRATE: 'xyAxisCalibrate',
  GET_PRINT_HEAD_Y: 'getPrintHeadY',
  GET_PUBLIC_MATRIX: 'getPublicPerspectiveMatrix',
  GET_BOARD_MATRIX: 'getPerspectiveMatrix',
  HDR_CALIBRATION: 'hdrCalibration',
  HDR_IMAGE_DETECT: 'hdrImageDetect',
  BASE_PLATE_LEVELING_CALIBRATION: 'basePlateLevelingCalibration',
  OPTICAL_PATH_CALIBRATION: 'opticalPathCalibration',
  PRINT_PLANE_HEIGHT_CALIBRATION: 'printPlaneHeightCalibration',
} as const;
export type CisProcessMode = ValueOf<typeof CisProcessMode>;

/** What native screens show of a scan under way. */
export const CisScanStep = {
  HOMING: 'homing',
  MEASURING_HEIGHT: 'measuringHeight',
  SCANNING: 'scanning',
  COMPUTING: 'computing',
  RESETTING: 'resetting',
} as const;
export type CisScanStep = ValueOf<typeof CisScanStep>;
