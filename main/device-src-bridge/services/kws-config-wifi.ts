import { watch } from 'vue';
import { BusinessError } from '@/common/business-error';
import { createLogger } from '@/main/bridge/logger';
import type { ConfigWifiService } from '@/main/device-src-bridge/core/page-services';
import { observeState } from '@/main/shell/pages/view-model';
import { isReportedAtWork } from '../../device/list/bind-device';
import type { DeviceItem } from '../../device/list/device-item';
import type { BleConfigWifiViewModel } from '../../device/provisioning/ble-config-wifi-view-model';
import type { BoundDeviceNotices } from '../../device/provisioning/run/bound-device-notices';
import * as events from '../../device/provisioning/run/events';
import {
  initialReadiness,
  initialRun,
  type ProvisioningEffects,
} from '../../device/provisioning/run/run-state';
import { effectPushes, publishBindSuccess, publishBoundDevice, statePushes } from '../pushes/set-up-pushes';

const logger = createLogger('[KwsConfigWifi]');

/** How long to wait until the cloud tells which machine was added. */
const IDENTITY_LIMIT = 30_000;

export interface ConfigWifiParts {
  createViewModel(): BleConfigWifiViewModel;
  notices: BoundDeviceNotices;
  findDevice(id: string): DeviceItem | undefined;
  /** The account's machines as the cloud lists them now; undefined if it doesn't answer. */
  readDevices(): Promise<readonly DeviceItem[] | undefined>;
  /** Closes the connection and removes the row of a machine that has left the account. */
  removeDevice(device: DeviceItem): void;
}

/** Lets the native screens set up a new machine. Its state and all results are pushed to them. */
export class KwsConfigWifi implements ConfigWifiService {
  private viewModel: BleConfigWifiViewModel | undefined;
  /**
   * Machines that are being unbound, by id. The list may drop them before the cloud has answered, but their connections
   * still have to be closed.
   */
  private readonly leaving = new Map<string, DeviceItem | undefined>();

  constructor(private readonly parts: ConfigWifiParts) {}

  /**
   * The phone may have ended the last page during a set-up, for example while the user looked up his Wi-Fi password elsewhere.
   * The native screens would go on showing its link, and let him enter the password in vain.
   */
  tellLeftRunIsOver(): void {
    const state = { ...initialReadiness(), ...initialRun() };
    for (const { push } of statePushes) push(state);
  }

  initBleViewModel(): void {
    if (this.viewModel) {
      logger.warn('[BleService] BleService already initialized');
      return;
    }
    this.viewModel = this.parts.createViewModel();
    this.mirror(this.viewModel);
  }

  ensureViewModel(): BleConfigWifiViewModel {
    if (!this.viewModel) this.initBleViewModel();
    return this.viewModel!;
  }

  destroyBleViewModel(): void {
    if (!this.viewModel) logger.warn('[BleService] viewModel is null, nothing to destroy');
    this.viewModel?.onDestroy();
    this.viewModel = undefined;
  }

  checkPermission(): void {
    this.send(new events.CheckPermissionEvent());
  }

  scanDevice(): void {
    this.send(new events.ScanDeviceEvent());
  }

  stopScanDevice(): void {
    this.send(new events.StopScanDeviceEvent());
  }

  connectDevice(uuid: string, name: string): void {
    this.send(new events.ConnectDeviceEvent(uuid, name));
  }

  disconnectDevice(): void {
    this.send(new events.DisconnectDeviceEvent());
    this.destroyBleViewModel();
  }

  async sendBleDisconnectCommand(): Promise<void> {
    if (!this.viewModel) logger.log('sendBleDisconnectCommand: viewModel 不存在，跳过');
    await this.viewModel?.sendBleDisconnectCommand();
  }

  startBleConfigWifi(): void {
    this.send(new events.StartBleConfigWifiEvent());
  }

  getWifiList(): void {
    this.send(new events.GetWifiListEvent());
  }

