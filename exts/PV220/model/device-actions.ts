/*
 * Lists the actions by the values that serve as keys of uvBusyMessages. That table goes through
 * all values here, so a new action is refused in every mode of the full row until it gets a row of
 * its own or is exempted there.
 */
import type { ValueOf } from '@/common/value-set';

/** What a user may be about to do with the printer. */
export const UvDeviceAction = {
  PRINT: 'print',
  BATCH_PRINT: 'batchPrint',
  CALIBRATION: 'calibration',
  UPGRADE: 'upgrade',
  CLEAN: 'clean',
  RESET_PRINT_HEAD: 'resetPrintHead',
  GET_AXIS_POSITION: 'getAxisPosition',
  CUTTING: 'cutting',
  INK_EXTRACTION: 'inkExtraction',
  DEVICE_SELF_CHECK: 'deviceSelfCheck',
  STANDBY: 'standby',
  MOVE_PRINT_HEAD: 'movePrintHead',
  MOVE_UP: 'moveUp',
  NOZZLE_COMPENSATE: 'nozzleCompensate',
  INK_STACK_CALIBRATION: 'inkStackCalibration',
  BUSY_ALIGN_CALIBRATION: 'BUSY_ALIGN_CALIBRATION',
  FILM_CONTROL: 'filmControl',
  SCAN: 'scan',
  PLATE_MOTION: 'plateMotion',
  STOP_EXECUTION: 'stopExecution',
  HEIGHT_MEASURE: 'heightMeasure',
  MOTION_RESET: 'motionReset',
  PRINT_TEST_PATTERN: 'printTestPattern',
  XYZ_MOVE: 'xyzMove',
  WHITE_INK_CYCLE: 'whiteInkCycle',
  WHITE_INK_MIX: 'whiteInkMix',
  MOISTURIZING: 'moisturizing',
  SUCTION_WASTE: 'suctionWaste',
} as const;
/**
 * The union of the values, such as 'moveUp', not of the upper-case names.
 */
export type UvDeviceAction = ValueOf<typeof UvDeviceAction>;
