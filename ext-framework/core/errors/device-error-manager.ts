import { ref, shallowReactive, shallowRef } from 'vue';
import { pageState } from '@/common/page-state';
import { watchLateTaps } from '@/ui/foundation/late-taps';
import type { DeviceException } from '../../contract/device-exception';
import { hostPage } from '../../contract/host-page';
import type { ExtMessageBase } from '../base/ext-message-base';
import { ErrorEnds } from './error-ends';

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

/** A flame dialog lies above all that opens later. */
const FLAME_LAYER = 50_000;

/** The open dialogs of all machines, which lie on top of each other. */
const opened = () => pageState('opened-alarms', () => new Set<Pick<DeviceErrorManager, 'layer' | 'taps'>>());

const isFlame = ({ fireLevel }: DeviceException) => fireLevel !== undefined;

function identityOf({ identity, code, fireLevel }: DeviceException): string {
  return identity ?? (fireLevel === undefined ? code : `${code} ${fireLevel}`);
}

/** Fire comes before defects, and defects before supplies that run low. */
const rankOf = ({ important, fireLevel = 0, level }: DeviceException) =>
  important ? 2 + fireLevel : Number(level === 'fatal');

const isSameAlarm = (a: DeviceException, b: DeviceException) =>
  (isFlame(a) && isFlame(b)) || identityOf(a) === identityOf(b);

/** Each flame report keeps a record of its own, so that the answer to an earlier one doesn't count for it. */
function merge(queued: DeviceException, error: DeviceException): DeviceException {
  if (!isFlame(error)) return queued;
  return queued.fireLevel! > error.fireLevel! ? { ...queued } : error;
}

const confirm = (error?: DeviceException) => (error?.confirmAction as (() => unknown) | undefined)?.();

/** By extension id, models whose alarms have to be dealt with, and the codes that the user may close all the same. */
const strictModels: Readonly<Partial<Record<string, readonly string[]>>> = { Brisel: ['M363 S3'] };

/**
 * Shows the errors of a device one at a time until the user has dealt with each: the gravest first, and of equal ones the
 * newest.
 */
export class DeviceErrorManager {
  private readonly queue = shallowRef<readonly DeviceException[]>([]);
  /** Errors that the user had not read when the device was lost. */
  private aside: readonly DeviceException[] = [];
  /** Errors that were reported while the user had turned to another device. */
  private unheard: readonly DeviceException[] = [];
  errorIgnoreList: string[] = [];
  private readonly ends = new ErrorEnds();
  flameAt = 0;
  /** When the last flame was reported whose alarm the user has closed unread. */
  unreadFlameAt = 0;
  readonly newDeviceError = shallowRef<Partial<DeviceException>>({ msg: '', code: '' });
  readonly isShowDeviceErrorModal = ref(false);
  readonly uiState = shallowReactive<DeviceErrorUiState>({ close: false });
  /** Recognises taps on the dialog that were meant for what stood there before. */
  readonly taps = watchLateTaps();

  constructor(private readonly ext: ExtMessageBase) {}

  insertDeviceError(error: DeviceException): void {
    if (!error.code || this.isIgnored(error)) return;
    if (isFlame(error)) this.flameAt = performance.now();
    this.unheard = this.unheard.filter((other) => !isSameAlarm(other, error));
    this.newDeviceError.value = error;
    this.insertErrorModalList(error);
    if (!this.isShowDeviceErrorModal.value) this.openDeviceErrorModal();
    // Otherwise it would slide away from under the finger at each report of the same flame.
    else if (error.important && this.isCovered) this.bringToFront();
  }

  private isIgnored(error: DeviceException): boolean {
    const identity = identityOf(error);
    const { wasOver } = this.ends.noteReport(identity, error);
    if (wasOver) this.errorIgnoreList = this.errorIgnoreList.filter((ignored) => ignored !== identity);
    return this.errorIgnoreList.includes(identity);
  }

  /** Whether the dialog of another device, which came later, lies above this one. */
  private get isCovered(): boolean {
    const dialogs = [...opened()];
    return dialogs.slice(dialogs.indexOf(this) + 1).some(({ layer }) => layer >= this.layer);
  }

