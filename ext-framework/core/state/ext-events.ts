import type { Logger } from '@/common/log';
import { sleep } from '@/common/timing';
import type { DeviceException } from '../../contract/device-exception';
import type { DeviceLink } from '../../contract/ext';
import type { DeviceAlarm } from '../../contract/ext-messages';
import { hostPage } from '../../contract/host-page';
import type { RotaryAttachmentType } from '../../contract/planning';
import type { ProcessMode } from '../../contract/processing';
import { ProcessMode as processModes } from '../../contract/processing';
import type { ProjectCanvas } from '../../contract/project-data';
import type { DeviceExtBase } from '../base/device-ext-base';
import { CommonError, failureOf } from '../checks/common-error';
import { ACCESS_POINT_IP } from '../definition/device-address';
import { usedDeviceTime } from '../job/used-device-time';
import { toDeviceAlarm } from '../messages/device-alarm';
import { warnNotStopped } from '../messages/native-warning';
import { isLearningGuideRecent, rememberLearningGuide } from './learning-guide';

/** Even a slow machine reports a new frame in less than 14 seconds. */
const FRAME_LOOKS = 140;
const FRAME_LOOK_MS = 100;

export interface DeviceValues {
  mode?: ProcessMode;
  rotaryAttachmentType?: RotaryAttachmentType;
  [field: string]: unknown;
}

export interface DeviceValueChange {
  prevData?: DeviceValues;
  nextData?: DeviceValues;
}

export interface CanvasChange extends DeviceValueChange {
  prevId?: string;
  nextId: string;
}

export interface ModeChangeOptions {
  isChangeCanvas?: boolean;
  hideKeepAliveToast?: boolean;
}

/** How an extension reacts to what happens to its device and its canvas. Models derive from it. */
export class ExtEvents<E extends DeviceExtBase = DeviceExtBase> {
  protected readonly logger: Logger;
  private announcedLink?: DeviceLink;

  constructor(protected readonly ext: E) {
    this.logger = ext.createLogger('[事件]');
  }

  async onConnected(): Promise<void> {
    const { ext } = this;
    // A channel that came up meanwhile has already set `connected`, but the listeners have not been told yet.
    if (ext.connected && this.announcedLink === ext.device) return;
    this.announcedLink = ext.device;
    ext.connected = true;
    const { appContext, deviceContext, id, config } = ext;
    void appContext.correctTime(ext);
    const { productID } = config;
    deviceContext.postMessageToAllView({
      action: 'messageCenterTopicDevice',
      payload: { id, productID, snCode: ext.deviceInfo.snCode },
    });
    ext.updateDeviceInfo({
      localConnected: ext.connector?.isLocalConnected ?? false,
      cloudConnected: ext.connector?.isCloudConnected ?? false,
    });
    ext.updateDeviceInfo({ connected: true });
    const { name, version, power, snCode } = ext.deviceInfo;
    ext.updateUsedDevice({
      guideUrl: config.supportUrls?.guide,
      productID,
      extId: id,
      name,
      version,
      connectIdentity: ext.device?.connectIdentity,
      power,
      snCode,
      type: ext.connectType,
    });
    if (!isLearningGuideRecent()) {
      void ext.postMessageToMain('showLearningGuide');
      rememberLearningGuide();
    }
    this.tellUnheard();
    ext.emit('connected');
    void ext.runs.settle();
    // Another phone may have installed the offered update, or a newer one.
    const isUpdateDue = ext.checkFirmwareUpdateResult.shouldUpdate && !ext.firmware?.isUpdatingFirmware;
    if (isUpdateDue) ext.checkFirmwareHasUpdate().catch(() => undefined);
  }

  /** The app has connected by itself: the user is neither asked nor told anything, and nothing else of the device changes. */
  async onVisited(): Promise<void> {
    const { ext } = this;
    ext.connected = true;
    await ext.runs.settle();
  }

