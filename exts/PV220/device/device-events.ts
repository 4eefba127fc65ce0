import { askPatiently, startLimit } from '@/common/timing';
import type { DeviceException } from '@/ext-framework/contract/device-exception';
import { ExtEvents } from '@/ext-framework/core/state/ext-events';
import { sayNotStopped } from '../calibration/calibration-mode';
import { showPrintArea } from '../canvas/print-area';
import { CLEANING } from '../care/clean-service';
import { updateLid } from '../checks/peripherals';
import { waitForMode } from '../checks/settle';
import { uvMessages } from '../messages/uv-messages';
import { DeviceOperationCancelledError } from '../motion/cancellation';
import { endHeadProtectPending } from '../process/head-protect-pending';
import { renewAccessories } from '../state/accessory-reports';
import { isAxisAlarm, isPrinterAlarm } from '../state/alarm-catalogue';
import { idleCleaning } from '../state/clean-reports';
import { modeFields } from '../uv-info';
import type { UvPrinterExt } from './uv-printer-ext';

const RESUME = '[PV220断电续打]';

/** The phone has texts of its own for alarms; the page finds them by the number. */
function withPageTexts({
  title: _title,
  msg: _msg,
  content = '',
  ...error
}: DeviceException): DeviceException {
  const key = `device.pv220.${error.code}`;
  const isKnown = Object.hasOwn(uvMessages.en!, key);
  if (isKnown) return { ...error, title: key, content: `${key}.content` };
  const [, ...message] = content.split('\n');
  return {
    ...error,
    title: 'device.pv220.alarm_default_title',
    content: ['device.pv220.alarm_default_content', ...message].join('\n'),
    isShowCode: true,
  };
}

const RESET_FAILED = 'device.pv220.all_axis_reset_failed';
/** Within which most printers have stopped. */
const STOP_MS = 1000;
/** Within which most printers tell what they are at. */
const MODE_MS = 2000;

/** What a UV printer does when it connects, leaves or raises an alarm. */
export class UvDeviceEvents extends ExtEvents<UvPrinterExt> {
  /** What was underway on the connection before says nothing of this one. */
  private resetConnectionState(): void {
    const { ext } = this;
    ext.modeWatch.reset();
    ext.shownAlarms.clear();
    ext.height.forget();
  }

  private checkResume(phase: string): void {
    this.ext.logInfo(RESUME, `phase:${phase}`, 'step:triggerCheckResume');
    void this.ext.taskQueue.checkPowerDownResumeTask();
  }

  override async onActive(): Promise<void> {
    const { ext } = this;
    ext.deviceControl.warmHeads.comeBack();
    await super.onActive();
    void ext.updateWorkingInfo();
    if (ext.isDeviceDisconnected()) return;
    // Its alarms kept quiet while another machine was the current one.
    this.syncState();
    this.checkResume('onActive');
  }

  override endFrameAndRuns(): Promise<unknown> | undefined {
    const ending = this.endRuns();
    const { deviceControl } = this.ext;
    // A move that still waits for the printer, which may be waking for it.
    deviceControl.stops++;
    const cooling = this.coolHeads();
    const halting = deviceControl.letGo();
    return cooling || halting ? Promise.allSettled([ending, cooling, halting]) : ending;
  }

  /** Who leaves doesn't cancel the way of the heads to sleep. Its run stays, so that a real cancel still ends it. */
  private endRuns(): Promise<unknown> | undefined {
    const { runs, services } = this.ext;
    if (!services.wake.isParking) return super.endFrameAndRuns();
    runs.cancelQueued(this.createLeaveReason());
    return undefined;
  }

  private coolHeads(): Promise<void> | undefined {
    const cooling = this.ext.deviceControl.warmHeads.coolUnused();
    cooling?.catch((error) => this.logger.error('the heads stay warm', error));
    return cooling;
  }

  /** Heads fall asleep one after the other, for minutes: one that was left out would dry. */
  protected override endWhenInactive(): void {
    if (this.ext.runs.isUnderWay(CLEANING)) void this.coolHeads();
    else super.endWhenInactive();
  }

  /** For the screens it is a cancel of the user's. */
  protected override createLeaveReason(): Error {
    return new DeviceOperationCancelledError('calibration');
  }