  private bringToFront(): void {
    opened().delete(this);
    opened().add(this);
    this.uiState.close = true;
    this.uiState.close = false;
    this.ext.ui.showDeviceErrorModal(this.ext);
  }

  /** Puts the error before all that are no graver. One that is queued already moves there as it was. */
  insertErrorModalList(error: DeviceException): void {
    const queued = this.errorModalList.find((other) => isSameAlarm(other, error));
    const others = this.errorModalList.filter((other) => other !== queued);
    const next = queued ? merge(queued, error) : error;
    const isAhead = (other: DeviceException) => rankOf(other) > rankOf(next);
    this.errorModalList = [...others.filter(isAhead), next, ...others.filter((other) => !isAhead(other))];
    // A graver flame counts as a new error, so that the user reads it.
    this.updateUIState(queued !== undefined && identityOf(queued) === identityOf(next));
  }

  // The queue.

  /** Observable. The first one is on screen. */
  get errorModalList(): readonly DeviceException[] {
    return this.queue.value;
  }

  private set errorModalList(errors: readonly DeviceException[]) {
    this.queue.value = errors;
  }

  get firstDeviceError(): DeviceException | undefined {
    return this.errorModalList[0];
  }

  get hasFlame(): boolean {
    return this.errorModalList.some(isFlame);
  }

  get hasError(): boolean {
    return this.errorModalList.length > 0;
  }

  removeFirstDeviceError(): void {
    this.errorModalList = this.errorModalList.slice(1);
  }

  /** The first error is dealt with: the next one shows, or the dialog closes. */
  checkHasError(): void {
    this.removeFirstDeviceError();
    this.showFirstError();
  }

  /**
   * The machine has reported that the cause is gone. If the error comes back, it is shown again, even if the user has
   * ignored it.
   */
  withdrawError(identity: string): void {
    this.withdrawErrors((other) => other === identity);
  }

  withdrawErrors(isOver: (identity: string) => boolean): void {
    for (const ignored of this.errorIgnoreList.filter(isOver)) this.ends.noteEnd(ignored);
    this.drop((error) => isOver(identityOf(error)));
  }

  /** The user has signed out. The next one sees only flames, as something may still burn. */
  forget(): void {
    this.clearErrorIgnoreList();
    this.drop((error) => !isFlame(error));
  }

  /** The device is lost. Only fires stay on the screen, above the pages that follow; other errors wait until it is back. */
  putAside(): void {
    const canWait = (error: DeviceException) => !isFlame(error) && !error.important;
    const aside = [...this.errorModalList.filter(canWait), ...this.aside];
    const { unheard } = this;
    this.drop(canWait);
    this.aside = aside;
    this.unheard = unheard;
  }

  /** The device is back: its errors are shown again. */
  takeUp(): void {
    const { aside } = this;
    if (!aside.length) return;
    this.aside = [];
    for (const error of [...aside].reverse()) this.insertErrorModalList(error);
    if (!this.isShowDeviceErrorModal.value) this.openDeviceErrorModal();
  }

  /** The user is told when he comes back to this device, unless the error is over by then. */
  keepUnheard(error: DeviceException): void {
    this.unheard = [...this.unheard.filter((other) => !isSameAlarm(other, error)), error];
  }

  takeUnheard(): readonly DeviceException[] {
    const { unheard } = this;
    this.unheard = [];
    return unheard;
  }

  /** Removes errors that are over, as nobody needs to read them any more. */
  drop(isOver: (error: DeviceException) => boolean): void {
    const { firstDeviceError: shown } = this;
    this.unheard = this.unheard.filter((error) => !isOver(error));
    this.aside = this.aside.filter((error) => !isOver(error));
    this.errorModalList = this.errorModalList.filter((error) => !isOver(error));
    if (shown !== this.firstDeviceError) this.showFirstError();
  }

  addErrorIgnoreList(code: string): void {
    if (code && !this.errorIgnoreList.includes(code)) this.errorIgnoreList.push(code);
  }

  clearErrorIgnoreList(): void {
    this.errorIgnoreList = [];
  }

  // What the user does in the dialog.

  /** The user has read the error. */
  handleConfirmEvent(): void {
    confirm(this.firstDeviceError);
    this.checkHasError();
  }

