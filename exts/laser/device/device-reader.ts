import { askTwice, withTimeout } from '@/common/timing';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import { askTogether, hearWhileAsking } from '@/ext-framework/core/reports/ask-together';
import { renewSettings } from '@/ext-framework/core/reports/renew-settings';
import { mergeInfos } from '../api/answers';
import { takeHeight } from '../reports/cloud-topics';
import { CloudWifi, ssidOf, stripStaleCloudWlan } from './cloud-wifi';
import type { SabloMaxDevice } from './sablo-max-device';

export interface CloudRecord {
  deviceInfo?: LaserInfo;
  configInfo?: LaserInfo;
}

/** How long a job waits to hear of the alignment, and of the lid or the key. */
const ALIGNMENT_MS = 2000;
const PART_MS = 2000;
/** How long whoever connects through the cloud waits for what only jobs need. */
const DELAYS_MS = 5000;

type Delays = LaserInfo['delayTimeData'];

type ReaderExt = Pick<
  SabloMaxDevice,
  | 'apis'
  | 'config'
  | 'connected'
  | 'connector'
  | 'control'
  | 'device'
  | 'deviceInfo'
  | 'emitExtMsg'
  | 'isInProcessing'
  | 'logError'
  | 'logInfo'
  | 'off'
  | 'on'
  | 'updateDeviceInfo'
>;

/** What the machine, or the cloud in its place, tells of it when it is asked. */
export class DeviceReader {
  private readonly cloudWifi = new CloudWifi();
  /** Since the app began, also ahead of the last connection: that may have come in the middle of an alignment. */
  private wasAligned = false;

  constructor(private readonly ext: ReaderExt) {}

  /** Everything that is known of the machine from the start. */
  async read(): Promise<LaserInfo> {
    const { ext } = this;
    const isCloudOnly = ext.connector?.isMqttConnected && ext.apis?.getAllDeviceInfo;
    const { answer, renew } = await hearWhileAsking(ext, () =>
      isCloudOnly ? this.readFromCloud() : this.readFromMachine(),
    );
    const { info, configInfo, delayTimeData } = answer;
    ext.logInfo('lr320 initDeviceInfo', { info, configInfo, delayTimeData });
    return {
      ...info,
      ...renew(configInfo ?? {}),
      delayTimeData,
      workFileStatus: { ...ext.deviceInfo.workFileStatus, backup: false },
      motionDelayLightType: 'blue',
    };
  }

  private async readFromMachine() {
    const { deviceInfo, getConfigs, getMotionDelayTimeData } = this.ext.apis!;
    const [info, configInfo, delayTimeData] = await Promise.all([
      deviceInfo<LaserInfo>(),
      getConfigs!<LaserInfo>(),
      getMotionDelayTimeData!<Delays>(),
    ]);
    this.noteNetwork(ssidOf(info));
    return { info, configInfo, delayTimeData };
  }

  private async readFromCloud() {
    const { ext, cloudWifi } = this;
    const { getAllDeviceInfo, getMotionDelayTimeData } = ext.apis!;
    const { deviceInfo = {}, configInfo = {} } = await getAllDeviceInfo!<CloudRecord>();
    const isStale = cloudWifi.isStale(deviceInfo);
    if (isStale) {
      const facts = { cloudSsid: ssidOf(deviceInfo), currentSsid: ssidOf(ext.deviceInfo) };
      ext.logInfo('initDeviceInfo: 跳过云端滞后 wlan/ip（已被实时上报值替换）', facts);
    }
    const info = stripStaleCloudWlan(deviceInfo, isStale);
    const [status, delayTimeData] = await Promise.all([
      // What the cloud has heard last may be hours old.
      this.fetchRunningStatusForCloud(),
      // They are read anew on the LAN: for want of them nobody may be kept from a laser that burns.
      withTimeout(getMotionDelayTimeData!<Delays>(), DELAYS_MS).catch(() => ext.deviceInfo.delayTimeData),
    ]);
    return { info: { ...info, ...status }, configInfo, delayTimeData };
  }

  private async fetchRunningStatusForCloud(): Promise<LaserInfo> {
    const { ext } = this;
    try {
      // A laser that burns would pass for idle because one answer got lost.
      const status = (await askTwice(async () => ext.apis!.getRunningStatus?.<LaserInfo>())) ?? {};
      ext.logInfo('initDeviceInfo: 影子无 curMode，补拉 runtime-infos', status);
      return status;
    } catch (error) {
      ext.logInfo('initDeviceInfo: 补拉 runtime-infos 失败，保持原状态', String(error));
      return {};
    }
  }

  /** The machine has told its Wi-Fi itself. Belongs before the new name is stored. */
  noteNetwork(ssid: unknown): void {
    this.cloudWifi.noteRealtimeWlan(this.ext.deviceInfo, ssid);
  }

