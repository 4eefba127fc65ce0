import { askTwice, withTimeout } from '@/common/timing';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import { askTogether, hearWhileAsking } from '@/ext-framework/core/reports/ask-together';
import { renewSettings } from '@/ext-framework/core/reports/renew-settings';
import { afterWork } from '@/ext-framework/core/runs/after-work';
import { mergeInfos } from '../api/answers';
import { takeHeight } from '../reports/laser-reports';
import { CloudWifi, ssidOf, stripStaleCloudWlan } from './cloud-wifi';
import type { SabloMaxDevice } from './sablo-max-device';

export interface CloudRecord {
  deviceInfo?: LaserInfo;
  configInfo?: LaserInfo;
}

/** How long a job waits for the answers about the alignment, and about the lid or the key, in ms. */
const ALIGNMENT_MS = 2000;
const PART_MS = 2000;
/** How long a connection waits for what only jobs need, in ms. The state must not come too late because of it. */
const JOB_VALUES_MS = 3000;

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
  | 'firstAnswers'
  | 'isInProcessing'
  | 'logError'
  | 'logInfo'
  | 'off'
  | 'on'
  | 'updateDeviceInfo'
>;

/** Reads what the machine, or the cloud in its place, tells when it is asked. */
export class DeviceReader {
  private readonly cloudWifi = new CloudWifi();
  /** Whether the lights were aligned at any time since the start of the app. Another phone may be aligning them again. */
  private wasAligned = false;

  constructor(private readonly ext: ReaderExt) {}

  /** Reads everything that has to be known from the start. */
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
    const { apis, deviceInfo: known, firstAnswers } = this.ext;
    const { deviceInfo, getConfigs, getMotionDelayTimeData } = apis!;
    // A late answer is stored by itself.
    const askPart = (name: string, ask: () => Promise<LaserInfo | undefined>) =>
      firstAnswers.ask(name, () => askTogether(this.ext, async () => (await ask()) ?? {}), JOB_VALUES_MS);
    const [info, configInfo, { delayTimeData } = known] = await Promise.all([
      deviceInfo<LaserInfo>(),
      askPart('settings', () => getConfigs!<LaserInfo | undefined>()),
      askPart('delays', async () => ({ delayTimeData: await getMotionDelayTimeData!<Delays>() })),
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
      // The cloud's last report may be hours old.
      this.fetchRunningStatusForCloud(),
      // Read again on the LAN. A connection must not fail without them, as the user may have to stop a burning laser.
      withTimeout(getMotionDelayTimeData!<Delays>(), JOB_VALUES_MS).catch(() => ext.deviceInfo.delayTimeData),
    ]);
    return { info: { ...info, ...status }, configInfo, delayTimeData };
  }

  private async fetchRunningStatusForCloud(): Promise<LaserInfo> {
    const { ext } = this;
    try {
      // Asked twice: after one lost answer, a burning laser would count as idle.
      const status = (await askTwice(async () => ext.apis!.getRunningStatus?.<LaserInfo>())) ?? {};
      ext.logInfo('initDeviceInfo: 影子无 curMode，补拉 runtime-infos', status);
      return status;
    } catch (error) {
      ext.logInfo('initDeviceInfo: 补拉 runtime-infos 失败，保持原状态', String(error));
      return {};
    }
  }

  /** For when the machine reports its Wi-Fi itself. To be called before the new name is stored. */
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

  /** Reads what is plugged in or open. A machine that only the cloud reaches doesn't tell that. */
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
   * To be called before a job is refused. After a new connection the lid counts as open until the machine has told its
   * state, and the key may have been put back without a report.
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

  /** While the machine was disconnected, its head may have been moved by hand or by another phone. */
  async renewHeight(): Promise<void> {
    const { ext } = this;
    const { thickness } = ext.deviceInfo;
    if (thickness === undefined) return;
    // A job moves the head up and down.
    if (ext.isInProcessing) return afterWork(ext, () => void this.renewHeight());
    const z = await ext.control.queryZForVerify();
    // What the machine has reported meanwhile is newer.
    if (z !== undefined && ext.deviceInfo.thickness === thickness) takeHeight(ext, z);
  }

  // Whether the lasers have been aligned.

  /** Undefined while nobody knows. */
  async ensureSecondOffsetFlag(): Promise<boolean | undefined> {
    const isAligned = await this.askForAlignment();
    if (isAligned) this.wasAligned = true;
    return isAligned;
  }

  /** From now on, the machine counts as new. */
  forgetAlignment(): void {
    this.wasAligned = false;
  }

  /** Whether another phone is aligning the lights, or has broken that off. */
  async hasLostAlignment(): Promise<boolean> {
    if (!this.wasAligned) return false;
    const asked = this.ext.apis!.getConfigs!<LaserInfo | undefined>();
    const told = await withTimeout(asked, ALIGNMENT_MS).catch(() => undefined);
    return told?.secondOffsetFlag === false;
  }

  /** Does nothing if only the cloud is connected, as no job can begin then. */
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

  /** For tests of the first calibration: the machine forgets it, or counts it as done. */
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
