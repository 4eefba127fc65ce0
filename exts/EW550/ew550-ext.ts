import { defineAsyncComponent, type ShallowRef } from 'vue';
import { failureText } from '@/common/failure-text';
import { pickFields } from '@/common/plain-data';
import type { PlainRecord } from '@/common/records';
import { singleFlightByKey } from '@/common/timing';
import { installAccessoryService } from '@/ext-framework/accessories/install-accessory-service';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import type { Platform } from '@/ext-framework/contract/platform';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { toDeviceAlarm } from '@/ext-framework/core/messages/device-alarm';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
import { MachineRuns } from '@/ext-framework/core/runs/machine-runs';
import { mergeCatalogues } from '@/ext-framework/messages/catalogue';
import { sharedMessages } from '@/ext-framework/messages/shared-messages';
import { commonApp } from '@/ext-framework/widgets/settings-page/common-app';
import type { CloudFrames, CloudReportInfo, CloudStatus, IdleOptions } from '../cloud-reports/cloud-frames';
import { CloudReportExt } from '../cloud-reports/cloud-report-ext';
import {
  calibratingPress,
  offerToEndCalibration,
  VacuumCalibration,
  type VacuumCalibrationMode,
  type VacuumCalibrationStep,
} from './calibration';
import { type Ew550Definition, ew550Definition } from './definition';
import { Ew550Events } from './events';
import { Ew550Firmware } from './firmware';
import { buildFontHost } from './font/build-font-host';
import { FontPackageBackend } from './font/font-backend';
import { infoRecord } from './font/font-errors';
import type { FontStage } from './font/font-host';
import { type FontCapability, FontSupplementManager } from './font/font-supplement';
import { ew550Messages } from './messages/ew550-messages';
import type { ConfigWrite, Ew550Mode, Material, ModeConfig, ModeConfigs } from './modes';
import { ProcessConfigs } from './process-configs';
import { type Ew550Report, ew550ReportTraits, routeReport } from './reports';
import type { Ew550Apis } from './requests';
import { StatusNews } from './status-news';
import { UntoldError } from './untold-error';
import type { Ew550Status } from './work-status';

/** The settings of the machine's own screen. */
export interface MachineSettings {
  /** A code of the app: see `toDeviceLanguage`. */
  language?: string;
  temperatureUnit?: 'C' | 'F';
  /** Whether the machine asks before it changes a parameter. */
  paramChangeConfirm?: boolean;
}

/** The text size of the material list; undefined for firmware that has only one. */
export interface FontSizeState {
  materialFontSize?: number;
  /** The text stays small until the machine is reset. */
  fontSizeLatched?: boolean;
}

export type Ew550Info = CloudReportInfo &
  ModeConfigs &
  MachineSettings &
  FontSizeState & { status?: Ew550Status; config?: ModeConfigs };

/** The number that "chooses" a material which is not in the list yet. */
const NEW_MATERIAL = 11;

/** The machine has a code of its own for Chinese. */
const toDeviceLanguage = (language: string) => (language === 'CH' ? 'CN' : language);
const toAppLanguage = (language: unknown) => (language === 'CN' ? 'CH' : language);

/** The heat press and vacuum former. It works on its own: the app only manages its materials and settings. */
export class Ew550Ext extends CloudReportExt<Ew550Info> {
  declare apis: Ew550Apis | null;
  declare firmware: Ew550Firmware;
  override lang = mergeCatalogues(sharedMessages, ew550Messages);
  override events = new Ew550Events(this);
  override commonApp = commonApp;
  override uiApp = {
    DeviceSetting: defineAsyncComponent(() => import('./ui/DeviceSettings.vue')),
    Debug: defineAsyncComponent(() => import('./ui/debug/Debug.vue')),
  };
  readonly calibration = new VacuumCalibration(this);
  readonly configs = new ProcessConfigs(this);
  readonly statusNews = new StatusNews(this);
  private readonly untoldError = new UntoldError(this);
  readonly fontSupplement = new FontSupplementManager(
    buildFontHost(this),
    new FontPackageBackend({
      getApiBase: () => this.domain.orvel,
      getUtoken: () => this.utoken,
    }),
  );
  /** Whether the firmware accepts glyphs that its own font lacks. */
  fontSupportDeclared = false;
  /**
   * What was known when the cloud was last asked for everything. Fields that have changed since are newer than its answer.
   */
  private knownBefore: PlainRecord = {};

