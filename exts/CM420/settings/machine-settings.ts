import { isRecord, type PlainRecord } from '@/common/records';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { askByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import type { Cm420Apis } from '../api/requests';
import type { PartExt } from '../device/cm420-ext';
import type { Cm420Info } from '../device/cm420-info';

/** Changes the machine's settings and switches. */
export class MachineSettings {
  constructor(private readonly ext: PartExt<'config' | 'connector' | 'device' | 'emit'>) {}

  /** `known` is what the app knows of the machine once it has taken the request. */
  private async tell(name: keyof Cm420Apis, request: DeviceRequest, known: Cm420Info = {}): Promise<void> {
    await this.ext.apis![name]!(request);
    if (Object.keys(known).length) this.ext.updateDeviceInfo(known);
  }

  async getConfigs(): Promise<PlainRecord> {
    const { ext } = this;
    const { device } = ext;
    const { config: before = {} } = ext.deviceInfo;
    const answer = await ext.apis!.getConfigs!<PlainRecord | undefined>();
    const told = isRecord(answer?.config) ? answer.config : (answer ?? {});
    // The old connection has ended meanwhile: its answer must not pass for the state of the next one.
    if (ext.device !== device) return told;
    const { config: known = {} } = ext.deviceInfo;
    // What has been set meanwhile is newer than the answer.
    const newer = Object.entries(known).filter(([name, value]) => value !== before[name]);
    const configs = { ...told, ...Object.fromEntries(newer) };
    ext.updateDeviceInfo({ config: { ...known, ...configs } });
    return configs;
  }
  setDeviceInfo(info: PlainRecord): Promise<void> {
    return this.tell('setDeviceInfo', { data: info }, info);
  }
  setLanguage(language: string): Promise<void> {
    return this.tell('setLanguage', { data: { language } }, { language });
  }
  setTemperatureUnit(temperatureUnit: string): Promise<void> {
    return this.tell('setTemperatureUnit', { data: { temperatureUnit } }, { temperatureUnit });
  }
  setFillLight(name: string, brightness: number): Promise<void> {
    return this.tell('setFillLight', { params: { name }, data: { brightness } });
  }
  setLaserHeadFan(enable: boolean): Promise<void> {
    return this.tell('setLaserHeadFan', { data: { enable } });
  }
  /** Switches the aiming laser, which shows where the laser will burn. Off also works while the LAN is silent. */
  async weakLaser(enable: boolean): Promise<void> {
    const request = { data: { enable } };
    await (enable ? this.tell('weakLaser', request) : askByEveryRoad(this.ext, 'weakLaser', request));
  }
  clearCleanTime(setZero = true): Promise<void> {
    return this.tell('clearCleanTime', { data: { setZero } });
  }
  clearTouchCleanTime(setZero = true): Promise<void> {
    return this.tell('clearTouchCleanTime', { data: { setZero } });
  }
  openCalibrationMode(): Promise<void> {
    return this.tell('openCalibrationMode', { data: { enable: true } });
  }
  closeCalibrationMode(): Promise<void> {
    return this.tell('closeCalibrationMode', { data: { enable: false } });
  }
}
