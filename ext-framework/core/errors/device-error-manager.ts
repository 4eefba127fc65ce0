import { ref, shallowReactive, shallowRef } from 'vue';
import type { DeviceException } from '../../contract/device-exception';
import { hostPage } from '../../contract/host-page';
import type { ExtMessageBase } from '../base/ext-message-base';

/** What the device error dialog shows. */
export interface DeviceErrorUiState {
  errorInfo?: DeviceException;
  isShowHowToResolve?: boolean;
  isShowIgnore?: boolean;
  isShowClose?: boolean;
  /** Message keys. */
  headerMsg?: string;
  contentMsg?: string;
  /** Address of the help. */
  link?: string;
  type?: string;
  /** The dialog must close. */
  close: boolean;
}

/** Shows the errors of a device one at a time, the newest first, until the user has dealt with each. */
export class DeviceErrorManager {
  /** The first one is on screen. */
  errorModalList: DeviceException[] = [];
  private readonly errorIgnoreList = new Set<string>();
  readonly newDeviceError = shallowRef<Partial<DeviceException>>({ msg: '', code: '' });
  readonly isShowDeviceErrorModal = ref(false);
  readonly uiState = shallowReactive<DeviceErrorUiState>({ close: false });

  constructor(private readonly ext: ExtMessageBase) {}

  insertDeviceError(error: DeviceException): void {
    if (!error.code || this.errorIgnoreList.has(error.code)) return;
    this.newDeviceError.value = error;
    const queued = this.errorModalList.find(({ code }) => code === error.code);
    const others = this.errorModalList.filter((other) => other !== queued);
    this.errorModalList = [queued ?? error, ...others];
    this.updateUIState();
    if (!this.isShowDeviceErrorModal.value) this.openDeviceErrorModal();
  }

  /** The user has read the error. */
  handleConfirmEvent(): void {
    (this.firstDeviceError?.confirmAction as (() => unknown) | undefined)?.();
    this.showNext();
  }

  /** No error with this code is shown any more. */
  handleIgnoreEvent(): void {
    if (this.firstDeviceError) this.errorIgnoreList.add(this.firstDeviceError.code);
    this.showNext();
  }

  handleCloseEvent(): void {
    this.showNext();
  }

  async handleHowResolveEvent(): Promise<void> {
    const { link } = this.uiState;
    this.ext.logInfo('[固件异常报警，如何解决]=>', link);
    if (!link) return;
    try {
      await hostPage.QoApi?.openNative.openWebInApp(link);
    } catch (error) {
      this.ext.logError('[ openBrowser error ] > ', error);
    }
  }

  clearErrorIgnoreList(): void {
    this.errorIgnoreList.clear();
  }

  closeDeviceErrorModal(): void {
    hostPage.QoApi?.openNative.deviceWarning(false);
    this.isShowDeviceErrorModal.value = false;
    this.uiState.close = true;
  }

  /** Leaves the native side's warning alone when it is another device's. */
  onDestroy(): void {
    if (this.isShowDeviceErrorModal.value) this.closeDeviceErrorModal();
  }

  private get firstDeviceError(): DeviceException | undefined {
    return this.errorModalList[0];
  }

  private openDeviceErrorModal(): void {
    hostPage.QoApi?.openNative.deviceWarning(true);
    this.isShowDeviceErrorModal.value = true;
    this.ext.ui.showDeviceErrorModal(this.ext);
  }

  private showNext(): void {
    this.errorModalList = this.errorModalList.slice(1);
    if (this.firstDeviceError) this.updateUIState();
    else this.closeDeviceErrorModal();
  }

  private updateUIState(): void {
    const error = this.firstDeviceError!;
    const { id, config } = this.ext;
    const link = error.faqUrl || config.supportUrls?.faqUrl;
    const isBrisel = id === 'Brisel';
    Object.assign(this.uiState, {
      errorInfo: error,
      isShowHowToResolve: error.isShowHowToResolve ?? Boolean(link),
      isShowIgnore: error.canBeIgnored ?? !isBrisel,
      isShowClose: isBrisel && error.code === 'M363 S3',
      headerMsg: error.title || `${error.msg}.title`,
      contentMsg: error.content || `${error.msg}.content`,
      link,
      type: error.type,
      close: false,
    } satisfies DeviceErrorUiState);
  }
}
