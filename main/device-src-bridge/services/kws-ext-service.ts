/*
 * Passes the calls of the native screens on to the device manager, the online device list, the
 * localization and the device log, and sends the extensions' messages back through `tellNative`.
 * The getters read the manager's refs at each call, so no device state is kept here. What the
 * service owns is the processing-state bridge and the log, both made in the constructor.
 * Connecting is stricter than in the manager: a machine that is still unreachable afterwards makes
 * the call reject. A processing state from a machine other than the current one also makes the
 * bridge bind its listener anew.
 */
import { BusinessError } from '@/common/business-error';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { Ext } from '@/ext-framework/contract/ext';
import type { ExtMessage } from '@/ext-framework/contract/ext-messages';
import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import type { ProcessingStateSnapshot } from '@/ext-framework/contract/processing-state';
import { createLogger } from '@/main/bridge/logger';
import type { ExtService } from '@/main/device-src-bridge/core/page-services';
import type { DeviceFilter } from '../../device/list/device-filter';
import type { DeviceItem } from '../../device/list/device-item';
import type { OnlineDeviceManager } from '../../device/list/online-device-manager';
import type { DeviceManager } from '../../device/manager/device-manager';
import { type MirroredParts, mirrorCurrentDevice } from '../pushes/current-device-mirror';
import { tellNative } from '../pushes/native-side';
import { ProcessingStateBridge } from '../pushes/processing-state-bridge';
import { DeviceLog, type DeviceLogServices, type DeviceLogStatus } from './device-log';

const logger = createLogger('[KwsExtService]');

/**
 * The whole object is also handed to `mirrorCurrentDevice`, so it has to satisfy `MirroredParts`
 * besides the needs of this class.
 */
export interface ExtServiceParts extends MirroredParts {
  deviceManager: DeviceManager;
  onlineDeviceManager: Pick<
    OnlineDeviceManager,
    'deviceList' | 'allDevices' | 'scanDevice' | 'stopScanDevice'
  >;
  localization: {
    readonly local: string;
    readonly supportLangs: readonly { lang: string }[];
    updateLocal(lang: string): Promise<string>;
  };
  /**
   * `currentExt` is left out because the constructor supplies it from the device manager.
   */
  deviceLog: Omit<DeviceLogServices, 'currentExt'>;
}

/**
 * Throws if the machine can't be reached now. The app still tries to connect the current one, and pushes a later success.
 */
function assertConnected<T extends Ext | undefined>(ext: T): T {
  // Only an explicit `false` throws. `undefined` passes through, for example when
  // `reconnectDevice` finds no extension for its instance id.
  if (ext?.connected !== false) return ext;
  throw new BusinessError('COMMON_DISCONNECTED', 'the device cannot be reached');
}

/** Gives the native screens access to the devices: it receives their calls and tells them about all changes. */
export class KwsExtService implements ExtService {
  private readonly processingState: ProcessingStateBridge;
  private readonly deviceLog: DeviceLog;

  constructor(private readonly parts: ExtServiceParts) {
    this.processingState = new ProcessingStateBridge(parts.deviceManager);
    // `currentExt` is a function, so the log gets the device that is current when it asks, not the
    // one at construction.
    this.deviceLog = new DeviceLog({ ...parts.deviceLog, currentExt: () => this.ext() });
    // Has to come after the bridge is created, since it is passed in here.
    mirrorCurrentDevice(parts, this.processingState);
  }

  currentInstanceId(): string {
    return this.parts.deviceManager.currentInstanceId.value;
  }

  ext(): Ext | undefined {
    return this.parts.deviceManager.ext.value;
  }

  extId(): string {
    return this.parts.deviceManager.extId.value;
  }

  /**
   * Fills a missing `deviceName` from `name`: `{ name: 'A' }` becomes `{ name: 'A', deviceName:
   * 'A' }`. The addition is made in a copy, so the manager's object stays as it is. If there is
   * nothing to fill in, the manager's own object is returned, and callers must not change it.
   */
  deviceInfo(): DeviceInfo {
    const info = this.parts.deviceManager.deviceInfo.value;
    return info.name && !info.deviceName ? { ...info, deviceName: info.name } : info;
  }

  currentStatus(): string | undefined {
    return this.parts.deviceManager.currentStatus.value;
  }

  deviceData(): Record<string, unknown> {
    return this.parts.deviceManager.deviceData.value;
  }

  connected(): boolean {
    return this.parts.deviceManager.connected.value;
  }

  getExt(instanceId: string): Ext | undefined {
    return this.parts.deviceManager.getExt(instanceId);
  }

  loadExt(extId: string): Promise<Ext> {
    return this.parts.deviceManager.loadExt(extId);
  }

  clearDevice(): void {
    this.parts.deviceManager.clearDevice();
  }

  /**
   * The manager's promise may resolve with an extension that isn't connected. The check turns that
   * into a rejection, but doesn't undo the attempt.
   */
  async connectExt(device: DeviceItem, instanceId?: string): Promise<Ext> {
    return assertConnected(await this.parts.deviceManager.connectExt(device, instanceId));
  }

