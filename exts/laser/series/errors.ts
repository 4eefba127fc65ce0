import type { CommonErrorEntry } from '@/ext-framework/core/checks/common-error';

/** The failures of the lasers' actions, besides the common ones. */
export const seriesErrors = {
  FOCUSING: { code: 'LR_FOCUSING', msg: 'autofocus in progress' },
  FOCUS_INTERRUPT: {
    code: 'LR_FOCUS_INTERRUPT',
    msg: 'autofocus interrupted (switched to manual focus / stopped)',
  },
  FOCUS_FAIL: { code: 'LR_FOCUS_FAIL', msg: 'focus failed' },
  TAKE_PHOTO_FAIL: { code: 'LR_TAKE_PHOTO_FAIL', msg: 'take photo failed' },
  CALIB_ENGRAVE_FAIL: { code: 'LR_CALIB_ENGRAVE_FAIL', msg: 'calibration engraving gcode upload failed' },
  CALIB_RESET_FAIL: { code: 'LR_CALIB_RESET_FAIL', msg: 'calibration reset-to-ready failed' },
  CALIB_ALIGN_FAIL: { code: 'LR_CALIB_ALIGN_FAIL', msg: 'calibration auto-align failed' },
  CALIB_WALK_BORDER_FAIL: {
    code: 'LR_CALIB_WALK_BORDER_FAIL',
    msg: 'calibration framing program could not be made',
  },
} as const satisfies Record<string, CommonErrorEntry>;
