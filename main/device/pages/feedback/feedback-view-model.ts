/*
 * Runs the life of one support report: it looks for a machine on the cable, uploads its log and
 * the user's photos, and finally sends everything to support. Screens send events, which
 * setEventHandler maps to methods; the methods answer through state for lasting facts and through
 * effects for single moments. The report grows in feedbackData as results arrive, and feedback
 * adds the app's data and the user's fields last. Running transfers leave their abort functions in
 * abortMap, where the abort events find them.
 */
import { closeToast } from '@ovd/ui';
import { failureRecord } from '@/common/failure-text';
import { withTimeout } from '@/common/timing';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { createLogger } from '@/main/bridge/logger';
import { appManager } from '@/main/shell/app/app-manager';
import { vyxApp } from '@/main/shell/app/vyx-app';
import { BaseViewModel } from '@/main/shell/pages/view-model';
import { ModuleBridge } from '@/main/shell/session/module-bridge';
import { deviceManager, onlineDeviceManager } from '../../app';
import type { DeviceItem } from '../../list/device-item';
import { emptyFeedbackData, type FeedbackData, type FeedbackKind, withoutEmptyFields } from './feedback-data';
import { feedbackManager } from './feedback-manager';
import { feedbackUtils } from './feedback-utils';

const logger = createLogger('[Feedback]');

/**
 * A check yields CONNECTED or MISSING but not UNKNOWN, so the first check counts as a change and
 * is acted upon.
 */
const UsbState = { UNKNOWN: 0, CONNECTED: 1, MISSING: 2 } as const;
export type UsbState = (typeof UsbState)[keyof typeof UsbState];

type ReportFields = Pick<
  FeedbackData,
  'feedBackExperience' | 'feedBackMedias' | 'feedBack' | 'contact' | 'eventType' | 'errorPage'
>;

export class SubmitFeedbackEvent {
  constructor(
    readonly feedbackData: ReportFields,
    readonly isUploadFirmwareLog?: boolean,
  ) {}
}
export class AbortFirmwareLogEvent {}
/**
 * The uuid names the stored file and links progress, effects and a later abort to this upload.
 */
export class UploadMediaEvent {
  constructor(
    readonly filePath: string,
    readonly uuid: string,
  ) {}
}
export class AbortMediaUploadEvent {
  constructor(readonly uuid: string) {}
}
/**
 * A plain report has no machine in question, so its kind is excluded here.
 */
export class CheckUsbDeviceEvent {
  constructor(readonly checkType: Exclude<FeedbackKind, 'feedback'>) {}
}

interface FeedbackState {
  feedbackData: FeedbackData;
  feedbackLoading: boolean;
  checkUsbIng: boolean;
  isUsbConnected: UsbState;
  /**
   * Set only while a log is being fetched. Meanwhile a missing cable doesn't abort the fetch.
   */
  isNewProtocolDevice: boolean;
  /** Whether a toast covers the page until it is closed. The page then leaves room for it. */
  hasLastingToast: boolean;
  uploadFirmwareLogLoading: boolean;
  uploadFirmwareLogProgress: number;
  uploadFirmwareLogOssUrl: string;
  /** "<percent>%<uuid>" of the file that last reported its progress. */
  uploadImgProgress: string;
  /**
   * Holds abort functions under the uuid of a media file or under FIRMWARE_LOG. Entries are set on
   * the map itself, without updateState.
   */
  abortMap: Map<string, () => void>;
}

interface Done {
  status: true;
}

interface FeedbackEffects {
  uploadFirmwareLogStart: Done;
  uploadFirmwareLogSuccess: Done;
  uploadFirmwareLogFail: Done;
  /**
   * A video can send this twice: first with its thumbnail and an empty url, then with its url and
   * an empty thumbnail.
   */
  uploadMediaFileSuccess: { url: string; uuid: string; thumbnail: string };
  uploadMediaFileFail: { uuid: string };
  feedbackStatus: Done;
}

const FIRMWARE_LOG = 'abort-upload-firmware-log';
/**
 * The longest wait for the upload of the app's log. After that, a user who is still on the page can send his report again.
 */
