import { watch } from 'vue';
import { buildInstanceId } from '@/common/instance-id';
import { withTimeout } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import { PlatformUtil } from '@/main/shell/app/platform-util';
import { BaseViewModel } from '@/main/shell/pages/view-model';
import { deviceManager, onlineDeviceManager } from '../../app';
import { onAuthStateChange } from '../../auth/auth-state';
import type { DeviceItem } from '../../list/device-item';
import type { ShownList } from '../../list/shown-list';
import { isUpdatedHere } from '../setting/device-detail';

/** After this time the user is told that the machine can't be reached. */
const CONNECT_TIMEOUT = 20_000;
/** The phone asks the user for the permission. He may leave the question open, or the answer may get lost. */
const PERMISSION_TIMEOUT = 5000;
/** How deep the state is observed: as deep as the fields of the rows. */
const ROW_FIELDS = 2;

const logger = createLogger('[DeviceScan]');

export class ScanOnlineDevicesEvent {
  /** Lists machines of these model codes; with `isShowOnline` only those that are reachable on the LAN. */
  constructor(
    readonly extId?: readonly string[],
    readonly isShowOnline = false,
  ) {}
}

export class ConnectOnlineDeviceEvent {
  /** With `isSelectDevice` the machine is only chosen for the connection diagnosis. */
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

/** The device list of one page: its scan, and the connects that the user starts there. */
export class DeviceScanViewModel extends BaseViewModel<DeviceScanState, DeviceScanEffects> {
  readonly DETECTION_FAIL_COUNT = 3;
  private readonly connectFailCount = new Map<string, number>();
  /** The tap whose machine the user waits for. */
  private openTap?: number;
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
    // He goes back to the current machine, perhaps to stop it. None may take its place just then.
    this.giveUpTap();
  }

  private giveUpTap(): void {
    if (this.openTap) deviceManager.giveUpTap(this.openTap);
  }

  /**
   * If the user refuses the permission, he is told about the consequence, however late his answer comes. The scan goes on
   * anyway: without the permission machines are reached through the cloud, and one of them may be at work.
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
    // Known machines are shown at once.
    this.list.filter.value = filter;
    if (!(await this.mayUseNetwork())) logger.log('[扫描] iOS 无网络权限');
    // The page may have been closed while the user was asked.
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
    let hasButton = false;
    // Once the machine waits for its button, the tap is not given up any more: a user who presses the button wants the
    // machine, however late that is.
    const endWatch = onAuthStateChange(({ state }) => {
      if (state !== 'waiting') return;
      this.openTap = undefined;
      hasButton = true;
    });
    try {
      // A machine that is online is reached through the cloud without the permission. The user was told at the scan, and a
      // dialog now would cover the machine's page.
      if (!device?.isOnline && !(await this.mayUseNetwork())) {
        this.sendEffect({ connectFail: {} });
        logger.log('[连接] iOS 无网络权限');
        return;
      }
      // The user may have left the list while the phone was asked.
      if (!this._effectScope.active) return;
      if (!device?.ip && !device?.id) throw new Error('ip 无效');
      const connect = deviceManager.connectExt(device);
      this.openTap = deviceManager.lastTap;
      const tooLate = new Error('连接超时 20s');
      const inTime = () => withTimeout(connect, CONNECT_TIMEOUT, tooLate);
      // The user may have needed most of the time for his way to the button.
      const ext = await inTime().catch((error) => {
        if (error === tooLate && hasButton) return inTime();
        throw error;
      });
      // The app still tries to connect in the background, but the user expects the machine now.
      if (!ext.connected) throw new Error('the device cannot be reached');
      this.sendEffect({ connectSuccess: {} });
      logger.log('[连接] 连接成功');
      this.connectFailCount.set(id, 0);
    } catch (error) {
      logger.error('[连接] 连接失败', error);
      this.giveUpTap();
      this.handleConnectFailure(id, device);
    } finally {
      endWatch();
      this.openTap = undefined;
      this.updateState({ connectLoadingVisible: false });
    }
  }

  private handleConnectFailure(id: string, device?: DeviceItem): void {
    const ext = device?.sn ? deviceManager.getExt(buildInstanceId(device.deviceCode, device.sn)) : undefined;
    // It only restarts. A user who is told to check it might switch it off while it still installs.
    if (isUpdatedHere(ext)) {
      const msgKey = 'device.firmware.updating_tip2';
      this.sendEffect({ showToast: { icon: 'info', msgKey, uniqueId: msgKey } });
      return;
    }
    const failure = device?.usbIp ? 't7k_app.connection_failed' : 't7k_app.connection_failed_check';
    // Nobody can stop it from here, so somebody has to go there.
    const msgKey = ext?.job?.isWorking ? 'device.connect.lost_at_work' : failure;
    this.sendEffect({ showToast: { icon: 'error', msgKey, uniqueId: 'connection_failed_check' } });
    const count = (this.connectFailCount.get(id) ?? 0) + 1;
    this.connectFailCount.set(id, count);
    if (count < this.DETECTION_FAIL_COUNT) return;
    logger.log('[连接] 连续失败达到阈值，显示检测弹窗');
    onlineDeviceManager.curFailDeviceId = id;
    this.sendEffect({ showDetectionDialog: { id } });
  }
}
