/*
 * Stores what a laser tells over the LAN about its settings, its name and its network. The methods
 * are keyed by the module of the report, and each passes what it has read to updateDeviceInfo.
 * Settings are first brought into the form in which the app keeps them, and network names are also
 * noted with the reader.
 */
import { isRecord } from '@/common/records';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { DeviceReport } from '@/ext-framework/core/reports/report-map';
import { readSettings } from '../api/answers';
import { ssidOf } from '../device/cloud-wifi';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { fieldsOf } from './report-fields';

/** Settings and facts arrive under the names under which they are kept. */
const factsOf = (info: unknown) => (info ?? {}) as LaserInfo;

/** What a laser reports over the LAN, besides its work. */
export const moduleReports = {
  DEVICE_CONFIG(ext: SabloMaxDevice, { info }: DeviceReport): void {
    ext.logInfo('parseDeviceConfigModule', info);
    const toPercent = (value: unknown) => ext.utils.convertingLight(value, true) || 0;
    // Missing info becomes an empty record. readSettings comes first because some settings arrive
    // encoded, so the light values below are taken from its result.
    const shown = readSettings(ext, factsOf(info));
    // Here 255 becomes a fillLight of 100, while fillLightBrightness stays 255.
    if (shown.fillLightBrightness != null) shown.fillLight = toPercent(shown.fillLightBrightness);
    for (const light of ['fillLightBrightFront', 'fillLightBrightBack'] as const) {
      if (shown[light] != null) shown[light] = toPercent(shown[light]);
    }
    ext.updateDeviceInfo(shown);
  },

  MACHINE_INFO(ext: SabloMaxDevice, report: DeviceReport): void {
    const info = factsOf(report.info);
    const ssid = ssidOf(info);
    if (ssid) ext.reader.noteNetwork(ssid);
    // An empty name or an empty wlan is left out, so it can't replace what is known.
    ext.updateDeviceInfo({
      ...(info.deviceName && { name: info.deviceName }),
      ...(isRecord(info.wlan) && Object.keys(info.wlan).length > 0 && { wlan: info.wlan }),
    });
  },

  WIFI(ext: SabloMaxDevice, { type, info }: DeviceReport): void {
    const { ssid, ip } = fieldsOf(info);
    // Any other type, or a connection without a network name, leaves the known network as it is.
    if (type !== 'CONNECT' || !ssid) return;
    ext.reader.noteNetwork(ssid);
    // The old entries are spread first, so those besides ssid and ip survive.
    ext.updateDeviceInfo({ wlan: { ...ext.deviceInfo.wlan, ssid, ip } });
  },
};
