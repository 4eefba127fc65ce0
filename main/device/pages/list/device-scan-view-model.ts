import { watch } from 'vue';
import { withTimeout } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import { PlatformUtil } from '@/main/shell/app/platform-util';
import { BaseViewModel } from '@/main/shell/pages/view-model';
import { deviceManager, onlineDeviceManager } from '../../app';
import { onAuthStateChange } from '../../auth/auth-state';
import type { DeviceItem } from '../../list/device-item';
import type { ShownList } from '../../list/shown-list';

/** Then the user reads that the machine can't be reached. */
const CONNECT_TIMEOUT = 20_000;
/** The user may leave the phone's question open, and it may get lost. */
const PERMISSION_TIMEOUT = 5000;
/** As deep as the fields of the rows, and no deeper. */
const ROW_FIELDS = 2;

const logger = createLogger('[DeviceScan]');

export class ScanOnlineDevicesEvent {
  /** Shows machines of these model codes; with `isShowOnline` only those that are reachable on the LAN. */
  constructor(
    readonly extId?: readonly string[],
    readonly isShowOnline = false,
  ) {}
}

export class ConnectOnlineDeviceEvent {
  /** With `isSelectDevice` the machine is only picked for the connection diagnosis. */
  constructor(
    readonly id: string,
    readonly isSelectDevice = false,
  ) {}
}

export class ResetConnectFailCountEvent {
  constructor(readonly id: string) {}
}

export interface DeviceScanState {
  isDeviceLoading: boolean;
  deviceLoadError: boolean;
  onlineDeviceList: readonly DeviceItem[];
  connectLoadingVisible: boolean;
}

export interface DeviceScanEffects {
  showGrantNetPermissionDialog: object;
  connectFail: object;
  connectSuccess: object;
  showDetectionPage: object;
  showToast: { icon: string; msgKey: string; uniqueId: string };
  showDetectionDialog: { id: string };
}

/** The device list of one page: its scan, and the user's connects from it. */
export class DeviceScanViewModel extends BaseViewModel<DeviceScanState, DeviceScanEffects> {
  readonly DETECTION_FAIL_COUNT = 3;
  private readonly connectFailCount = new Map<string, number>();
  declare private list: ShownList;

  protected createState(): DeviceScanState {
    return {
      isDeviceLoading: false,
      deviceLoadError: false,
      onlineDeviceList: [],
      connectLoadingVisible: false,
    };
  }

  protected setEventHandler(): void {
    this.registerEventHandler(ScanOnlineDevicesEvent, (event) => this.scanDevice(event));
    this.registerEventHandler(ConnectOnlineDeviceEvent, (event) => this.connectDevice(event));
    this.registerEventHandler(ResetConnectFailCountEvent, ({ id }) => this.connectFailCount.set(id, 0));
  }

  protected override initWatch(): void {
    this.list = onlineDeviceManager.createList();
    watch(this.list.devices, (devices) => this.updateState({ onlineDeviceList: [...devices] }), {
      immediate: true,
      deep: ROW_FIELDS,
    });
  }

  override onDestroy(): void {
    super.onDestroy();
    onlineDeviceManager.stopScanDevice({}, this.list);
  }

  /**
   * A refusal is told however late it comes. Machines are still seen and reached through the cloud then: one of them may be
   * at work.
   */
  private async mayUseNetwork(): Promise<boolean> {
    const asked = PlatformUtil.requestNetPermission().then((isGranted) => {
      if (!isGranted) this.sendEffect({ showGrantNetPermissionDialog: {} });
      return Boolean(isGranted);
    });
    return withTimeout(asked, PERMISSION_TIMEOUT).catch(() => true);
  }

  private async scanDevice({ extId, isShowOnline }: ScanOnlineDevicesEvent): Promise<void> {
    const filter = { filterOnline: isShowOnline, filterExtIds: extId };
    // Machines that are known already show at once.
    this.list.filter.value = filter;
    if (!(await this.mayUseNetwork())) logger.log('[扫描] iOS 无网络权限');
    // The page may be gone since the user was asked.
    if (!this._effectScope.active) return;
    this.updateState({ isDeviceLoading: true, deviceLoadError: false });
    try {
      await onlineDeviceManager.scanDevice(filter, this.list);
    } catch (error) {
      logger.error('[扫描] 扫描设备失败', error);
      this.updateState({ deviceLoadError: true });
    } finally {
      this.updateState({ isDeviceLoading: false });
    }
  }

  private async connectDevice({ id, isSelectDevice }: ConnectOnlineDeviceEvent): Promise<void> {
    if (this.uiState.connectLoadingVisible) return;
    if (isSelectDevice) {
      onlineDeviceManager.curFailDeviceId = id;
      this.sendEffect({ connectSuccess: {} });
      this.sendEffect({ showDetectionPage: {} });
      return;
    }
    this.updateState({ connectLoadingVisible: true });
    const device = onlineDeviceManager.findDevice(id);
    logger.log('[连接] 开始连接设备', { ip: device?.ip, sn: device?.sn });
    let tap: number | undefined;
    // Only somebody who presses its button gets it then, however late, and means it.
    const endWatch = onAuthStateChange(({ state }) => {
      if (state === 'waiting') tap = undefined;
    });
    try {
      // Who reaches it through the cloud has been told at the scan: a dialog would lie over the machine's page.
      if (!device?.isOnline && !(await this.mayUseNetwork())) {
        this.sendEffect({ connectFail: {} });
        logger.log('[连接] iOS 无网络权限');
        return;
      }
      if (!device?.ip && !device?.id) throw new Error('ip 无效');
      const connect = deviceManager.connectExt(device);
      tap = deviceManager.lastTap;
      const ext = await withTimeout(connect, CONNECT_TIMEOUT, new Error('连接超时 20s'));
      // The attempts go on in the background, but the user has tapped for a machine that is there now.
      if (!ext.connected) throw new Error('the device cannot be reached');
      this.sendEffect({ connectSuccess: {} });
      logger.log('[连接] 连接成功');
      this.connectFailCount.set(id, 0);
    } catch (error) {
      logger.error('[连接] 连接失败', error);
      if (tap) deviceManager.giveUpTap(tap);
      this.handleConnectFailure(id, Boolean(device?.usbIp));
    } finally {
      endWatch();
      this.updateState({ connectLoadingVisible: false });
    }
  }

  private handleConnectFailure(id: string, isUsb: boolean): void {
    this.sendEffect({
      showToast: {
        icon: 'error',
        msgKey: isUsb ? 't7k_app.connection_failed' : 't7k_app.connection_failed_check',
        uniqueId: 'connection_failed_check',
      },
    });
    const count = (this.connectFailCount.get(id) ?? 0) + 1;
    this.connectFailCount.set(id, count);
    if (count < this.DETECTION_FAIL_COUNT) return;
    logger.log('[连接] 连续失败达到阈值，显示检测弹窗');
    onlineDeviceManager.curFailDeviceId = id;
    this.sendEffect({ showDetectionDialog: { id } });
  }
}