  /** Runs anew on every connection, and also when the printer counts as connected already. */
  override async onConnected(): Promise<void> {
    const { ext } = this;
    await super.onConnected();
    this.resetConnectionState();
    this.syncState();
    void ext.taskQueue.updateTaskData();
    void ext.taskQueue.cleanUpUnseen();
    this.checkResume('onConnected');
    ext.services.headTemp.onConnectionChanged(true);
    // Until then one that prints would look idle, and let itself be reset.
    await waitForMode(ext, (mode) => mode !== '' || ext.isDeviceDisconnected(), MODE_MS);
  }

  /** Has the printer report what it is at, and its alarms. */
  syncState(): void {
    const { ext } = this;
    const { device } = ext;
    const ask = () => ext.apis!.syncDeviceState();
    askPatiently(ask, () => ext.device === device).catch((error) =>
      this.logger.error('syncDeviceState', error),
    );
  }

  /** The cloud stays: for the host the printer is connected all the time. */
  onLocalChange(isLocal: boolean): void {
    const { ext } = this;
    if (isLocal) {
      this.syncState();
      // They may have been exchanged while it was off, and so may the plate.
      void renewAccessories(ext);
      void updateLid(ext);
      void ext.taskQueue.updateTaskData();
      // Switched off and on soon, it is lost for the LAN alone.
      this.checkResume('onLocalChange');
      return;
    }
    // Another one may have been put in while it was off.
    ext.updateDeviceInfo({ pallet: undefined });
    // What a run of the app has begun has ended with the LAN.
    ext.socketHandler.onLocalLost(!ext.runs.isUnderWay() || ext.runs.isUnderWay(CLEANING));
  }

  override onDisconnect(): void {
    const { ext } = this;
    this.resetConnectionState();
    super.onDisconnect();
    // Nobody knows what it is at now, nor which plate is put in and whether its laminator is hot until it is back.
    const parts = { pallet: undefined, lid: undefined, extPluginData: undefined };
    const unknown = { ...parts, cleaningState: idleCleaning };
    ext.updateDeviceInfo({ ...modeFields(''), ...unknown });
    ext.services.headTemp.onConnectionChanged(false);
    endHeadProtectPending(ext, 'disconnect');
  }

  override onDeviceValueChange(...change: Parameters<ExtEvents['onDeviceValueChange']>): void {
    super.onDeviceValueChange(...change);
    showPrintArea(this.ext);
  }

  protected override forPage(error: DeviceException): DeviceException {
    if (!isPrinterAlarm(error)) return error;
    const alarm = withPageTexts(error);
    if (!isAxisAlarm(error.code)) return alarm;
    const confirmLabel = { confirmLabelKey: 'common.msg.confirm', showNewConfirmText: true };
    // All phones show it, and somebody may still have a hand in the printer: there is a way out that moves nothing.
    const wayOut = { canBeIgnored: true, isNeverSilenced: true, cancelLabelKey: 'device.common.cancel' };
    return { ...alarm, ...confirmLabel, ...wayOut, confirmAction: () => this.resetAxes() };
  }

  /** Whoever sees something in their way has no other button on the page. */
  private async resetAxes(): Promise<void> {
    const { ext } = this;
    const homing = new AbortController();
    const { signal } = homing;
    let isStopped = false;
    let isAtRest = false;
    const stop = async () => {
      if (signal.aborted) return;
      isStopped = true;
      // Until it rests it must not look so, and each tap tells it again.
      startLimit(STOP_MS, offerStop);
      const { success } = await ext.deviceControl.stopMotion();
      isAtRest ||= success;
      if (isAtRest) homing.abort();
      else sayNotStopped(ext, 'device.pv220.motion_not_stopped');
    };
    const offerStop = () =>
      ext.appContext.dialog.warning({
        content: 'device.pv220.motion_resetting',
        positiveText: 'device.common.cancel',
        className: 'ovd-at-once',
        signal,
        onPositiveClick: stop,
        onNegativeClick: stop,
      });
    offerStop();
    const { success, reason } = await ext.deviceCtrlHomeAll().catch((error) => {
      this.logger.error('the axes are not reset', error);
      return { success: false, reason: RESET_FAILED };
    });
    homing.abort();
    if (!success && !isStopped) ext.message.error(reason ?? RESET_FAILED);
  }
}