  onDisconnect(reason: unknown = ''): void {
    const { ext } = this;
    const { instanceId } = ext;
    ext.connected = false;
    ext.device = undefined;
    ext.updateDeviceInfo({
      instanceId,
      connected: false,
      wifiConnect: false,
      isInProcessing: false,
      currentStatus: 'DISCONNECT',
    });
    ext.firstStartProcess = true;
    ext.orders.lapse(failureOf(CommonError.DISCONNECTED));
    ext.deviceErrorManager.putAside();
    ext.runs.cancel(new Error('the device is disconnected'));
    this.logger.info('设备断连', instanceId, reason);
  }

  /** For a device that is not the host's current one, only important errors and refusals are told at once. */
  onReceiveError(error: DeviceException): void {
    const { ext } = this;
    const { appContext, deviceInfo, instanceId } = ext;
    if (!this.isCurrent && !error.important && !error.isRefusal) {
      this.logger.info('当前不是正在连接的设备，不展示异常信息', instanceId, appContext.instanceId);
      ext.deviceErrorManager.keepUnheard(error);
      return;
    }
    this.tellNativeSide({ ...error });
    const own = this.forPage({ ...error });
    ext.deviceErrorManager.insertDeviceError(own);
    if (own.receiveHandler) own.receiveHandler(ext as never, own as never);
    else appContext.utils.gtmDeviceException({ ...own, snCode: deviceInfo.snCode }, deviceInfo);
  }

  private get isCurrent(): boolean {
    return this.ext.appContext.instanceId === this.ext.instanceId;
  }

  /** Shows the errors that the user has missed while he was at another device, or while this one was disconnected. */
  private tellUnheard(): void {
    const { connected, deviceErrorManager } = this.ext;
    if (!connected || !this.isCurrent) return;
    deviceErrorManager.takeUp();
    for (const error of deviceErrorManager.takeUnheard()) this.onReceiveError(error);
  }

  protected tellNativeSide(error: DeviceException): void {
    this.ext.emitExtMsg('ext:device:alarm', this.nativeAlarmOf(error));
  }

  /** Lines of machines add fields of their own. */
  protected nativeAlarmOf(error: DeviceException): DeviceAlarm {
    return toDeviceAlarm(error, this.ext);
  }

  /** For lines with errors whose texts only the phone knows. */
  protected forPage(error: DeviceException): DeviceException {
    return error;
  }

  /** The extension becomes the host's current device. */
  async onActive(): Promise<void> {
    const { ext } = this;
    this.tellUnheard();
    // The canvas may have been opened at another machine.
    const { canvasId } = ext.dataSource ?? {};
    if (canvasId) ext.canvasId = canvasId;
    const mode = ext.processingMode;
    this.onDeviceModeChange(mode, mode, { hideKeepAliveToast: true });
    this.logger.info('切换为加工设备', ext.instanceId);
    ext.updateUsedDevice({ updateTime: usedDeviceTime() });
    ext.updateTabInfo();
    ext.util.showUndetectedPower();

    await this.checkFirmware().catch((error) => this.logger.error('checkFirmware', error));
  }

  /** Ends the frame, and the runs that the app leads step by step, such as a calibration. */
  endFrameAndRuns(): Promise<unknown> | undefined {
    const { runs, frame, connected } = this.ext;
    const mayFrame = frame?.isRunning || frame?.mayRun;
    runs.cancel(this.createLeaveReason());
    const framed = frame?.abandon().catch((error) => {
      this.logger.error('the frame goes on', error);
      // Without a connection nobody knows what the machine does now, so there is no warning.
      if (connected) warnNotStopped(this.ext);
    });
    if (!runs.isUnderWay() && !mayFrame) return undefined;
    return Promise.all([framed?.then(() => this.whenFrameOver()), runs.whenOver()]);
  }

  /** A frame that was ordered just now may still begin, and is stopped then. */
  private async whenFrameOver(): Promise<void> {
    for (let left = FRAME_LOOKS; left > 0 && this.ext.frame?.isRunning; left--) await sleep(FRAME_LOOK_MS);
  }

  protected createLeaveReason(): Error {
    return new Error('the device was left');
  }