  constructor(
    { config = ew550Definition, ...contexts }: ExtContexts & { config?: Ew550Definition },
    platform: Platform,
  ) {
    super(config, contexts, platform, {
      firmware: (ext) => new Ew550Firmware(ext),
      runs: (ext) => new MachineRuns(ext, { states: [calibratingPress(ext as Ew550Ext)] }),
    });
    installAccessoryService(this);
  }

  get res() {
    return { cover: this.config.cover };
  }

  get reportTraits() {
    return ew550ReportTraits;
  }

  // What the machine reports.

  override async initDeviceInfo(): Promise<Ew550Info> {
    const { device } = this;
    this.knownBefore = { ...this.deviceInfo };
    await this.renewStatus();
    // Nothing else tells that the connection is back. It may have been lost again meanwhile.
    const isBack = this.device === device && this.deviceInfo.currentStatus === 'DISCONNECT';
    if (isBack) this.updateDeviceInfo({ currentStatus: undefined });
    const { instanceId, deviceInfo } = this;
    this.emit('UPDATE_DEVICE_INFO', { instanceId, currentStatus: deviceInfo.currentStatus });
    return deviceInfo;
  }

  /** Keeps every field that has changed since the last `initDeviceInfo`, as the cloud may still have the old value. */
  async renewStatus(): Promise<void> {
    this.hasNewerStatus = this.statusNews.isNewest;
    await this.apis!.getAllDeviceInfo!();
    this.firmware.endLostUpdate();
    if (!this.hasNewerStatus) this.followStatus();
  }

  override updateMqttDeviceInfo({ deviceInfo, configInfo, statusInfo }: CloudFrames): void {
    if (deviceInfo) this.recordFontSupportDeclaration(deviceInfo);
    // Keeps newer reports of the press, such as that a slot holds another material.
    const known: PlainRecord = { ...this.deviceInfo };
    const keepNewer = (frame: object = {}, always?: string) => {
      const isNewest = ([name]: [string, unknown]) =>
        name === always || known[name] === this.knownBefore[name];
      return Object.fromEntries(Object.entries(frame).filter(isNewest));
    };
    const taken = {
      configInfo: keepNewer(configInfo),
      // `firmware` is always taken: a report changes it alone, while the version only comes with this answer.
      deviceInfo: { ...keepNewer(deviceInfo, 'firmware'), deviceCode: deviceInfo?.deviceCode || this.id },
    };
    const status = statusInfo && this.withKnownState(statusInfo as Ew550Status);
    super.updateMqttDeviceInfo({ ...taken, statusInfo: status });
    // This may be the late answer to an older question: the answer to the next one must still count as newer.
    const names = Object.keys({ ...taken.configInfo, ...taken.deviceInfo });
    Object.assign(this.knownBefore, pickFields({ ...this.deviceInfo }, names));
  }

  deviceMqttMsgParsing(message?: Ew550Report): void {
    if (message) routeReport(this, message);
  }

  takeStatus(told?: Ew550Status): void {
    if (told?.workStatus) {
      this.hasNewerStatus = true;
      this.statusNews.noteReport();
    }
    const status = this.withKnownState(told);
    if (status.workStatus === 'P_UPGRADE') this.handleOtaUpgrade(status);
    this.updateDeviceInfo({ status });
    this.firmware.endLostUpdate();
    this.followStatus();
  }

  private followStatus(): void {
    const { workStatus } = this.deviceInfo.status ?? {};
    this.calibration.maybeCloseVacuumCalibrationSession(workStatus);
    this.untoldError.follow(workStatus);
    this.statusNews.awaitNext();
  }

  /** A press without a state counts as free, so a report without one keeps the last state. */
  private withKnownState(told?: Ew550Status): Ew550Status {
    return { ...told, workStatus: told?.workStatus || this.deviceInfo.status?.workStatus };
  }

  takeConfig(config?: PlainRecord): void {
    if (config) this.updateDeviceInfo(config);
  }