const APP_LOG_TIMEOUT = 180_000;
const done = (): Done => ({ status: true });

/** For development: fetches the log over the Wi-Fi instead of the cable. */
const getsLogByWifi = () => localStorage.getItem('getExtLogByWifi') === 'wifi';

interface Toast {
  icon: 'warning' | 'error' | 'success';
  message: string;
  uniqueId: string;
  duration?: number;
  onClose?: () => void;
}

/**
 * The default also replaces an explicit undefined, which feedback passes for an ordinary error
 * toast. A duration of 0 is kept and means no time limit.
 */
function toast({ duration = 3000, ...options }: Toast) {
  // A toast without a time limit is closed by a tap.
  vyxApp.modal?.showToast({ ...options, duration, onClick: closeToast });
}

const CABLE_MISSING: Toast = {
  icon: 'warning',
  message: 't7k_app.device_log_fetch_1',
  uniqueId: 'device_log_warning',
};
const OTHER_MACHINE: Toast = {
  icon: 'warning',
  message: 't7k_app.usb_connected_device',
  uniqueId: 'usb_connected_warning',
};

/** One report, from its first photo until support has received it. All screens of the popup share it. */
export class FeedbackViewModel extends BaseViewModel<FeedbackState, FeedbackEffects> {
  protected createState(): FeedbackState {
    return {
      feedbackData: emptyFeedbackData(),
      feedbackLoading: false,
      checkUsbIng: false,
      isUsbConnected: UsbState.UNKNOWN,
      isNewProtocolDevice: false,
      hasLastingToast: false,
      uploadFirmwareLogLoading: false,
      uploadFirmwareLogProgress: 0,
      uploadFirmwareLogOssUrl: '',
      uploadImgProgress: '',
      abortMap: new Map(),
    };
  }

  protected setEventHandler(): void {
    this.registerEventHandler(SubmitFeedbackEvent, (event) => this.feedback(event));
    this.registerEventHandler(AbortFirmwareLogEvent, () => this.abortFirmwareLog());
    this.registerEventHandler(UploadMediaEvent, (event) => this.uploadImgAndVideo(event));
    this.registerEventHandler(AbortMediaUploadEvent, ({ uuid }) => this.abortUploadImgAndVideo(uuid));
    this.registerEventHandler(CheckUsbDeviceEvent, ({ checkType }) => this.checkUsbConnectDevice(checkType));
  }

  async feedback({ feedbackData, isUploadFirmwareLog }: SubmitFeedbackEvent): Promise<void> {
    // A second submission is ignored while the first is still running.
    if (this.uiState.feedbackLoading) return;
    this.updateState({ feedbackLoading: true });
    try {
      // The machine comes first: without a cable nothing is sent, and the user has already been
      // told why. The finally block still ends the loading state.
      if (isUploadFirmwareLog && !(await this.addConnectedMachine())) return;
      // The values are awaited before merge reads the state, so a firmware log address stored
      // above is kept. The user's fields are spread last and win over fields of the same name.
      this.merge({
        enterpriseId: Number(ModuleBridge.getUserInfo()?.enterpriseUser?.enterpriseID) || 0,
        storeId: Number((ModuleBridge.getShopInfo() as { id?: unknown } | undefined)?.id) || 0,
        appVersion: await feedbackUtils.getAppVersions(),
        appLogUrl: await withTimeout(feedbackManager.uploadAppLogToOss(), APP_LOG_TIMEOUT),
        ...feedbackData,
      });
      logger.info('日志上报数据：', this.uiState.feedbackData);
      await feedbackManager.feedbackToSupport(this.uiState.feedbackData);
      toast({ icon: 'success', message: 't7k_app.possible_please_wait', uniqueId: 'feedback_success' });
      // Reached only if support accepted the report, as feedbackToSupport throws on any code other
      // than 0.
      this.sendEffect({ feedbackStatus: done() });
    } catch (error) {
      logger.error('feedback-日志上报数据失败', failureRecord(error));
      // A user who has left the page may not notice a short toast.
      const duration = this._effectScope.active ? undefined : 20_000;
      toast({
        icon: 'error',
        message: 't7k_app.failed_please_reconnect',
        uniqueId: 'feedback_error',
        duration,
      });
    } finally {
      this.updateState({ feedbackLoading: false });
    }
  }