  /** The user turns to another machine, and this one stays connected. */
  protected endWhenInactive(): void {
    void this.endFrameAndRuns();
  }

  onInactivate(): void {
    this.logger.info('切换为非加工设备', this.ext.instanceId);
    this.endWhenInactive();
    const { canvas, dataSource } = this.ext;
    // The next device wouldn't know what this one has drawn on canvases that aren't shown now.
    for (const each of [canvas, ...(dataSource?.canvasManager.canvasList?.values?.() ?? [])]) {
      const drawn = (each?.plugins ?? []).filter(({ type }) => type !== 'build-in');
      for (const { name } of drawn) this.removePlugin(each, name);
    }
  }

  onCanvasIdUpdate({ prevData, nextData, prevId, nextId }: CanvasChange): void {
    this.ext.canvasId = nextId;
    this.onDeviceModeChange(nextData?.mode, prevData?.mode, {
      isChangeCanvas: prevId !== nextId,
      hideKeepAliveToast: true,
    });
  }

  onDeviceModeChange(
    next?: ProcessMode,
    _previous?: ProcessMode,
    { isChangeCanvas, hideKeepAliveToast }: ModeChangeOptions = {},
  ): void {
    const { ext } = this;
    if (isChangeCanvas || !hideKeepAliveToast) {
      const tip = next && ext.config.modeMsgTip?.[next];
      ext.setKeepAliveMsg(typeof tip === 'string' ? { content: tip } : (tip ?? ''));
    }
    this.changeModePlugin(next);
    ext.updateReactiveData('processingMode', next);
    if (next) this.showCustomPositioningGuide(next);
  }

  onDeviceValueChange({ prevData, nextData }: DeviceValueChange, options?: ModeChangeOptions): void {
    const isSame =
      prevData?.mode === nextData?.mode && prevData?.rotaryAttachmentType === nextData?.rotaryAttachmentType;
    if (!isSame) this.onDeviceModeChange(nextData?.mode, prevData?.mode, options);
  }

  /** Once for each device. */
  showCustomPositioningGuide(mode: ProcessMode): void {
    const { ext } = this;
    const isDue = ext.config.showCustomPositioningGuide && mode === 'SCREEN_PRINT';
    if (!isDue || ext.deviceInfo.firstCustomPositioningGuide) return;
    ext.updateDeviceInfo({ firstCustomPositioningGuide: true });
    ext.updateUsedDevice({ firstCustomPositioningGuide: true });
  }

  private async checkFirmware(): Promise<void> {
    const { ext } = this;
    // The check takes the accessories' versions in; without them it still covers the machine.
    await ext.getAccessoryVersions?.().catch((error) => this.logger.error('getAccessoryVersions', error));
    const isAccessPoint = ext.deviceInfo.connectIdentity === ACCESS_POINT_IP;
    const isChecked = ext.config.shouldCheckFirmware !== false && !isAccessPoint;
    if (!ext.connected || !isChecked) return;
    await ext.checkFirmwareShouldUpdate(false, Boolean(hostPage.__PAD_CUSTOM_BUILD__));
  }

  /** The canvas holds the plugin of one mode at a time. */
  private changeModePlugin(next?: ProcessMode): void {
    const { ext } = this;
    const { canvas, canvasPlugin } = ext;
    if (!canvas) return;
    const modes = Object.keys(canvasPlugin).filter((name) => name in processModes);
    for (const name of modes) if (canvas.getPluginByName(name)) this.removePlugin(canvas, name);
    const mode = ext.processingMode;
    if (!mode) return;
    canvasPlugin[mode]?.update({
      ext: ext as never,
      platform: ext.isMobile ? 'Mobile' : 'PC',
      isOpen: next === 'CURVE_PROCESS' || next === 'LASER_CYLINDER_CURVED_SURFACE' || undefined,
    });
  }

  private removePlugin(canvas: ProjectCanvas | undefined, name: string): void {
    this.logger.info('销毁画布插件', name);
    canvas?.unRegisterPluginByName(name);
  }
}