  /** Takes a record that the cloud has given to the host. */
  updateMqttDeviceInfo({ deviceInfo = {}, configInfo }: CloudRecord): LaserInfo {
    const { ext } = this;
    ext.logInfo('lr系列 updateMqttDeviceInfo');
    const version = deviceInfo.firmware?.package_version ?? '1.0.0';
    const contentId = String(ext.config.firmwareContentId);
    const accessoriesFirmware = [{ contentId, contentVersion: version }];
    ext.updateDeviceInfo({ ...deviceInfo, ...configInfo, accessoriesFirmware, version });
    return ext.deviceInfo;
  }

  /** What is plugged in or open; a machine that only the cloud reaches does not tell. */
  async getAddonStatus(): Promise<LaserInfo> {
    const { ext } = this;
    if (isCloudOnlyLink(ext)) {
      const { isLocalConnected, isCloudConnected } = ext.connector!;
      ext.logInfo('getAddonStatus:', { isLocalConnected, isCloudConnected });
      return {};
    }
    const { purifierInfo, gapStatus, machineLock } = ext.apis!;
    const questions = [purifierInfo!, gapStatus!, machineLock!];
    return mergeInfos(await Promise.all(questions.map((ask) => ask<LaserInfo>())));
  }

  /**
   * Belongs ahead of a refusal: the lid of a machine that was just connected counts as open until it has told, and the key
   * may have been put back while nobody heard of it.
   */
  async renewPart(name: 'gapStatus' | 'machineLock'): Promise<void> {
    const { ext } = this;
    if (!ext.connected || isCloudOnlyLink(ext)) return;
    try {
      await askTogether(
        ext,
        async () => (await withTimeout(ext.apis![name]!<LaserInfo | undefined>(), PART_MS)) ?? {},
      );
    } catch (error) {
      ext.logError('renewPart', name, error);
    }
  }

  /** While nobody heard of it, the head may have been moved at the machine or by another phone. */
  async renewHeight(): Promise<void> {
    const { ext } = this;
    const { thickness } = ext.deviceInfo;
    if (thickness === undefined || ext.isInProcessing) return;
    const z = await ext.control.queryZForVerify();
    // What it has reported meanwhile is newer.
    if (z !== undefined && ext.deviceInfo.thickness === thickness) takeHeight(ext, z);
  }

  // Whether the lasers have been aligned.

  /** Nothing while nobody knows. */
  async ensureSecondOffsetFlag(): Promise<boolean | undefined> {
    const isAligned = await this.askForAlignment();
    if (isAligned) this.wasAligned = true;
    return isAligned;
  }

  /** From now on it is a new machine. */
  forgetAlignment(): void {
    this.wasAligned = false;
  }

  /** Another phone aligns the lights, or was cut off at it. */
  async hasLostAlignment(): Promise<boolean> {
    if (!this.wasAligned) return false;
    const asked = this.ext.apis!.getConfigs!<LaserInfo | undefined>();
    const told = await withTimeout(asked, ALIGNMENT_MS).catch(() => undefined);
    return told?.secondOffsetFlag === false;
  }

  /** Behind the cloud alone no job begins. */
  async renewSettings(): Promise<void> {
    const { ext } = this;
    if (!ext.connected || isCloudOnlyLink(ext)) return;
    await renewSettings(ext, () => ext.apis!.getConfigs!<LaserInfo | undefined>());
  }

  private async askForAlignment(): Promise<boolean | undefined> {
    const { ext } = this;
    if (ext.deviceInfo.secondOffsetFlag === true) return true;
    try {
      const configs = await ext.apis!.getConfigs!<LaserInfo>();
      if ('secondOffsetFlag' in configs) {
        ext.updateDeviceInfo({ secondOffsetFlag: configs.secondOffsetFlag === true });
      } else ext.logInfo('secondOffsetFlag 复核：响应缺该字段，按未确证处理', configs);
    } catch (error) {
      ext.logError('secondOffsetFlag 复核失败，按未确证处理', error);
    }
    return ext.deviceInfo.secondOffsetFlag;
  }

  /** For tests of the first calibration: the machine forgets it, or takes it for done. */
  async debugSetFirstCalibrationFlag(isNeeded: boolean): Promise<boolean | undefined> {
    const { ext } = this;
    if (isCloudOnlyLink(ext)) {
      throw new Error('仅云连接下无法读写首次校准标记，请在同一局域网直连设备后重试');
    }
    await ext.apis!.setUserConfigs!({ data: { kv: { secondOffsetFlag: !isNeeded } } });
    ext.updateDeviceInfo({ secondOffsetFlag: undefined });
    this.forgetAlignment();
    return this.ensureSecondOffsetFlag();
  }
}
