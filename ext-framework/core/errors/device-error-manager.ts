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

const identityOf = ({ identity, code }: DeviceException) => identity ?? code;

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
    if (!error.code || this.errorIgnoreList.has(identityOf(error))) return;
    this.newDeviceError.value = error;
    const queued = this.errorModalList.find((other) => identityOf(other) === identityOf(error));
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

  /** It is not shown any more. */
  handleIgnoreEvent(): void {
    if (this.firstDeviceError) this.errorIgnoreList.add(identityOf(this.firstDeviceError));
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

  /** The machine has told that its cause is gone. */
  withdrawError(code: string): void {
    const isShown = this.firstDeviceError?.code === code;
    const others = this.errorModalList.filter((error) => error.code !== code);
    if (isShown) this.showOnly(others);
    else this.errorModalList = others;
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
    this.showOnly(this.errorModalList.slice(1));
  }

  private showOnly(errors: DeviceException[]): void {
    this.errorModalList = errors;
    if (this.firstDeviceError) this.updateUIState();
    else this.closeDeviceErrorModal();
  }

  private updateUIState(): void {
    const error = this.firstDeviceError!;
    const { config } = this.ext;
    const link = error.faqUrl || config.supportUrls?.faqUrl;
    // Only the phone has the texts of those keys.
    const isForPhone = error.useNativeI18n && error.msg;
    Object.assign(this.uiState, {
      errorInfo: error,
      isShowHowToResolve: error.isShowHowToResolve ?? Boolean(link),
      isShowIgnore: error.canBeIgnored ?? !config.insistsOnAlarms,
      isShowClose: config.closableAlarms?.includes(error.code) ?? false,
      headerMsg: (!isForPhone && error.title) || `${error.msg}.title`,
      contentMsg: (!isForPhone && error.content) || `${error.msg}.content`,
      link,
      type: error.type,
      close: false,
    } satisfies DeviceErrorUiState);
  }
}