  override handleDeviceInfo(info: PlainRecord): PlainRecord {
    return 'language' in info ? { ...info, language: toAppLanguage(info.language) } : info;
  }

  takeInfo(told?: PlainRecord): void {
    if (!told) return;
    const info = this.handleDeviceInfo(told);
    this.recordFontSupportDeclaration(info);
    this.updateDeviceInfo(info);
    this.updateName(info.deviceName);
  }

  private recordFontSupportDeclaration(info: PlainRecord): void {
    this.fontSupportDeclared = 'fontSizeLatched' in info;
  }

  /** The native screens get the machine's own record, together with the fields that every alarm has. */
  handleDeviceAlarm(alarm: PlainRecord): void {
    this.logInfo('alarm', alarm);
    const { code = alarm.code ?? alarm.type, isRaised } = infoRecord(alarm) ?? {};
    const error = { code: String(code ?? 'ALARM'), msg: 'device.ew550.alarm', isShowCode: true };
    this.emitExtMsg('ext:device:alarm', { ...toDeviceAlarm(error, this), ...alarm });
    if (isRaised === false) {
      this.deviceErrorManager.withdrawError(error.code);
    } else {
      this.untoldError.noteAlarm();
      this.onReceiveError(error);
    }
  }

  // Whether the press is free.

  checkIdle(options?: IdleOptions): void {
    const { workStatus } = this.deviceInfo.status ?? {};
    if (this.isFreeIn(workStatus, options)) return;
    this.logWarn('the machine is not free', workStatus, options);
    offerToEndCalibration(this);
    raiseCommonError(CommonError.BUSY);
  }

  /** Asks the press first. For actions that can't be undone: a press that has left the account would heat on unseen. */
  async ensureIdle(options?: IdleOptions): Promise<void> {
    await this.statusNews.renew();
    // A disconnected press can always be removed, whatever it did last.
    if (this.device) this.checkIdle(options);
  }

  override get isMoving(): boolean {
    return ['P_WORKING', 'P_TESTING'].includes(this.deviceInfo.status?.workStatus ?? '');
  }

  isCanUpgradeFirmware(): boolean {
    return this.isFreeIn(this.deviceInfo.status?.workStatus, { allowUpgrading: true });
  }

  // Its materials.

  getProcessConfigs(mode: Ew550Mode): ModeConfig {
    return this.configs.known[mode] ?? {};
  }
  updateConfigs(configs: ConfigWrite): Promise<void> {
    return this.configs.write(configs);
  }
  setProcessConfigs(mode: Ew550Mode, configs: ModeConfig): Promise<void> {
    return this.updateConfigs({ [mode]: configs });
  }
  setSelect(mode: Ew550Mode, select: number): Promise<void> {
    return this.updateConfigs({ [mode]: { select } });
  }
  setSelectAndConfig(mode: Ew550Mode, select: number, material: Material[]): Promise<void> {
    if (select !== NEW_MATERIAL) return this.updateConfigs({ [mode]: { select, material } });
    const added = { [mode]: { material } };
    return this.addOnce(JSON.stringify(added), added);
  }
  /** The press would add the material of an impatient second tap once more. */
  private readonly addOnce = singleFlightByKey((_, added: ConfigWrite) => this.updateConfigs(added));
  deleteMaterial(mode: Ew550Mode, index: number): Promise<void> {
    return this.updateConfigs({ [`${mode}Delete`]: index });
  }
  setAutoStart(mode: Exclude<Ew550Mode, 'vacuum'>, autoStart: boolean): Promise<void> {
    return this.updateConfigs({ [mode]: { autoStart } });
  }
  setFramePreHeatTime(framePreHeatTime: number): Promise<void> {
    return this.updateConfigs({ vacuumsublimation: { framePreHeatTime } });
  }

  // Its font.

