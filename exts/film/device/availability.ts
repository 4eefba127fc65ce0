import { hasPassed } from '@/common/timing';
import { isFirmwareUpgradingState } from '@/ext-framework/accessories/firmware-upgrading';
import { unpausedStages } from '@/ext-framework/contract/job-stages';
import { findBlockingState } from '../../printer-core/busy-check';
import { LONGEST_PRINT_REST_MS } from '../../printer-core/left-off';
import { busyStatesOf } from '../film-info';
import type { AvailabilityOptions, FilmPrinter } from '../film-printer';
import {
  busyBlockingTable,
  busyEventPostFlags,
  busyMessageKeys,
  type FilmBusyState,
} from '../tables/busy-states';
import { FilmDeviceStatus } from '../tables/device-status';
import type { FilmOperation } from '../tables/operations';
import { isOtherFilm } from '../tables/print-defaults';
import { isUnpaused } from '../task-list/printer-queue';

/** In the order in which the printer tells their states. */
const lidNameKeys = [
  'device.pv210.top_lid',
  'device.pv210.left_lid',
  'device.pv210.right_lid',
  'device.pv210.heating_machine_lid',
];
const CLOSE_LID = busyMessageKeys.BUSY_GAP_OPEN;
const OPEN = 1;

/** These need pictures from the printer, which only come over the LAN. */
const needsPictures: readonly FilmOperation[] = ['calibration', 'nozzleCompensate'];
const NO_LAN = 't7k_app.available_processing_equipment';

/** Shared by all hints, so that only one is shown at a time. */
const HINT_ID = 'deviceBusy';

type CheckedPrinter = Pick<
  FilmPrinter,
  | 'connected'
  | 'deviceInfo'
  | 'firmware'
  | 'isCloudOnly'
  | 'isDeviceStartup'
  | 'isKwsService'
  | 'modeSince'
  | 'getDeviceFormValuesResolved'
  | 'formatMsg'
  | 'showToast'
  | 'socketHandler'
  | 'taskController'
>;

/**
 * Also counts prints of other phones. Through the cloud the printer doesn't tell its queue, and the last known one would be
 * outdated.
 */
const hasBegunTask = ({ isCloudOnly, taskController }: Pick<FilmPrinter, 'isCloudOnly' | 'taskController'>) =>
  !isCloudOnly && taskController.deviceTasks.some(isUnpaused);

/** Between two steps of a print the printer reports that it is idle. Its queue shows that the print goes on. */
export const isResting = (
  ext: Pick<FilmPrinter, 'deviceInfo' | 'isCloudOnly' | 'modeSince' | 'taskController'>,
) =>
  ext.deviceInfo.curStatus === FilmDeviceStatus.P_IDLE &&
  (unpausedStages.includes(ext.deviceInfo.currentStatus ?? '') || hasBegunTask(ext)) &&
  !hasPassed(LONGEST_PRINT_REST_MS, ext.modeSince);

/** Whether a film printer can take an order now. */
export class Availability {
  constructor(
    private readonly ext: CheckedPrinter,
    /** Called after the user was told what the printer is busy with. */
    private readonly onRefusal: () => void,
  ) {}

  private get openLids(): string {
    const { deviceInfo, formatMsg } = this.ext;
    const names = lidNameKeys.filter((_, at) => deviceInfo.gapState?.[at] === OPEN);
    return names.map((name) => formatMsg(name)).join('、');
  }

  getBusyDescTips(state: FilmBusyState): string {
    return state === 'BUSY_GAP_OPEN'
      ? `${this.ext.formatMsg(CLOSE_LID)}：${this.openLids}`
      : busyMessageKeys[state];
  }

  getBusyTipsForAction(operation: FilmOperation): string {
    const { deviceInfo, firmware, isKwsService } = this.ext;
    const reported = busyStatesOf(deviceInfo);
    // While this phone still sends an update, the printer reports that it is idle. An update by another phone shows in its
    // mode.
    const isOnItsWay = firmware?.lock.isHeld && operation !== 'upgrade';
    if (isOnItsWay || isFirmwareUpgradingState('', deviceInfo.curStatus)) reported.push('BUSY_UPGRADE');
    if (isResting(this.ext)) reported.push('BUSY_PRINT');
    if (this.ext.socketHandler.isCleaningAtRest) reported.push('BUSY_CLEAN');
    const isSwitchedOff = (state: string) => {
      const { [state]: alert } = busyEventPostFlags;
      return !isKwsService && alert !== undefined && !deviceInfo[alert];
    };
    const state = findBlockingState(reported, operation, busyBlockingTable, isSwitchedOff);
    return state ? this.getBusyDescTips(state as FilmBusyState) : '';
  }

  validateDeviceStatus(operation: FilmOperation, isShown = true): boolean {
    const tip = this.getBusyTipsForAction(operation);
    if (tip && isShown) {
      this.ext.showToast('info', tip);
      this.onRefusal();
    }
    return !tip;
  }

  isDeviceAvailable({
    action,
    isShowBusyTips = true,
    isMaterialCheck = false,
    isStartUpCheck = true,
  }: AvailabilityOptions): boolean {
    const { ext } = this;
    if (!ext.connected) return false;
    if (action && !this.validateDeviceStatus(action, isShowBusyTips)) return false;
    if (action && needsPictures.includes(action) && ext.isCloudOnly) {
      if (isShowBusyTips) ext.showToast('info', NO_LAN);
      return false;
    }
    if (isMaterialCheck && this.materialCheck()) return false;
    if (!isStartUpCheck || !ext.isDeviceStartup) return true;
    if (isShowBusyTips) ext.showToast('info', 'device.pv210.occupied');
    return false;
  }

  materialCheck(): boolean {
    const { ext } = this;
    const isRefused =
      Boolean(ext.deviceInfo.connectedRoaster) && isOtherFilm(ext.getDeviceFormValuesResolved().material);
    if (isRefused) ext.showToast('info', 'device.pv210.materials_please_confirm', HINT_ID);
    return isRefused;
  }

  gapOpenCheck(): boolean {
    const { ext, openLids } = this;
    const { deviceInfo } = ext;
    // After the LAN was lost, it may only be known that a lid is open, not which one.
    const isOpen =
      openLids !== '' || (!deviceInfo.gapState && busyStatesOf(deviceInfo).includes('BUSY_GAP_OPEN'));
    if (isOpen)
      ext.showToast('info', [ext.formatMsg(CLOSE_LID), openLids].filter(Boolean).join(':'), HINT_ID);
    return isOpen;
  }
}
