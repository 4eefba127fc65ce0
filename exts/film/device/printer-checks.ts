/*
 * Decides from the state the printer last reported whether an order may go out, and tells the user
 * what is in the way. isDeviceAvailable runs the checks in turn and stops at the first that fails.
 * Its busy check goes through validateDeviceStatus to getBusyTipsForAction, which looks up the
 * reported states for the given operation, and an empty tip means that nothing blocks it. The
 * checks read deviceInfo afresh on each call and send nothing to the printer.
 */
import { findBlockingState } from '../../printer-core/busy-check';
import { offerToEndCalibration } from '../calibration/calibration-mode';
import type { AvailabilityOptions } from '../film-printer';
import {
  busyBlockingTable,
  busyEventPostFlags,
  busyMessageKeys,
  type FilmBusyState,
} from '../tables/busy-states';
import { FilmDeviceStatus } from '../tables/device-status';
import type { FilmOperation } from '../tables/operations';
import { FilmMaterial } from '../tables/print-defaults';
import { PrinterState } from './printer-state';

/** In the order in which the printer tells their states. */
const lidNameKeys = [
  'device.pv210.top_lid',
  'device.pv210.left_lid',
  'device.pv210.right_lid',
  'device.pv210.heating_machine_lid',
];
const CLOSE_LID = busyMessageKeys.BUSY_GAP_OPEN;
const OPEN = 1;

/** What the phone makes of pictures that the printer takes. */
const needsPictures: readonly FilmOperation[] = ['calibration', 'nozzleCompensate'];
const NO_LAN = 't7k_app.available_processing_equipment';

/** One hint at a time of what is in the way. */
const HINT_ID = 'deviceBusy';

/** Whether a film printer can take an order now. */
export abstract class PrinterChecks extends PrinterState {
  /**
   * A status that is still undefined also counts as busy, since only P_IDLE passes.
   */
  get isDeviceBusy(): boolean {
    const { deviceBusy, curStatus } = this.deviceInfo;
    return Boolean(deviceBusy) || curStatus !== FilmDeviceStatus.P_IDLE;
  }

  get isDeviceStartup(): boolean {
    return this.deviceInfo.curStatus === FilmDeviceStatus.P_STARTUP;
  }

  get isInPVProcessing(): boolean {
    return this.connected && this.deviceInfo.curStatus === FilmDeviceStatus.P_WORK;
  }

  /** The cloud carries no files, neither to the printer nor from it. */
  get isCloudOnly(): boolean {
    return Boolean(this.connector?.isMqttConnected);
  }

  private get openLids(): string {
    // Names and gapState are matched by position, so [1, 0, 1, 0] gives the top and right lids.
    // Without a gapState no lid counts as open.
    const names = lidNameKeys.filter((_, at) => this.deviceInfo.gapState?.[at] === OPEN);
    return names.map((name) => this.formatMsg(name)).join('、');
  }

  /**
   * An open lid gives finished text with the lid names, any other state only its message key.
   */
  getBusyDescTips(state: FilmBusyState): string {
    return state === 'BUSY_GAP_OPEN'
      ? `${this.formatMsg(CLOSE_LID)}：${this.openLids}`
      : busyMessageKeys[state];
  }

  getBusyTipsForAction(operation: FilmOperation): string {
    const { deviceInfo, isKwsService } = this;
    const reported = deviceInfo.deviceBusyState?.busyDescription?.split(',') ?? [];
    const isSwitchedOff = (state: string) => {
      const { [state]: alert } = busyEventPostFlags;
      // A state without an entry in the table is never switched off. One with an entry is ignored
      // while its field in deviceInfo is falsy, except when isKwsService is set.
      return !isKwsService && alert !== undefined && !deviceInfo[alert];
    };
    const state = findBlockingState(reported, operation, busyBlockingTable, isSwitchedOff);
    return state ? this.getBusyDescTips(state as FilmBusyState) : '';
  }

  validateDeviceStatus(operation: FilmOperation, isShown = true): boolean {
    const tip = this.getBusyTipsForAction(operation);
    if (tip && isShown) {
      this.showToast('info', tip);
      offerToEndCalibration(this);
    }
    return !tip;
  }

  /**
   * Without an action, the busy and cloud checks are skipped.
   */
  isDeviceAvailable({
    action,
    isShowBusyTips = true,
    isMaterialCheck = false,
    isStartUpCheck = true,
  }: AvailabilityOptions): boolean {
    if (!this.connected) return false;
    if (action && !this.validateDeviceStatus(action, isShowBusyTips)) return false;
    if (action && needsPictures.includes(action) && this.isCloudOnly) {
      if (isShowBusyTips) this.showToast('info', NO_LAN);
      return false;
    }
    if (isMaterialCheck && this.materialCheck()) return false;
    if (!isStartUpCheck || !this.isDeviceStartup) return true;
    if (isShowBusyTips) this.showToast('info', 'device.pv210.occupied');
    return false;
  }

  /**
   * True means refused, the reverse of isDeviceAvailable. Only a connected roaster together with
   * the material OTHER leads to it.
   */
  materialCheck(): boolean {
    const { connectedRoaster } = this.deviceInfo;
    const isRefused =
      Boolean(connectedRoaster) && this.getDeviceFormValuesResolved().material === FilmMaterial.OTHER;
    if (isRefused) this.showToast('info', 'device.pv210.materials_please_confirm', HINT_ID);
    return isRefused;
  }

  /**
   * True means that at least one lid is open, so callers must stop on true.
   */
  gapOpenCheck(): boolean {
    const { openLids } = this;
    if (openLids) this.showToast('info', `${this.formatMsg(CLOSE_LID)}:${openLids}`, HINT_ID);
    return openLids !== '';
  }

  isCanUpgradeFirmware(isShowBusyTips = true): boolean {
    return this.isDeviceAvailable({ action: 'upgrade', isShowBusyTips });
  }
}