  /** The user taps on and on, and can't have read the error. */
  handleHastyTap(): void {
    if (this.firstDeviceError?.fireLevel) this.unreadFlameAt = this.flameAt;
    this.checkHasError();
  }

  /** The user has dealt with the flame elsewhere, whatever shows here. */
  confirmFlame(): void {
    confirm(this.errorModalList.find(isFlame));
    this.unreadFlameAt = 0;
    this.drop(isFlame);
  }

  /** The user doesn't want to see this error again. */
  handleIgnoreEvent(): void {
    const { firstDeviceError: error } = this;
    if (error && !error.isNeverSilenced) this.addErrorIgnoreList(identityOf(error));
    this.checkHasError();
  }

  handleCloseEvent(): void {
    this.checkHasError();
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

  // The dialog.

  openDeviceErrorModal(): void {
    hostPage.QoApi?.openNative.deviceWarning(true);
    // The user may be just about to tap on something that the dialog now covers. Such a tap must not close it.
    this.taps.renew();
    this.isShowDeviceErrorModal.value = true;
    opened().add(this);
    this.ext.ui.showDeviceErrorModal(this.ext);
  }

  closeDeviceErrorModal(): void {
    if (!this.isShowDeviceErrorModal.value) return;
    hostPage.QoApi?.openNative.deviceWarning(false);
    this.isShowDeviceErrorModal.value = false;
    this.uiState.close = true;
    opened().delete(this);
    // The dialogs that this one has covered can be read only now, so taps that come at once don't count there. A flame
    // dialog above this one stays usable, even if this one opens and closes again and again.
    for (const { layer, taps } of opened()) if (layer <= this.layer) taps.renew();
  }

  onDestroy(): void {
    this.closeDeviceErrorModal();
  }

  get currentErrorInfo(): DeviceException | undefined {
    return this.uiState.errorInfo;
  }

  /** The gravest on top: the lesser alarm of another machine must not hide a flame. */
  get layer(): number {
    const { important, fireLevel = 0 } = this.uiState.errorInfo ?? {};
    return important ? FLAME_LAYER + fireLevel : 0;
  }

  updateUIState(isToldAgain = false): void {
    const error = this.firstDeviceError;
    if (!error) return;
    const { errorInfo: before } = this.uiState;
    // Not for alarms that are reported again: if two of them took turns, the user could never close them.
    const isAnother = !isToldAgain && before && identityOf(before) !== identityOf(error);
    if (isAnother && this.isShowDeviceErrorModal.value) this.taps.renew();
    Object.assign(this.uiState, {
      errorInfo: error,
      isShowHowToResolve: this.isShowHowToResolve(error),
      isShowIgnore: this.isShowIgnore(error),
      isShowClose: this.isShowCloseBtn(error),
      headerMsg: this.adapterMsg(error, 'title'),
      contentMsg: this.adapterMsg(error, 'content'),
      link: this.helpLinkOf(error),
      type: this.getErrorType(error),
      close: false,
    } satisfies DeviceErrorUiState);
  }

  /** The key of a text. Those that only the phone has are passed over where the page has its own. */
  adapterMsg(error: DeviceException, field: 'title' | 'content'): string {
    const isForPhone = error.useNativeI18n && error.msg;
    return (!isForPhone && error[field]) || `${error.msg}.${field}`;
  }

  getErrorType({ type }: DeviceException): string | undefined {
    return type;
  }

  isShowHowToResolve(error: DeviceException): boolean {
    return error.isShowHowToResolve ?? Boolean(this.helpLinkOf(error));
  }

  isShowIgnore({ canBeIgnored }: DeviceException): boolean {
    return canBeIgnored ?? !strictModels[this.ext.id];
  }

  isShowCloseBtn({ code }: DeviceException): boolean {
    return strictModels[this.ext.id]?.includes(code) ?? false;
  }

  private helpLinkOf({ faqUrl }: DeviceException): string | undefined {
    return faqUrl || this.ext.config.supportUrls?.faqUrl;
  }

  private showFirstError(): void {
    if (this.hasError) this.updateUIState();
    else this.closeDeviceErrorModal();
  }
}
