/*
 * Assigns to each push topic listed here the function that takes in its report, so one table shows
 * which topics have an effect on the printer's state. The handlers are called with the printer and
 * the reported data, and the table itself keeps no state. It is typed for ReportingPrinter because
 * reports may need more than the device info, such as the service for the head temperature. A
 * topic without an entry has no handler in this table.
 */
import type { PushHandlers } from '../push/socket-handler';
import {
  accessoryMessageHandler,
  accessoryStatusHandler,
  accessoryThermalReportHandler,
  accessoryUpgradeProgressHandler,
} from './accessory-reports';
import { alarmHandler } from './alarms';
import { calibrationCancelHandler } from './calibration-reports';
import { cleanResultHandler, cleanStartHandler } from './clean-reports';
import { deviceStateHandler } from './device-state';
import { inkRoadStatusHandler, inkTankStatusHandler } from './ink-reports';
import {
  airPurifierRunTimeHandler,
  filterStatusHandler,
  lidStatusHandler,
  palletStatusHandler,
  tempHumityHandler,
} from './peripheral-reports';
import type { ReportingPrinter } from './reporting-printer';
import { moistureTankStatusHandler, wasteTankStatusHandler } from './tank-reports';
import {
  processHandler,
  requestPdFileAgainHandler,
  requestPdFileHandler,
  taskDataUpdateHandler,
  taskListUpdateHandler,
} from './task-reports';

/** What each report changes. All other topics only serve code that waits for them. */
export const uvPushHandlers: PushHandlers<ReportingPrinter> = {
  DEVICE_STATE: deviceStateHandler,
  ALARM_INFO: alarmHandler,
  // The service is looked up on the printer when the report arrives, so the result reaches the
  // service of that very printer, and the call keeps its `this`. The data is handed on as it came.
  HEAD_COOLING_RESULT: (ext, data) => ext.services.headTemp.onCoolingResult(data),
  CLEAN_START: cleanStartHandler,
  CLEAN_RESULT: cleanResultHandler,
  CALIBRATION_CANCEL: calibrationCancelHandler,

  PROCESS_EVENT: processHandler,
  TASK_LIST_UPDATE: taskListUpdateHandler,
  TASK_DATA_UPDATE: taskDataUpdateHandler,
  REQUEST_PD_FILE: requestPdFileHandler,
  REQUEST_PD_FILE_AGAIN: requestPdFileAgainHandler,

  ACCESSORY_STATUS: accessoryStatusHandler,
  ACCESSORY_UPGRADE_PROGRESS: accessoryUpgradeProgressHandler,
  ACCESSORY_MESSAGE: accessoryMessageHandler,
  ACCESSORY_THERMAL_REPORT: accessoryThermalReportHandler,

  PERIPHERAL_INK_TANK_STATUS: inkTankStatusHandler,
  PERIPHERAL_MOISTURE_TANK_STATUS: moistureTankStatusHandler,
  PERIPHERAL_WASTE_TANK_STATUS: wasteTankStatusHandler,
  PERIPHERAL_TEMP_HUMITY: tempHumityHandler,
  PERIPHERAL_AIR_PURIFIER_RUN_TIME: airPurifierRunTimeHandler,
  PERIPHERAL_FILTER: filterStatusHandler,
  PERIPHERAL_INK_ROAD_STATUS: inkRoadStatusHandler,
  PERIPHERAL_PALLET: palletStatusHandler,
  PERIPHERAL_LID: lidStatusHandler,
};
