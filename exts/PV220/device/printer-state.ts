import { shallowRef } from 'vue';
import { isRecord, type PlainRecord } from '@/common/records';
import { hostPage } from '@/ext-framework/contract/host-page';
import { plainConfig, type SettingsForm } from '@/ext-framework/core/base/write-settings';
import { PrinterExt } from '../../printer-core/printer-ext';
import type { PrecheckNotes } from '../checks/precheck-notes';
import { withModeDefaults } from '../job/mode-defaults';
import { uvMessages } from '../messages/uv-messages';
import type { UvDeviceAction } from '../model/device-actions';
import { sharedFolders, uvFolders } from '../model/files';
import { terminalTaskStatuses } from '../queue/task-status';
import { ModeWatch } from '../state/mode-watch';
import type { MachineRecord, UvInfo } from '../uv-info';
import type { UvApis } from '../uv-printer';
import { readMachineRecord } from './machine-record';

/** The one that is shown, and the next one in the making. */
const PREVIEW_SLOTS = 2;

/** What a UV printer is and what is known of it. */
export abstract class PrinterState extends PrinterExt<UvInfo, UvDeviceAction> {
  declare apis: UvApis | null;
  override lang = uvMessages;
  /** The native screens are there; refusals are shown by them. */
  readonly isKwsService: boolean = hostPage.KWS !== undefined;

  inMeasureSession = false;
  inCalibrationSession = false;
  activeCancellationTask: unknown = null;
  cisSessionAbort: AbortController | null = null;
  cisCancelSeq = 0;

  /** The pictures of a film print. */
  designImageData: PlainRecord = {};
  /** The task that has ended last: late reports may still speak of it. */
  endedTaskId = '';
  readonly modeWatch = new ModeWatch();
  readonly shownAlarms = new Set<string>();
  readonly precheck: PrecheckNotes = {};
  private readonly modeData = shallowRef<PlainRecord>({});
  private ownPreviewPath = '';
  private preview3dRoundSeq = 0;

  // Its places in the app's folder.

  get cisScanResPath(): string {
    return `${this.basePath}/${sharedFolders.scanResults}`;
  }
  private get deviceFolder(): string {
    return `${this.basePath}/${this.id}`;
  }
  get previewPath(): string {
    return this.ownPreviewPath || `${this.deviceFolder}/${uvFolders.preview}`;
  }
  set previewPath(path: string) {
    this.ownPreviewPath = path;
  }
  get preview3dPath(): string {
    return `${this.deviceFolder}/${uvFolders.preview3d}`;
  }
  nextPreview3dSlotPath(): string {
    return `${this.preview3dPath}/${this.preview3dRoundSeq++ % PREVIEW_SLOTS}`;
  }
  /** The kit takes paths as they are. */
  transformPath = (path: string): string => path;

  // The print parameters in force.

  get currentModeData(): PlainRecord {
    return this.modeData.value;
  }
  set currentModeData(data: PlainRecord) {
    this.modeData.value = withModeDefaults(data);
  }

  // What it tells.

  handleDeviceInfo(record: MachineRecord = {}): UvInfo {
    return readMachineRecord(record, this.firmware!.mainFirmware, this.deviceInfo.extPluginData);
  }

  abstract takeAllDeviceInfo(answer: unknown): { deviceInfo?: UvInfo };

  override updateDeviceInfo(fields: UvInfo): void {
    super.updateDeviceInfo({ ...fields, deviceInfoUpdatedAt: Date.now() });
    const { taskId, noRasterEnable } = this.deviceInfo;
    const { currentStatus = '' } = fields;
    if (terminalTaskStatuses.includes(currentStatus) && taskId) {
      this.logInfo('[PV220 任务归属]', 'clearTaskIdOnTerminalStatus', { currentStatus, taskId });
      this.endedTaskId = taskId;
      super.updateDeviceInfo({ taskId: '' });
    }
    if (noRasterEnable !== undefined) {
      const isOn = noRasterEnable === true || Number(noRasterEnable) === 1;
      this.updateReactiveData('deviceInfo.noRasterEnable', isOn);
    }
  }

  /** What the cloud last heard of it. */
  override updateMqttDeviceInfo(report: {
    deviceInfo?: object;
    configInfo?: object;
    statusInfo?: object;
  }): void {
    const { deviceInfo, configInfo, statusInfo } = report;
    const told = [deviceInfo, configInfo, statusInfo].filter(isRecord);
    this.updateDeviceInfo(Object.assign({}, ...told) as UvInfo);
  }

  protected override readSettings(names: string | readonly string[]): Promise<PlainRecord> {
    return this.apis!.getConfigs({ data: { kv: [names].flat() } });
  }
  override get settingsForm(): SettingsForm {
    return plainConfig;
  }

  override async setDeviceName(name: string): Promise<void> {
    await super.setDeviceName(name);
    if (name.trim()) this.updateDeviceInfo({ name, deviceName: name });
  }

  /** Of the Wi-Fi, by which the phone finds a sleeping printer again. */
  reportWifiIdentity(mac: string, ip: string): void {
    const { instanceId, id: deviceCode } = this;
    const { snCode } = this.deviceInfo;
    if (!mac || !snCode) return;
    this.logInfo('[pv220][wake] report wifiIdentity', { mac, hasIp: ip !== '' });
    this.emitExtMsg('ext:device:wifiIdentity', { instanceId, deviceCode, snCode, mac, ip });
  }
}