  /** Whether a machine is connected by cable. If so, its log is uploaded. */
  private async addConnectedMachine(): Promise<boolean> {
    if (!(await onlineDeviceManager.checkUSBDevice())) {
      toast(CABLE_MISSING);
      return false;
    }
    const info = await feedbackManager.getDeviceInfo();
    this.mergeMachine(info);
    // Awaited so that the report contains the log's address. If the machine has no log, the report
    // goes out without one; a failed transfer rejects and stops the submission.
    await this.uploadFirmwareLog(undefined, this.codeOf(info));
    return true;
  }

  async checkUsbConnectDevice(checkType: Exclude<FeedbackKind, 'feedback'>): Promise<void> {
    if (this.uiState.checkUsbIng) return;
    this.updateState({ checkUsbIng: true });
    // A check that fails counts as a missing cable.
    const hasCable = await onlineDeviceManager.checkUSBDevice().catch(() => false);
    this.updateState({ checkUsbIng: false });
    // Once the page is gone, a late answer must not open toasts or start an upload.
    if (!this._effectScope.active) return;
    const isUsbConnected = hasCable || getsLogByWifi() ? UsbState.CONNECTED : UsbState.MISSING;
    // Repeated checks with the same result end here, so a machine that stays plugged in has its
    // log fetched once and the warning isn't shown again.
    if (isUsbConnected === this.uiState.isUsbConnected) return;
    this.updateState({ isUsbConnected });
    logger.log('usb', isUsbConnected);
    // Removes the warning about the previous state, such as a missing cable that has now been
    // plugged in.
    closeToast();
    if (isUsbConnected === UsbState.CONNECTED) {
      if (!this.uiState.uploadFirmwareLogLoading) await this.fetchFirmwareLog(checkType);
    } else if (!this.uiState.isNewProtocolDevice) {
      this.abortFirmwareLog();
      this.tellUntilClosed(CABLE_MISSING);
    }
  }

  private tellUntilClosed(message: Toast): void {
    // Outside the popup no toast is opened, and hasLastingToast stays as it was.
    if (!appManager.isShowFeedbackModel) return;
    this.updateState({ hasLastingToast: true });
    toast({ ...message, duration: 0, onClose: () => this.updateState({ hasLastingToast: false }) });
  }

  /** Fetches the log of the machine that the report is about. If another machine is connected, the user is told. */
  private async fetchFirmwareLog(checkType: Exclude<FeedbackKind, 'feedback'>): Promise<void> {
    this.updateState({ uploadFirmwareLogLoading: true });
    this.sendEffect({ uploadFirmwareLogStart: done() });
    try {
      // Has to be known before the long transfer, because checkUsbConnectDevice reads it if the
      // cable disappears meanwhile. Without a valid address the answer is undefined, which counts
      // as false.
      this.updateState({ isNewProtocolDevice: Boolean(await feedbackManager.isNewProtocolDevice()) });
      const { sn, address } = this.machineInQuestion(checkType);
      const info = await feedbackManager.getDeviceInfo(address);
      this.mergeMachine(info);
      // A machine that couldn't be read has no serial number here, so it also differs from a known
      // one and leads to the same message.
      if (info?.sn !== sn) {
        this.tellUntilClosed(OTHER_MACHINE);
        this.sendEffect({ uploadFirmwareLogFail: done() });
        return;
      }
      // Awaited so that the loading state lasts until the transfer has ended.
      await this.uploadFirmwareLog(address, this.codeOf(info));
    } catch (error) {
      logger.error('the log of the machine could not be fetched', failureRecord(error));
      // After a failed transfer the listener in uploadFirmwareLog has already sent this effect, so
      // screens can receive it twice.
      this.sendEffect({ uploadFirmwareLogFail: done() });
    } finally {
      this.updateState({ uploadFirmwareLogLoading: false, isNewProtocolDevice: false });
    }
  }

