import { failureRecord } from '@/common/failure-text';
import { createLogger } from '@/main/bridge/logger';
import { BaseViewModel } from '@/main/shell/pages/view-model';
import { modelOf } from '../models';
import { isBleLegacyData, parseBleLegacyFrame } from './frames/ble-legacy-frame';
import { AccountBinder } from './run/account-binder';
import { AccountDevices, isTimeout } from './run/account-devices';
import { BleTokenInitializer } from './run/ble-token-initializer';
import { CurrentDialect } from './run/current-dialect';
import { Deadline } from './run/deadline';
import * as events from './run/events';
import { LegacyDialect } from './run/legacy-dialect';
import { MachineFinder } from './run/machine-finder';
import { regionCode, timeZoneName } from './run/phone-locale';
import type { Dialect, ProvisioningRun, ProvisioningServices } from './run/provisioning-run';
import { checkBlePermissions, isReady } from './run/readiness';
import {
  BleConnectStatus,
  type BleDevice,
  ConfigWifiStep,
  initialReadiness,
  initialRun,
  type ProvisioningEffects,
  type ProvisioningState,
  type Readiness,
} from './run/run-state';
import { WifiSetup } from './run/wifi-setup';

const logger = createLogger('[蓝牙-wifi-绑定设备]');

const WAIT_START_BLE_CONFIG_WIFI_MS = 3000;

/**
 * Sets up a new machine over Bluetooth: finds it, gives it the Wi-Fi and binds it to the account. It also
 * unbinds machines.
 */
