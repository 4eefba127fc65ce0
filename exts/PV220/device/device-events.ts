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

/** The phone has its own texts for alarms. The page finds its texts by the alarm's number. */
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
/** Most printers have stopped within this time. */
const STOP_MS = 1000;
/** Most printers have reported their mode within this time. */
const MODE_MS = 2000;

/** What a UV printer does when it connects, leaves or raises an alarm. */
export class UvDeviceEvents extends ExtEvents<UvPrinterExt> {
  /** What was under way on the last connection says nothing about this one. */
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
    // The printer's alarms weren't shown while another machine was the current one.
    this.syncState();
    this.checkResume('onActive');
  }

  override endFrameAndRuns(): Promise<unknown> | undefined {
    const ending = this.endRuns();
    const { deviceControl } = this.ext;
    // Cancels a move that still waits for the printer, which may be waking up for it.
    deviceControl.stops++;
    const cooling = this.coolHeads();
    const halting = deviceControl.letGo();
    return cooling || halting ? Promise.allSettled([ending, cooling, halting]) : ending;
  }

  /**
   * Heads on their way to sleep go on when the user leaves the printer. Their run stays, so that a real cancel still ends
   * it.
   */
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

  /** Heads are put to sleep one after the other, which takes minutes. A head that was left out would dry. */
  protected override endWhenInactive(): void {
    if (this.ext.runs.isUnderWay(CLEANING)) void this.coolHeads();
    else super.endWhenInactive();
  }

  /** The screens treat this like a cancel by the user. */
  protected override createLeaveReason(): Error {
    return new DeviceOperationCancelledError('calibration');
  }

  /** Called on every connection, also when the printer already counts as connected. */
  override async onConnected(): Promise<void> {
    const { ext } = this;
    await super.onConnected();
    this.resetConnectionState();
    this.syncState();
    void ext.taskQueue.updateTaskData();
    void ext.taskQueue.cleanUpUnseen();
    this.checkResume('onConnected');
    ext.services.headTemp.onConnectionChanged(true);
    // Before its mode is known, a printer at work would look idle, and could be reset.
    await waitForMode(ext, (mode) => mode !== '' || ext.isDeviceDisconnected(), MODE_MS);
  }

  /** Has the printer report its mode and its alarms. */
  syncState(): void {
    const { ext } = this;
    const { device } = ext;
    const ask = () => ext.apis!.syncDeviceState();
    askPatiently(ask, () => ext.device === device).catch((error) =>
      this.logger.error('syncDeviceState', error),
    );
  }

  /** For a change of the LAN alone: through the cloud, the printer stays connected for the host. */
  onLocalChange(isLocal: boolean): void {
    const { ext } = this;
    if (isLocal) {
      this.syncState();
      // Accessories and plate may have been exchanged while the printer was off.
      void renewAccessories(ext);
      void updateLid(ext);
      void ext.taskQueue.updateTaskData();
      // A printer that is switched off and on quickly loses only its LAN connection.
      this.checkResume('onLocalChange');
      return;
    }
    // If the printer is off, another plate may be put in.
    ext.updateDeviceInfo({ pallet: undefined });
    // A run of the app ends with the LAN, and so does a cleaning that is part of it. Other cleanings go on.
    ext.socketHandler.onLocalLost(!ext.runs.isUnderWay() || ext.runs.isUnderWay(CLEANING));
  }

  override onDisconnect(): void {
    const { ext } = this;
    this.resetConnectionState();
    super.onDisconnect();
    // Until the printer is back, nobody knows what it does, which plate is put in, and whether its laminator is hot.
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
    // All phones show this alarm, and somebody may still have a hand in the printer. So it can also be closed without moving
    // anything.
    const wayOut = { canBeIgnored: true, isNeverSilenced: true, cancelLabelKey: 'device.common.cancel' };
    return { ...alarm, ...confirmLabel, ...wayOut, confirmAction: () => this.resetAxes() };
  }

  /**
   * Brings the axes home, and offers to stop them: the page has no other button for a user who sees something in their way.
   */
  private async resetAxes(): Promise<void> {
    const { ext } = this;
    const homing = new AbortController();
    const { signal } = homing;
    let isStopped = false;
    let isAtRest = false;
    const stop = async () => {
      if (signal.aborted) return;
      isStopped = true;
      // The dialog comes back until the printer has stopped, and each tap sends the stop again.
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
