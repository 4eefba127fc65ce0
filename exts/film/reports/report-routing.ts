import { isRecord, ownEntry } from '@/common/records';
import type { CloudMessage } from '@/ext-framework/core/reports/machine-reports';
import { type CloudCopy, type PrinterRecord, type PrinterStatus, readPrinterChanges } from '../api/answers';
import { isRoasterConnected, roasterFields, updateRoasterInfo } from '../device/readings';
import { busyStatesOf, type FilmInfo, isBakingOnly, isPrinting } from '../film-info';
import type { FilmPrinter } from '../film-printer';

/** The topics under which printers of newer firmware report. */
export const FilmPushTopic = {
  DEVICE_PERIPHERAL_STATUS: '/device/status',
  DEVICE_CONFIG: '/device/config',
  DEVICE_INFO: '/device/info',
  DEVICE_ALARM: '/device/alarm',
  WORK_MODE: '/work/mode',
  PRINT_TASK_STATUS: '/print_task/status',
} as const;
export { FilmPushTopic as FilmPrinterTopic };

/** Null means "unknown". If the roaster counted as gone, film that it can't take would get into it. */
const tellsRoaster = ({ heater }: PrinterStatus) => heater !== null && heater?.connectState !== null;

/** Supplies, accessories and what the printer is busy with. */
const readStatus = (status: PrinterStatus): FilmInfo => ({
  waterBottle: { ...status.waterBottle },
  inkVolume: { ...status.inkBottle },
  ...(tellsRoaster(status) && roasterFields(isRoasterConnected(status))),
  ...(status.deviceBusyState && { deviceBusyState: status.deviceBusyState }),
});

/** From the cloud's copy of the printer's last reports. */
export const readCloudFields = ({ deviceInfo, configInfo, statusInfo }: CloudCopy): FilmInfo => ({
  ...deviceInfo,
  ...configInfo,
  ...readMode(statusInfo.curMode),
  humity: statusInfo.tempHumidty?.humity,
  temp: statusInfo.tempHumidty?.temp,
  ...readStatus(statusInfo),
});

/** A report without a mode doesn't change the known one. */
const readMode = (curMode: PrinterStatus['curMode']): FilmInfo =>
  curMode?.mode ? { curStatus: curMode.mode, subMode: curMode.subMode } : {};

type TopicHandler = (ext: FilmPrinter, info: unknown) => void;

const topics: Readonly<Record<string, TopicHandler>> = {
  [FilmPushTopic.DEVICE_PERIPHERAL_STATUS](ext, info) {
    const status = (info ?? {}) as PrinterStatus;
    const { gapState } = status;
    const { heaterSn, roasterFirmware } = ext.deviceInfo;
    if (isRoasterConnected(status) && !(heaterSn && roasterFirmware)) void updateRoasterInfo(ext);
    ext.takeReported({
      ...status.tempHumidty,
      ...readMode(status.curMode),
      ...readStatus(status),
      ...(Array.isArray(gapState) && { gapState }),
    });
  },
  [FilmPushTopic.DEVICE_INFO](ext, info) {
    ext.takeReported(readPrinterChanges((info ?? {}) as PrinterRecord, ext.config));
  },
  [FilmPushTopic.WORK_MODE](ext, info) {
    const mode = readMode(info as PrinterStatus['curMode']);
    const { deviceInfo } = ext;
    // A new print begins while the last film is still being heated. What the printer is busy with comes in another report,
    // so it is added here.
    const isBeginning = isPrinting(mode) && isBakingOnly(deviceInfo);
    const busyDescription = [...busyStatesOf(deviceInfo), 'BUSY_PRINT'].join(',');
    ext.takeReported({ ...mode, ...(isBeginning && { deviceBusyState: { busyDescription } }) });
  },
  [FilmPushTopic.DEVICE_ALARM](ext, info) {
    if (isRecord(info)) ext.logInfo('==> 设备异常上报中 info 是对象的情况,需要处理');
  },
};

/** A report that can't be read is dropped, so that the following ones still count. */
export function takeReport(ext: FilmPrinter, { url = '', data = {} }: CloudMessage = {}): void {
  try {
    ownEntry(topics, url)?.(ext, data.info);
    if (data.level === 'notice') ext.socketHandler.takeNotice(data);
    else ext.socketHandler.showNotifyMsg(data);
    ext.accessories?.purifier.takeReport(data);
  } catch (error) {
    ext.logError('数据返回异常', url, error);
  }
}
