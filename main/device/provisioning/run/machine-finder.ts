import { sleep } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import { Deadline } from './deadline';
import { isNear, isOfModel, strongestDevice, withDevice } from './device-search';
import { NO_ANSWER } from './error-messages';
import type { ProvisioningRun } from './provisioning-run';
import { lackText } from './readiness';
import { BleConnectStatus, type BleDevice, ConfigWifiStep } from './run-state';

const logger = createLogger('[蓝牙-wifi-绑定设备]');

/** How long to wait for machines with a stronger signal after the first one was found. */
const CONNECT_DELAY_MS = 5000;
/** The search ends when the phone has found no device at all for this long. */
const RE_SCAN_MS = 25_000;
const LINK_PAUSE = 1000;
const ANDROID_CONNECT_TIMEOUT = 40_000;
const CONNECT_TIMEOUT = 15_000;

/**
 * Finds the new machine and opens the Bluetooth link to it. For the popup it chooses the machine: the nearest one of the
 * chosen model. On the native screens the user chooses.
 */
export class MachineFinder {
  /** The model that the user wants to add. */
  currentScanDeviceType: string | undefined;
  private firstGetDevice = false;
  /** Counts connects and resets. Only the latest connect may report its outcome. */
  private attempts = 0;
  private readonly connectTimer = new Deadline();
  private readonly waitScanBleTimeOutTimer = new Deadline();

  constructor(
    private readonly run: ProvisioningRun,
    private readonly onName: (name?: string) => void,
  ) {}

  async scanAndConnect(model: string): Promise<void> {
    const { isScanAndConnectDevice, connectStatus } = this.run.uiState;
    if (isScanAndConnectDevice || connectStatus === BleConnectStatus.CONNECTING) return;
    this.run.updateState({ isScanAndConnectDevice: true });
    this.currentScanDeviceType = model;
    await this.scan();
  }

  async scan(): Promise<void> {
    const { run } = this;
    this.firstGetDevice = true;
    run.currentConfigWifiStep = ConfigWifiStep.SCAN_BLE;
    if (run.uiState.isScanning) {
      await this.stopScan();
      // The user may have left the search meanwhile.
      if (run.currentConfigWifiStep !== ConfigWifiStep.SCAN_BLE) return;
    }
    run.updateState({ deviceList: [], isScanning: true });
    if (!run.isKwsService) this.limitSearch();
    // The phone may still hold a link from a page that it has closed, and a linked machine can't be found.
    const isUnlinked = run.uiState.connectStatus === BleConnectStatus.DISCONNECTED;
    if (isUnlinked) void this.ask('disconnectBlueToothDevice');
    await this.ask('scanBlueToothDevice');
  }

  async stopScan(): Promise<void> {
    this.run.updateState({ isScanning: false });
    await this.ask('stopScanBlueToothDevice');
  }

  /** Takes a device that the phone has found. */
  take(device: BleDevice): void {
    const { run, currentScanDeviceType: model } = this;
    if (!run.uiState.isScanning) return;
    if (!run.isKwsService && this.firstGetDevice) this.limitSearch();
    if (!isNear(device)) return;
    if (!run.isKwsService && model && !isOfModel(device, model)) return;
    run.updateState({ deviceList: withDevice(run.uiState.deviceList, device) });
    if (run.isKwsService || !this.firstGetDevice) return;
    this.firstGetDevice = false;
    this.waitScanBleTimeOutTimer.stop();
    this.connectTimer.start(CONNECT_DELAY_MS, () => this.connectNearest());
  }

  async connect({ uuid, name }: Pick<BleDevice, 'uuid' | 'name'>, readiness?: Promise<void>): Promise<void> {
    const { run } = this;
    const attempt = ++this.attempts;
    const isCurrent = () => attempt === this.attempts;
    if (readiness) await readiness;
    if (!isCurrent()) return;
    const lack = lackText(run.uiState);
    if (!lack) await this.openLink(uuid, name, isCurrent);
    // The popup shows by itself what the phone lacks. The native screens would wait for the link.
    else if (run.isKwsService) this.reportFailure(lack);
    if (isCurrent()) run.updateState({ isScanAndConnectDevice: false });
  }

  /** Also ends a link that is still being made: while this phone holds it, no phone can find the machine. */
  async disconnect(): Promise<void> {
    this.reset();
    const { connectStatus } = this.run.uiState;
    if (connectStatus === BleConnectStatus.CONNECTING) {
      this.run.updateState({ connectStatus: BleConnectStatus.DISCONNECTED });
    }
    await this.ask('disconnectBlueToothDevice');
  }

  reset(): void {
    this.attempts++;
    this.connectTimer.stop();
    this.waitScanBleTimeOutTimer.stop();
  }

  /** Ends the search when the phone reports no devices any more. */
  private limitSearch(): void {
    this.waitScanBleTimeOutTimer.start(RE_SCAN_MS, () => {
      this.run.updateState({ isScanAndConnectDevice: false });
      void this.stopScan();
      this.run.sendEffect({ waitScanBleTimeOut: {} });
    });
  }

  private connectNearest(): void {
    const { isScanAndConnectDevice, deviceList } = this.run.uiState;
    const nearest = strongestDevice(deviceList);
    if (isScanAndConnectDevice && nearest?.uuid) void this.connect(nearest);
    void this.stopScan();
  }

  private async openLink(uuid: string, name: string | undefined, isCurrent: () => boolean): Promise<void> {
    const { run } = this;
    const { link, phone } = run.services;
    const isAndroid = phone.isAndroid();
    run.sendEffect({ hasFoundDevice: {} });
    run.updateState({ connectStatus: BleConnectStatus.CONNECTING });
    run.currentConfigWifiStep = ConfigWifiStep.CONNECT_BLE;
    this.onName(name);
    if (run.isKwsService) await sleep(LINK_PAUSE);
    if (!isCurrent()) return;
    try {
      const timeout = isAndroid ? ANDROID_CONNECT_TIMEOUT : CONNECT_TIMEOUT;
      // Some phones don't throw an error, but return false.
      if ((await link.connectBlueToothDevice(uuid, timeout)) === false) throw new Error('not linked');
      // The user has left meanwhile, so the link has to be closed here.
      if (!isCurrent() && run.uiState.connectStatus !== BleConnectStatus.CONNECTING) {
        await this.ask('disconnectBlueToothDevice');
      }
      await sleep(LINK_PAUSE);
      const isLost = run.uiState.connectStatus === BleConnectStatus.DISCONNECTED;
      if (isCurrent() && !isLost) run.sendEffect({ connectSuccess: {} });
    } catch (error) {
      logger.error('连接蓝牙失败', error);
      if (!isAndroid) {
        // iPhones report the end of a link themselves, but maybe not if the link was never made.
        await sleep(LINK_PAUSE);
        if (run.uiState.connectStatus !== BleConnectStatus.CONNECTING) return;
      }
      if (!isCurrent()) return;
      run.updateState({ connectStatus: BleConnectStatus.DISCONNECTED });
      this.reportFailure(NO_ANSWER);
    }
  }

  private reportFailure(text: string): void {
    this.run.sendEffect({ connectFailed: { code: '-1', desc: this.run.describe(text) } });
  }

  private async ask(
    method: 'scanBlueToothDevice' | 'stopScanBlueToothDevice' | 'disconnectBlueToothDevice',
  ): Promise<void> {
    try {
      await this.run.services.link[method]();
    } catch (error) {
      logger.error(method, error);
    }
  }
}