  /** The machine that the report is about. Without an address it is read over the cable. */
  private machineInQuestion(checkType: 'connect' | 'process'): { sn?: string; address?: string } {
    const overWifi = getsLogByWifi();
    // After a failed job this is the current machine; after a failed connection it is the one that
    // the device list has noted.
    if (checkType === 'process') {
      const { snCode, ip } = deviceManager.deviceInfo.value;
      return { sn: snCode, address: overWifi ? ip : undefined };
    }
    const { sn, attribute } = onlineDeviceManager.getConnectFailDevice() as DeviceItem;
    // Any step of this path may be missing. The result is then undefined, and the cable's address
    // is used even if Wi-Fi was chosen.
    const address = attribute?.['/wifi/link']?.info?.ip as string | undefined;
    return { sn, address: overWifi ? address : undefined };
  }

  async uploadFirmwareLog(address: string | undefined, code: string): Promise<void> {
    // The address is kept twice: on its own for the screens and in feedbackData for the report.
    // Both must change together.
    const setAddress = (url: string) => {
      this.updateState({ uploadFirmwareLogOssUrl: url });
      this.setData({ firmwareLogUrl: url });
    };
    const fail = () => {
      setAddress('');
      this.sendEffect({ uploadFirmwareLogFail: done() });
    };
    const stored = await feedbackManager.uploadFirmwareLogToOss(
      address,
      code,
      (url) => {
        // The address is stored before the effect goes out, so that a screen reacting to it finds
        // the new value.
        setAddress(url);
        this.sendEffect({ uploadFirmwareLogSuccess: done() });
      },
      (percent) => this.updateState({ uploadFirmwareLogProgress: percent }),
      fail,
      (abort) => {
        this.uiState.abortMap.set(FIRMWARE_LOG, abort);
        this.sendEffect({ uploadFirmwareLogStart: done() });
      },
    );
    // The machine has returned no log.
    if (!stored) fail();
  }

  abortFirmwareLog(): void {
    // Before a transfer has registered itself there is nothing to call, but the state is still
    // reset and the screens are told.
    this.uiState.abortMap.get(FIRMWARE_LOG)?.();
    this.updateState({ uploadFirmwareLogOssUrl: '', isNewProtocolDevice: false });
    this.sendEffect({ uploadFirmwareLogFail: done() });
  }

  async uploadImgAndVideo({ filePath, uuid }: UploadMediaEvent): Promise<void> {
    const fail = () => this.sendEffect({ uploadMediaFileFail: { uuid } });
    try {
      // The promise settles when the transfer has begun. Later errors therefore arrive through the
      // fail listener, earlier ones through the catch below. Progress of 40 percent for the uuid
      // a1 is stored as "40%a1".
      await feedbackManager.uploadMediaFile(
        filePath,
        uuid,
        (url, id, thumbnail) => this.sendEffect({ uploadMediaFileSuccess: { url, uuid: id, thumbnail } }),
        (percent, id) => this.updateState({ uploadImgProgress: `${percent}%${id}` }),
        fail,
        (abort) => this.uiState.abortMap.set(uuid, abort),
      );
    } catch (error) {
      logger.error('a file could not be uploaded', failureRecord(error));
      fail();
    }
  }

  abortUploadImgAndVideo(uuid: string): void {
    this.uiState.abortMap.get(uuid)?.();
  }

  private codeOf(info: Partial<DeviceInfo> = {}): string {
    // An empty deviceCode also falls back to machineType.
    return info.deviceCode || info.machineType || '';
  }

  private mergeMachine(info: Partial<DeviceInfo> = {}): void {
    // Without a serial number the machine is unknown, and what the report already says about one
    // is kept.
    if (!info.sn) return;
    this.merge({ deviceCode: this.codeOf(info), deviceSN: info.sn, firmwareVersion: info.version });
  }

  private setData(fields: Partial<FeedbackData>): void {
    // Builds a new object from the latest state, so fields set by other steps survive. Values are
    // stored as given, even empty ones.
    this.updateState({ feedbackData: { ...this.uiState.feedbackData, ...fields } });
  }

  private merge(fields: Partial<FeedbackData>): void {
    // Empty values become undefined but still overwrite: a feedBack of '' removes the text of an
    // earlier attempt. An id of 0 isn't empty and stays.
    this.setData(withoutEmptyFields(fields));
  }
}
