/*
 * Feeds each report of the LAN channel into the device in two steps. First the module decides
 * which parser updates the state: the one for the status, the one for work results, or parseInfo
 * for settings, machine facts and the network. Then the model's own handler from the report map
 * runs for the same report, whatever the module, and may return an alarm, which is raised.
 */
import { isRecord } from '@/common/records';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { type DeviceReport, findReportHandler } from '@/ext-framework/core/reports/report-map';
import { ssidOf } from '../device/cloud-wifi';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { parseStatusControllerModule, parseWorkResultModule } from './work-reports';

/** Takes one report of the LAN channel in. What it raises is shown to the user. */
export function parseLanReport(ext: SabloMaxDevice, report: DeviceReport): void {
  const { level, module, type, info } = report;
  // The id is taken before the parsers run, so they already see the task that the report belongs
  // to.
  if (isRecord(info) && 'taskId' in info) ext.realtimeTaskId = info.taskId;
  ext.logInfo('socket 信息', level, module, type, info);
  if (module === 'STATUS_CONTROLLER') parseStatusControllerModule(ext, report);
  else if (module === 'WORK_RESULT') parseWorkResultModule(ext, report);
  else if (isRecord(info)) parseInfo(ext, module, type, info);
  handleSocketInfo(ext, report);
}

/** Runs the model's handler for the report; alarms that are only read again are not raised. */
export function handleSocketInfo(ext: SabloMaxDevice, report: DeviceReport, shouldRaise = true): void {
  // A report without a handler raises nothing. With shouldRaise false the handler still runs, so
  // the flags that it sets are kept although no alarm is shown.
  const alarm = findReportHandler(ext.config.socketInfo, report)?.(ext, report);
  if (alarm && shouldRaise) ext.onReceiveError(alarm);
}

function parseInfo(ext: SabloMaxDevice, module = '', type = '', info: DeviceInfo): void {
  if (module === 'DEVICE_CONFIG') parseDeviceConfigModule(ext, info);
  if (module === 'MACHINE_INFO') {
    const ssid = ssidOf(info);
    if (ssid) ext.cloudWifi.noteRealtimeWlan(ext.deviceInfo, ssid);
    // A name is taken when its key is there, but a wlan only when it holds at least one entry.
    ext.deviceInfo = {
      ...('deviceName' in info && { name: info.deviceName }),
      ...(isRecord(info.wlan) && Object.keys(info.wlan).length > 0 && { wlan: info.wlan }),
    };
  }
  if (module === 'WIFI' && type === 'CONNECT' && info.ssid) {
    const { ssid, ip } = info;
    ext.cloudWifi.noteRealtimeWlan(ext.deviceInfo, ssid);
    ext.deviceInfo = { wlan: { ...(ext.deviceInfo.wlan as object | undefined), ssid, ip } };
  }
}

function parseDeviceConfigModule(ext: SabloMaxDevice, info: DeviceInfo): void {
  ext.logInfo('parseDeviceConfigModule', info);
  const toPercent = (value: unknown) => ext.utils.convertingLight(value, true) || 0;
  // A copy, because the model's handler gets the same info afterwards and must find the raw
  // brightness in it, not percentages.
  const shown = { ...info };
  // The raw brightness stays beside the percentage, while the front and back lights are replaced
  // by theirs. The test against null lets 0 through, a light that is off.
  if (info.fillLightBrightness != null) shown.fillLight = toPercent(info.fillLightBrightness);
  for (const light of ['fillLightBrightFront', 'fillLightBrightBack']) {
    if (info[light] != null) shown[light] = toPercent(info[light]);
  }
  ext.deviceInfo = shown;
}