  setWifi(wifiName: string, password?: string): void {
    this.send(new events.SetWifiEvent(wifiName, password));
  }

  bindDevice(): void {
    this.send(new events.BindDeviceEvent());
  }

  refreshDeviceToken(deviceId: string): void {
    this.send(new events.RefreshDeviceTokenEvent(deviceId));
  }

  unBindDevice(deviceId: string): void {
    this.leaving.set(deviceId, this.parts.findDevice(deviceId));
    this.send(new events.UnBindDeviceEvent(deviceId));
  }

  async isAtWork(deviceId: string): Promise<boolean> {
    const devices = await this.parts.readDevices();
    if (!devices) {
      throw new BusinessError('COMMON_OPERATION_FAIL', 'the cloud does not tell what the machine is at');
    }
    return devices.some((device) => device.id === deviceId && isReportedAtWork(device));
  }

  getBindDeviceList(): void {
    this.send(new events.GetBindDeviceListEvent());
  }

  openGpsServiceSettingsPage(): void {
    this.send(new events.OpenGpsServiceSettingsPageEvent());
  }

  openBluetoothSettingsPage(): void {
    this.send(new events.OpenBluetoothSettingsPageEvent());
  }

  openAppPermissionSettingsPage(): void {
    this.send(new events.OpenAppPermissionSettingsPageEvent());
  }

  resetState(isNeedResetPermission = true): void {
    this.send(new events.ResetStateEvent(isNeedResetPermission));
  }

  getRememberPassword(wifiName: string): void {
    this.send(new events.GetRememberPasswordEvent(wifiName));
  }

  setRememberPassword(rememberPassword: boolean): void {
    this.send(new events.SetRememberPasswordEvent(rememberPassword));
  }

  private send(event: object): void {
    void this.ensureViewModel().sendEvent(event);
  }

  private mirror(model: BleConfigWifiViewModel): void {
    model.effectWatch(() => {
      for (const { source, push } of statePushes) {
        observeState(
          () => model.uiState[source],
          () => {
            // The names of the networks around tell where the user lives.
            const value = source === 'wifiList' ? model.uiState.wifiList.length : model.uiState[source];
            logger.log(`${source} changed`, value);
            push(model.uiState);
          },
        );
      }
      // `sync`, because one chunk of data may cause several effects, and the native screens need each of them.
      const onEffect = (source: keyof typeof model.uiEffect, take: (effect: unknown) => void) =>
        watch(
          () => model.uiEffect[source],
          (effect) => {
            logger.log(`${source} effect`, effect);
            take(effect);
          },
          { flush: 'sync' },
        );
      for (const { source, push } of effectPushes) onEffect(source, push);
      onEffect('bindSuccess', () => void this.onBindSuccess());
      onEffect('unBindSuccess', (effect) =>
        this.onUnbindSuccess(effect as ProvisioningEffects['unBindSuccess']),
      );
    });
  }

  /**
   * Which machine was added is known from the cloud. Usually the cloud tells this shortly before the machine reports its
   * success.
   */
  private async onBindSuccess(): Promise<void> {
    const { notices } = this.parts;
    const identity = notices.get();
    logger.log('bindSuccess identity', identity ?? '(未取到)');
    if (identity) void publishBoundDevice({ ...identity });
    void publishBindSuccess({});
    if (identity) return;
    const late = await notices.next(IDENTITY_LIMIT);
    logger.log(late ? 'bindSuccess identity 补发' : 'bindSuccess identity 等待超时，未补发');
    if (late) void publishBoundDevice({ ...late });
  }

  private onUnbindSuccess({ deviceId }: ProvisioningEffects['unBindSuccess']): void {
    const device = this.leaving.get(deviceId);
    this.leaving.delete(deviceId);
    if (!device) return;
    logger.log('设备解绑成功，断开并移除设备连接', { id: device.id, ip: device.ip });
    this.parts.removeDevice(device);
  }
}