  async connectExtSimple(
    address: { ip?: string; id?: string },
    instanceId?: string,
    userInitiated = true,
  ): Promise<Ext> {
    const { deviceManager } = this.parts;
    return assertConnected(await deviceManager.connectExtSimple(address, instanceId, userInitiated));
  }

  async reconnectDevice(instanceId: string): Promise<void> {
    await this.parts.deviceManager.reconnectDevice(instanceId);
    // The extension is looked up after the wait, so that the check sees the state which the
    // reconnection has left.
    assertConnected(this.getExt(instanceId));
  }

  closeConnect(instanceId: string): void {
    this.parts.deviceManager.closeConnect(instanceId);
  }

  async disconnectDevice(ip: string): Promise<void> {
    this.parts.deviceManager.disconnectDevice(ip);
  }

  disconnectLocalChannel(instanceId?: string): void {
    this.parts.deviceManager.disconnectLocalChannel(instanceId);
  }

  scanDevice(filter: DeviceFilter = {}): Promise<void> {
    return this.parts.onlineDeviceManager.scanDevice(filter);
  }

  stopScanDevice(): void {
    this.parts.onlineDeviceManager.stopScanDevice();
  }

  /**
   * Without a current device the result is `undefined`, not a failure.
   */
  async checkFirmwareHasUpdate(): Promise<FirmwareCheckResult | null | undefined> {
    return this.ext()?.checkFirmwareHasUpdate();
  }

  /**
   * Tries the ways to update in a fixed order. An extension that runs its own update comes first,
   * so a laser with `runsOwnUpdate` and `startFirmwareUpdate` is updated and never reaches the
   * refusal below. The other machines are sent the address of the file.
   */
  async updateFirmware(found: FirmwareCheckResult): Promise<void> {
    const ext = this.ext();
    // Resolves when the update has begun, and fails if it is refused.
    if (ext?.config?.runsOwnUpdate && ext.startFirmwareUpdate) {
      await ext.startFirmwareUpdate(found);
      return;
    }
    // A laser expects the file itself. It would take the text of the address for its firmware.
    if (ext?.config?.machineType === 'LASER') {
      throw new BusinessError('METHOD_NOT_AVAILABLE', 'a laser is not updated by an address');
    }
    const update = ext?.apis?.updateFirmware;
    if (!update) throw new Error('the current device cannot be updated');
    // Just the first file counts: of two, the second is ignored. An empty list fails before the
    // machine is asked for anything.
    const [file] = found.files;
    if (!file) throw new Error('there is no firmware to install');
    await update({ data: { url: file.url } });
  }

  getDeviceLog(ext?: Ext): Promise<File> {
    return this.deviceLog.getDeviceLog(ext);
  }

  uploadDeviceLog(ext?: Ext): Promise<void> {
    return this.deviceLog.uploadDeviceLog(ext);
  }

  updateDeviceLogStatus(status: DeviceLogStatus): void {
    this.deviceLog.updateDeviceLogStatus(status);
  }

  subscribeProcessingState(): boolean {
    return this.processingState.setEnabled(true);
  }

  unsubscribeProcessingState(): boolean {
    return this.processingState.setEnabled(false);
  }

  /**
   * The push is not awaited, so the sender of the message neither waits for the native side nor
   * learns its result. A type that has no push and isn't listed as silent leaves only a warning in
   * the log.
   */
  distributeExtensionMessage({ eventType, payload }: ExtMessage): void {
    if (eventType === 'ext:update:firmware') logger.log('Distribute EXT_UPDATE_FIRMWARE message', payload);
    void tellNative(({ messagePushes, SILENT_MESSAGES }) => {
      const push = messagePushes[eventType];
      if (push) return push(payload as never);
      if (!SILENT_MESSAGES.includes(eventType)) logger.warn('Unknown event type', eventType);
      return undefined;
    });
    // The screens keep only one state. After that of another machine, the current one's has to be sent again.
    if (eventType !== 'ext:processing:state') return;
    // The cast relies on the check of `eventType` just before it.
    const { instanceId } = payload as ProcessingStateSnapshot;
    // With 'a' as the current machine, a state from 'b' causes the rebinding and one from 'a'
    // doesn't. Without a current device, any instance id differs from `undefined` and causes it
    // too.
    if (instanceId !== this.ext()?.instanceId) this.processingState.rebindProcessingStateListener();
  }

  currentLanguage(): string {
    return this.parts.localization.local;
  }

  supportLanguages(): string[] {
    return this.parts.localization.supportLangs.map(({ lang }) => lang);
  }

  async switchLanguage(lang: string): Promise<string> {
    try {
      return await this.parts.localization.updateLocal(lang);
    } catch (error) {
      // Logged with the language that was asked for, then thrown again, so the caller still learns
      // of the failure.
      logger.error('switchLanguage failed', lang, error);
      throw error;
    }
  }
}
