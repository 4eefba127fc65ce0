import { nameSet, type ValueOf } from '@/common/value-set';

/** The spelling is the printers' own. */
export const FilmAlarmLevel = {
  FATAL: 'fatal',
  ERROR: 'error',
  WARNING: 'warnning',
  NOTICE: 'notice',
} as const;
export type FilmAlarmLevel = ValueOf<typeof FilmAlarmLevel>;

/** The parts of a printer that raise alarms. */
export const FilmAlarmModule = nameSet(
  'CAMERA',
  'WORK_HEAD',
  'FILM_KNIFE',
  'BOARDS',
  'SMOKE_FAN',
  'HEATER',
  'KNIFE_COMPENSATE',
  'CAR_POWER',
  'CONTROLLER',
  'INK_BOTTLE',
  'FILM',
  'POWDER',
  'HEAD_COLLISION',
  'GAP',
  'SEWAGE_TANK',
  'CLEAN_TANK',
  'PRE_HEATER',
  'MASTER_TEMP',
  'MASTER_HUMITY',
  'INK_STACK',
  'RIP',
);

/** All that a printer reports. */
export const FilmReportType = nameSet(
  // Of its work.
  'WORK_STARTED',
  'WORK_PAUSED',
  'WORK_FINISHED',
  'WORK_FAILED',
  'CANCEL_TASK',
  'CUTTING',
  'REQUEST_PD_FILE',
  'FILM_POS_ABNORMAL',
  'MODE_CHANGE',
  'P_IDLE',
  // Of its calibration.
  'TAKE_PHOTO_FINISHED',
  'CALI_CAM_FINISHED',
  'CALI_NOZ_FINISHED',
  'CALI_PHYS_FINISHED',
  'CALI_XDIR_FINISHED',
  'CALI_STEP_DIR_FINISHED',
  'CALI_WHITE_YDIR_FINISHED',
  'CALI_CLEAN_HEAD_END',
  'CALI_STOPPED',
  'CALI_FINISHED',
  'CALI_TERMINATED',
  // Of its maintenance.
  'CLEAN_START',
  'CLEAN_END',
  'KNIFE_RESET_START',
  'KNIFE_RESET_DONE',
  'PUMP_INK_END',
  'START_PRESSURE_ON',
  'START',
  'TRIGGERED',
  'OPERATION_SUCCESS',
  'OPERATION_FAILED',
  // Of its parts.
  'CONNECT',
  'DISCONNECT',
  'OPEN',
  'CLOSE',
  'ELEMENT_NOT_FOUND',
  'FIND_EXCEPTION',
  'HEATING_ABNORMAL',
  'FILM_JAMMED',
  'FILM_FULL',
  'CONVERGE_FAILED',
  'INVALID_CONNECTION',
  'PROCESS_FILE',
  'HOME_EXCEPTION',
  'MOVE_EXCEPTION',
  'TMP_HIGH',
  'VALUE_LOW',
  'VALUE_HIGH',
  'VALUE_TOO_LOW',
  'VALUE_TOO_HIGH',
);
export { FilmReportType as FilmNoticeType };