export class BleConfigWifiViewModel
  extends BaseViewModel<ProvisioningState, ProvisioningEffects>
  implements ProvisioningRun
{
  currentConfigWifiStep: ConfigWifiStep = ConfigWifiStep.DEFAULT;
  /** Machines with version 1 or later issue permanent tokens. */
  bleProtocolVer = 0;

  /** Whether the machine has answered since it was last given keys, which shows the dialect that it speaks. */
  private hasAnswered = false;
  /** The Wi-Fi network whose remembered password was asked for last. */
  private chosenWifi = '';
  /** The running or last check of the phone's permissions. */
  private readiness: Promise<void> | undefined;
  private readonly startBleConfigWifiTimer = new Deadline();
  private readonly finder = new MachineFinder(this, (name) => this.current.setMachine(name));
  private readonly wifi = new WifiSetup(this, () => this.dialect);
  private readonly current = new CurrentDialect(this, this.wifi, {
    onStarted: (version) => this.onStarted(version),
    onStartRefused: () => {
      this.updateState({ isOldDevice: false });
      this.startBleConfigWifi();
    },
    onBindReply: (code) => this.binder.onReply(code),
    onToken: (code, token) => void this.bleTokenInit.handleResponse(code, token),
  });
  private readonly legacy = new LegacyDialect(this, this.wifi, {
    onSerialNumber: (connectedDeviceSn) => this.updateState({ connectedDeviceSn }),
    onBound: () => void this.binder.onLegacyBound(),
    onBindFailed: (code) => this.binder.onLegacyFailed(code),
  });
  private readonly account: AccountDevices;
  private readonly bleTokenInit: BleTokenInitializer;
  private readonly binder: AccountBinder;

  constructor(
    readonly services: ProvisioningServices,
    readonly isKwsService: boolean,
  ) {
    super();
    const { cloud, notices } = services;
    this.account = new AccountDevices(cloud, () => this.onLoginExpired());
    this.bleTokenInit = new BleTokenInitializer({
      logger,
      getUserId: services.getUserId,
      saveToken: services.saveToken,
      uploadCloudToken: services.uploadCloudToken,
      getDeviceSn(deviceId) {
        const device = notices.get();
        return (device?.deviceId === deviceId && device.sn) || '';
      },
      getMqttDeviceId: () => notices.onlyId,
      sendTokenRequest: () => this.current.requestToken(),
      onSettled: (outcome) => this.sendEffect({ tokenInitSettled: { outcome } }),
    });
    this.binder = new AccountBinder(this, {
      current: this.current,
      legacy: this.legacy,
      account: this.account,
      token: this.bleTokenInit,
      protocolVersion: () => this.bleProtocolVer,
    });
  }

  protected createState(): ProvisioningState {
    return { ...initialReadiness(), ...initialRun() };
  }

  protected setEventHandler(): void {
    const phone = () => this.services.phone;
    this.on(events.ResetStateEvent, ({ isNeedResetPermission }) => this.resetState(isNeedResetPermission));
    this.on(events.CheckPermissionEvent, () => this.checkReadiness());
    this.on(events.ScanAndConnectDeviceEvent, ({ deviceType }) => {
      this.takeOverLink();
      return this.finder.scanAndConnect(deviceType);
    });
    this.on(events.ScanDeviceEvent, () => {
      this.takeOverLink();
      return this.finder.scan();
    });
    this.on(events.StopScanDeviceEvent, () => this.finder.stopScan());
    this.on(events.ConnectDeviceEvent, (device) => {
      // The native screens may offer a machine that an earlier set-up has found.
      this.takeOverLink();
      return this.finder.connect(device, this.confirmReadiness());
    });
    this.on(events.DisconnectDeviceEvent, () => {
      this.binder.giveUp();
      return this.finder.disconnect();
    });
    this.on(events.SendBleDisconnectCommandEvent, () => this.sendBleDisconnectCommand());
    this.on(events.StartBleConfigWifiEvent, () => this.startBleConfigWifi());
    this.on(events.GetWifiListEvent, () => this.requestNetworks());
    this.on(events.SetWifiEvent, ({ wifiName, password }) => this.wifi.set(wifiName, password));
    this.on(events.BindDeviceEvent, () => this.binder.bind());
    this.on(events.RefreshDeviceTokenEvent, ({ deviceId }) =>
      this.bleTokenInit.start({ mqttDeviceId: deviceId, protocolVer: this.bleProtocolVer }),
    );
    this.on(events.UnBindDeviceEvent, ({ deviceId }) => this.unBindDevice(deviceId));
    this.on(events.GetBindDeviceListEvent, () => this.getBindDeviceList());
    this.on(events.GetRememberPasswordEvent, ({ wifiName }) => this.getRememberPassword(wifiName));
    this.on(events.SetRememberPasswordEvent, ({ rememberPassword }) => {
      this.services.passwords.isWanted = rememberPassword;
    });
    this.on(events.OpenGpsServiceSettingsPageEvent, () => phone().permission.openLocationPage());
    this.on(events.OpenBluetoothSettingsPageEvent, () => phone().bluetooth().openBluetoothSettingsPage());
    this.on(events.OpenAppPermissionSettingsPageEvent, () => phone().permission.openAppPermissionPage());
  }

  /** The state is not reset: a page that is still open would think that the link has ended. */
  override onDestroy(): void {
    super.onDestroy();
    if (this.uiState.isScanning) void this.finder.stopScan();
    this.endRun();
  }

  private get dialect(): Dialect {
    return this.uiState.isOldDevice ? this.legacy : this.current;
  }

  describe(key: string): string {
    return this.isKwsService ? this.services.translate(key) : key;
  }

  /** Lets the machine leave its pairing mode. The link must stay until this completes. */
  async sendBleDisconnectCommand(): Promise<void> {
    if (this.uiState.isOldDevice === false) await this.current.endPairing();
  }

  /** Errors are only logged. Clients learn the outcome from state and effects, and don't wait for the handler. */
  private on<E extends object>(
    event: Parameters<typeof this.registerEventHandler<E>>[0],
    handler: (event: E) => unknown,
  ): void {
    this.registerEventHandler(event, async (sent) => {
      try {
        await handler(sent);
      } catch (error) {
        logger.error(event.name, failureRecord(error));
      }
    });
  }

  /** The phone has only one Bluetooth link. Its events go to the view model that last looked for machines. */
  private takeOverLink(): void {
    const { link } = this.services;
    link.didDiscoverDeviceHandler = (device) => this.finder.take(device as BleDevice);
    link.didReceiveDataHandler = (chunk) => this.receive(chunk as number[]);
    link.connectStatusChangeHandler = (isConnected) => this.followLink(isConnected);
    // If a lost link has cut off the last set-up, its time limits still run and would make this one fail.
    this.startBleConfigWifiTimer.stop();
    this.wifi.reset();
    this.binder.reset();
  }

  private followLink(isConnected: boolean): void {
    // Told before the state changes, as its listeners give up the run.
    if (!isConnected) void this.binder.onLinkLost();
    const { CONNECTED, DISCONNECTED } = BleConnectStatus;
    this.updateState({ connectStatus: isConnected ? CONNECTED : DISCONNECTED });
    if (!isConnected) this.current.releasePairingEnd();
  }

  private checkReadiness(): Promise<void> {
    const { phone } = this.services;
    this.readiness = checkBlePermissions(phone).then((readiness) => this.takeReadiness(readiness));
    return this.readiness;
  }

  /**
   * The native screens are told neither when a check ends nor what it has found. So a connect waits for it, and if something
   * was missing, asks once more: the user may have switched it on since.
   */
  private async confirmReadiness(): Promise<void> {
    await this.readiness;
    if (!isReady(this.uiState)) await this.checkReadiness();
  }

  private async takeReadiness(readiness: Readiness): Promise<void> {
    this.updateState(readiness);
    const isLinked = () => this.uiState.connectStatus === BleConnectStatus.CONNECTED;
    if (readiness.isBluetoothOpen || !isLinked()) return;
    // Some phones don't report that the link ends when Bluetooth is switched off. Asked once more, because a phone that only
    // failed to answer must not end the set-up.
    const { phone } = this.services;
    const isOpen = await phone
      .bluetooth()
      .isOpenBluetooth()
      .catch(() => true);
    if (!isOpen && isLinked()) this.followLink(false);
  }

  private receive(chunk: number[]): void {
    const isLegacyData = isBleLegacyData(chunk);
    if (this.uiState.isOldDevice === undefined) this.updateState({ isOldDevice: isLegacyData });
    // An encrypted frame comes in several pieces, and a piece in the middle may begin with any byte.
    const isLegacyFrame =
      isLegacyData && this.uiState.isOldDevice === true && parseBleLegacyFrame(chunk) !== undefined;
    this.hasAnswered ||= isLegacyFrame;
    (isLegacyFrame ? this.legacy : this.current).receive(chunk);
  }

  private startBleConfigWifi(): void {
    this.currentConfigWifiStep = ConfigWifiStep.CONFIG_REQUEST;
    this.hasAnswered = false;
    this.startBleConfigWifiTimer.start(WAIT_START_BLE_CONFIG_WIFI_MS, () => {
      const model = this.finder.currentScanDeviceType;
      if (!modelOf(model)?.setUp?.isCurrentDialectOnly) this.updateState({ isOldDevice: true });
      this.sendEffect({ startBleConfigWifiFinish: {} });
    });
    this.handOverKeys();
  }

  private handOverKeys(): void {
    this.current.start(this.services.cloud.getHost(), timeZoneName(), regionCode());
  }

  private onStarted(protocolVersion: number): void {
    this.hasAnswered = true;
    this.bleProtocolVer = protocolVersion;
    this.updateState({ isOldDevice: false });
    this.startBleConfigWifiTimer.stop();
    // Until now the machine was taken for one with older firmware, and has not understood the request for its networks.
    if (this.currentConfigWifiStep === ConfigWifiStep.GET_WIFI_LIST) this.wifi.requestList();
    else this.sendEffect({ startBleConfigWifiFinish: {} });
  }

  private requestNetworks(): void {
    const isAskedAgain = this.currentConfigWifiStep === ConfigWifiStep.GET_WIFI_LIST;
    // A machine that has not answered at all may never have got its keys.
    if (isAskedAgain && !this.hasAnswered) this.handOverKeys();
    this.wifi.requestList();
  }

  private async unBindDevice(deviceId: string): Promise<void> {
    try {
      await this.account.unbind(deviceId);
      this.sendEffect({ unBindSuccess: { deviceId } });
    } catch (error) {
      logger.error('解绑失败', failureRecord(error));
      this.sendEffect({ unBindFailed: { code: isTimeout(error) ? '-2' : '-1', desc: '解绑失败' } });
    }
  }

  private async getBindDeviceList(): Promise<void> {
    try {
      this.updateState({ bindDeviceList: await this.account.list() });
    } catch (error) {
      logger.error('获取绑定设备列表失败', failureRecord(error));
      this.sendEffect({ getBindDeviceListFailed: { code: '-1', desc: '获取绑定设备列表失败' } });
    }
  }

  private async getRememberPassword(wifiName: string): Promise<void> {
    const { passwords } = this.services;
    this.chosenWifi = wifiName;
    const password = await passwords.find(wifiName).catch((error) => {
      logger.error('the remembered passwords can not be read', failureRecord(error));
      return undefined;
    });
    if (wifiName !== this.chosenWifi) return;
    passwords.isWanted = password !== undefined;
    this.sendEffect({ getRememberPasswordSuccess: { rememberPassword: password !== undefined } });
    if (password) this.sendEffect({ getLastPasswordSuccess: { password } });
  }

  private onLoginExpired(): void {
    if (this.isKwsService) void this.services.notifyLoginExpired();
    else this.services.logout();
    this.sendEffect({ logout: {} });
  }

  private resetState(isNeedResetPermission: boolean): void {
    this.endRun();
    this.updateState({ ...initialRun(), ...(isNeedResetPermission && initialReadiness()) });
  }

  private endRun(): void {
    this.currentConfigWifiStep = ConfigWifiStep.DEFAULT;
    this.bleProtocolVer = 0;
    this.startBleConfigWifiTimer.stop();
    this.finder.reset();
    this.wifi.reset();
    this.current.reset();
    this.binder.reset();
    this.bleTokenInit.reset();
  }
}