  getFontSizeState(): FontSizeState {
    const { materialFontSize, fontSizeLatched } = this.deviceInfo;
    return { materialFontSize, fontSizeLatched };
  }
  async getFontCapability(): Promise<FontCapability & FontSizeState> {
    return { ...this.fontSupplement.getCapability(), ...this.getFontSizeState() };
  }
  async charsNeedingSupplement(text: string): Promise<string[]> {
    return this.fontSupplement.charsNeedingSupplement(text);
  }
  closeFontSupplementOnDisconnect(): void {
    this.fontSupplement.onDisconnect();
  }
  emitFontProgress(stage: FontStage, extra?: object): void {
    const progress = { stage, ...extra };
    this.logInfo('EW550 字库进度', progress);
    this.emitExtMsg('ext:ew550:fontProgress', progress);
  }

  // Its settings.

  /**
   * Keeps the new values once the press has confirmed them, but not over a newer change, also one at the press itself, that
   * was reported before that.
   */
  private async writeInfo(info: MachineSettings & PlainRecord, send: () => Promise<unknown>): Promise<void> {
    const names = Object.keys(info);
    // The cloud's values for these fields are older than this write.
    for (const name of names) delete this.knownBefore[name];
    try {
      await askTogether(this, async () => {
        await send();
        return info;
      });
    } catch (error) {
      // If only answer and report were lost, the press uses the new values: temperatures would be shown in the wrong unit. So
      // from now on the cloud's values count again.
      Object.assign(this.knownBefore, pickFields({ ...this.deviceInfo }, names));
      void this.statusNews.renew();
      throw error;
    }
  }
  setDeviceInfo(info: MachineSettings & PlainRecord): Promise<void> {
    return this.writeInfo(info, () => this.apis!.setDeviceInfo!({ data: info }));
  }
  setParamChangeConfirm(paramChangeConfirm: boolean): Promise<void> {
    return this.setDeviceInfo({ paramChangeConfirm });
  }
  setTemperatureUnit(temperatureUnit: 'C' | 'F'): Promise<void> {
    const info = { temperatureUnit };
    return this.writeInfo(info, () => this.apis!.setTemperatureUnit!({ data: info }));
  }
  async setLanguage(language: string): Promise<void> {
    await this.apis!.setLanguage!({ data: { language: toDeviceLanguage(language) } });
    this.updateDeviceInfo({ language });
  }

  // The distance of its vacuum former.

  get vacuumCalibrationInfo(): ShallowRef<VacuumCalibrationStep | null> {
    return this.calibration.info;
  }
  startVacuumCalibration(mode: VacuumCalibrationMode): Promise<void> {
    return this.calibration.start(mode);
  }
  cancelVacuumCalibration(): Promise<void> {
    return this.calibration.cancel();
  }
  confirmVacuumCalibration(): Promise<void> {
    return this.calibration.confirm();
  }
  setVacuumCalibrationDistance(distance: number): Promise<void> {
    return this.calibration.setDistance(distance);
  }
  autoSetVacuumCalibration(): Promise<void> {
    return this.calibration.send({ action: 'auto_set' });
  }

  // Its firmware, which it fetches and installs by itself.

  override versionFields(version: string): DeviceInfo {
    const accessoriesFirmware = { contentId: this.firmware.mainFirmware, contentVersion: version };
    return { version, accessoriesFirmware };
  }

  /** Settles when the machine has accepted the order; its status reports tell the rest. */
  async updateFirmware(update?: Pick<FirmwareCheckResult, 'files' | 'latestVersion'>): Promise<void> {
    await this.ensureIdle({ allowUpgrading: true });
    await this.firmware.order(update);
  }
  startFirmwareUpdate(update?: FirmwareCheckResult): Promise<void> {
    return this.updateFirmware(update);
  }
  override handleOtaUpgrade(status: CloudStatus): void {
    super.handleOtaUpgrade(status);
    this.firmware.noteProgress(status);
  }

  // The machine's data.

  override async getDeviceLog(): Promise<string> {
    return String(infoRecord(await this.apis!.getDeviceLog!())?.url ?? '');
  }

  /** False if the machine has not deleted everything. */
  async clearDeviceData(): Promise<boolean> {
    await this.ensureIdle();
    try {
      return infoRecord(await this.apis!.clearDeviceData!())?.result === 'success';
    } catch (error) {
      this.logError('clearDeviceData failed', failureText(error));
      return false;
    } finally {
      // The machine may have deleted its materials although the answer says otherwise, and its report may be lost.
      this.configs.readAgain();
    }
  }
}
