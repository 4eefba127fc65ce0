import { failureText } from '@/common/failure-text';
import { isRecord, type PlainRecord } from '@/common/records';
import type { ApiEntry } from '@/ext-framework/contract/device-api';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { DeviceExt } from '@/ext-framework/device-ext';
import type { FirmwareService } from '@/ext-framework/firmware/firmware-service';
import {
  type CloudFrames,
  type CloudReportInfo,
  type CloudReportTraits,
  type CloudStatus,
  type IdleOptions,
  isFreeIn,
} from './cloud-frames';

/** A machine whose state comes as reports through the cloud, the last ones all at once at the connect. */
export abstract class CloudReportExt<Info extends CloudReportInfo = CloudReportInfo> extends DeviceExt<Info> {
  declare firmware: FirmwareService;
  /** What the running update installs. */
  pendingFirmwareTargetVersion: string | null = null;
  /** It has told its state since the cloud was asked for the last reports. */
  hasNewerStatus = false;

  abstract get reportTraits(): CloudReportTraits;

  // The last reports.

  /** The answer to `getAllDeviceInfo`. A broken one leaves everything as it was. */
  takeLastReports(answer: unknown): CloudFrames {
    const reports = isRecord(answer) && isRecord(answer.attribute) ? answer.attribute : {};
    try {
      const frames = this.reportTraits.readFrames(reports);
      if (frames.deviceInfo) frames.deviceInfo = this.handleDeviceInfo(frames.deviceInfo);
      this.tellMissing(frames, reports);
      this.updateMqttDeviceInfo(frames);
      return frames;
    } catch (error) {
      this.logError('getAllDeviceInfo failed', failureText(error), Object.keys(reports));
      return {};
    }
  }

  private tellMissing({ deviceInfo, configInfo, statusInfo }: CloudFrames, reports: PlainRecord): void {
    const paths = Object.keys(reports);
    if (!deviceInfo) this.logError('getAllDeviceInfo: the machine has told nothing of itself', paths);
    else if (!statusInfo) this.logWarn('getAllDeviceInfo: no status', { hasConfig: !!configInfo }, paths);
  }

  /** Brings what the machine tells of itself into the form in which it is kept. */
  handleDeviceInfo(info: PlainRecord): PlainRecord {
    return info;
  }

  override updateMqttDeviceInfo({ deviceInfo, configInfo, statusInfo }: CloudFrames): void {
    const { versionOf, configField } = this.reportTraits;
    this.logInfo('updateMqttDeviceInfo', deviceInfo, configInfo);
    const version = deviceInfo && versionOf(deviceInfo);
    this.updateDeviceInfo({
      ...deviceInfo,
      ...(configField && configInfo ? { [configField]: configInfo } : configInfo),
      ...(version && this.versionFields(version)),
      ...(statusInfo && !this.hasNewerStatus && { status: statusInfo }),
    });
    this.updateName(deviceInfo?.deviceName);
  }

  updateName(name: unknown): void {
    if (typeof name === 'string' && name) this.updateDeviceInfo({ name });
  }

  /** There is none that an app could switch on, which must not look like success. */
  override async openFlameAlarm(): Promise<void> {
    raiseCommonError(CommonError.OPERATION_FAIL);
  }

  isFreeIn(workStatus: string | undefined, options?: IdleOptions): boolean {
    return !this.isJobAtRest && isFreeIn(workStatus, this.reportTraits, options);
  }

  // Firmware that the machine installs by itself.

  /** Where the installed version is kept; the check for newer packages reads it there. */
  versionFields(version: string): DeviceInfo {
    const contentId = this.firmware.mainFirmware;
    return { version, accessoriesFirmware: [{ contentId, contentVersion: version }] };
  }

  /** Follows the update in the machine's status reports. */
  handleOtaUpgrade({ upgrade }: CloudStatus): void {
    if (!upgrade) return;
    const { status, progressPercent: progress, totalCount, currentCount } = upgrade;
    this.emitExtMsg('ext:update:firmware', { status, progress, totalCount, currentCount });
    if (status !== 'success' && status !== 'fail') return;
    const version = this.pendingFirmwareTargetVersion;
    this.pendingFirmwareTargetVersion = null;
    if (status === 'success' && version) this.applyLocalFirmwareVersion(version);
  }

  /** What has just been installed is not offered again. */
  applyLocalFirmwareVersion(version: string): void {
    this.updateDeviceInfo(this.versionFields(version));
    this.firmware.shouldUpdate = false;
    this.firmware.checkResult = null;
  }
}

/** The request for the last reports of all kinds. */
export const lastReportsEntry = (ext: CloudReportExt): ApiEntry<'getAllDeviceInfo'> => ({
  name: 'getAllDeviceInfo',
  type: 'get',
  url: '/getAllDeviceInfo',
  isMQTTForGetAllDeviceInfo: true,
  transformResult: (answer) => ext.takeLastReports(answer),
});
