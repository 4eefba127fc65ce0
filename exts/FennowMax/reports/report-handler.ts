/*
 * Turns the reports that the machine sends by itself into device state, messages and events.
 * handleSocketMessage takes a report in, deals with alarms, and then looks its module up in the
 * handlers table, whose entries either act at once or pass the report to a private take method.
 * Those mostly write to deviceInfo through updateDeviceInfo and tell the user through emitError or
 * native warnings. Two flags keep the warnings about an open gap and an open drawer from
 * repeating. withdrawUnheard and tellUnheardRiser make up for reports that did not arrive, and
 * work from the deviceInfo held when they are called.
 */
import { failureText } from '@/common/failure-text';
import { isRecord, ownEntry } from '@/common/records';
import type { DeviceException } from '@/ext-framework/contract/device-exception';
import { showNativeWarning } from '@/ext-framework/core/messages/native-warning';
import { tellsHaltOfFormer } from '@/ext-framework/core/reports/work-reports';
import { type FennowInfo, normaliseConfig } from '../device/fennow-info';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { boardIds } from '../installation';
import { track } from '../track';

/**
 * Merges one more event into the framework's own event map, so that the emit in takeHead is
 * type-checked. Its payload stays unknown because takeHead passes it on without looking at it.
 */
declare module '@/ext-framework/contract/ext-events' {
  interface ExtEventArgs {
    handleReceiveMultiPoint: [points: unknown];
  }
}

/** A report that the machine sends by itself. */
interface FennowReport {
  module: string;
  type: string;
  /** A sub-code, or a record. */
  info: unknown;
}

/** For a report that ends an alarm: the state of the part that has raised it. */
const ended: Readonly<Partial<Record<string, string>>> = { CLOSE: 'OPEN', CONNECT: 'DISCONNECT' };

/** The parts, each with the report that would have ended its alarm. */
const reportsOfParts = [
  ['usbKeyIsLock', 'MACHINE_LOCK', 'CLOSE'],
  ['drawerStatus', 'DRAWER', 'CLOSE'],
  ['heightenStatus', 'US_HEIGHT', 'CONNECT'],
  ['heightenDoorStatus', 'US_HEIGHT', 'CLOSE'],
  ['smokingFan', 'SMOKING_FAN', 'CONNECT'],
] as const;

/**
 * Compared with the whole key of a report, not with its module and type, so other gap openings
 * bring up no native warning.
 */
const GAP_OPEN_AT_WORK = 'GAP.OPEN.not work';
/** After these, the head stands at another place than before. */
const HEAD_STOPS = ['AXIS_HOME_FINISHED', 'WORK_FINISHED', 'WORK_STOPED'];
/**
 * The values of a head's VALUE_CHANGE that call for new head parameters. Others are ignored.
 */
const HEAD_CHANGES = ['drivingLock', 'drivingUnLock', 'drived', 'driving'];
/** After a long press of the machine's button, it takes this long until the machine has its new address, in ms. */
const NEW_ADDRESS_MS = 2000;

/**
 * Keyed by the info of a MOTOR_HOME report, with a space between part and state. The values are
 * message keys, which are stored as the reason for the interrupted homing.
 */
const homingInterrupts: Readonly<Record<string, string>> = {
  'GAP OPEN': 'device.fennowmini.close_gap',
  'MACHINE_LOCK OPEN': 'device.fennowmini.install_usb_key',
  'DRAWER OPEN': 'device.fennowmini.install_border_heighten',
  'HEIGHTENDOOR OPEN': 'device.fennowmini.close_heighten_door',
};

/**
 * What one riser report changes. The data goes unchanged into both deviceInfo and the reactive
 * data, so its field names have to fit both.
 */
interface RiserReport {
  data: Pick<FennowInfo, 'heightenStatus' | 'heightenDoorStatus'>;
  /** Only shown for work on the flat bed. */
  message?: { key: string; type: string };
}

/**
 * CONNECT and DISCONNECT concern the riser itself, OPEN and CLOSE only its door. The door reports
 * carry no message, and takeRiser tells the two kinds apart by the field in data.
 */
const riserReports: Readonly<Record<string, RiserReport>> = {
  DISCONNECT: {
    data: { heightenStatus: false },
    message: { key: 'device.fennowmini.heighten_remove', type: 'warning' },
  },
  CONNECT: {
    data: { heightenStatus: true },
    message: { key: 'device.fennowmini.heighten_install_success_distance', type: 'success' },
  },
  CLOSE: { data: { heightenDoorStatus: true } },
  OPEN: { data: { heightenDoorStatus: false } },
};

/** Handles the machine's reports, each by its module. */
export class FennowMaxCmdHandler {
  // Shown only once for each opening.
  private gapOpenToastShown = false;
  /**
   * Set by the first OPEN and cleared by CLOSE or withdrawUnheard. OPEN, OPEN warns once, while
   * OPEN, CLOSE, OPEN warns twice.
   */
  private drawerRemovedToastShown = false;

  constructor(private readonly ext: FennowMaxExt) {}

  /**
   * Modules without an entry are passed over, though their alarms have been raised and withdrawn
   * by then. A new module needs no more than an entry here.
   */
  private readonly handlers: Readonly<Record<string, (report: FennowReport, key: string) => void>> = {
    STATUS_CONTROLLER: ({ type, info }) => this.takeStatus(type, info),
    LASER_HEAD: ({ type, info }) => this.takeHead(type, info),
    MACHINE_LOCK: ({ type }, key) => this.takeLock(type === 'CLOSE', key),
    GAP: ({ type }) => {
      this.ext.updateDeviceInfo({ gapCover: type === 'CLOSE' });
      if (type === 'CLOSE') this.gapOpenToastShown = false;
    },
    // The two flags are not opposites: a type that is neither CLOSE nor OPEN stores the drawer as
    // not closed, but gives no warning.
    DRAWER: ({ type }) => this.takeDrawer(type === 'CLOSE', type === 'OPEN'),
    SMOKING_FAN: ({ type }) => {
      // NEED_MAINTAIN says nothing about the connection. Without this check it would be stored as
      // a disconnected fan.
      if (type !== 'NEED_MAINTAIN') this.ext.updateDeviceInfo({ smokingFan: type === 'CONNECT' });
    },
    BOARDS: ({ type, info }) => this.takeBoard(type === 'CONNECT', info),
    US_HEIGHT: ({ type }) => this.takeRiser(type),
    MOTOR_HOME: ({ info }) => this.takeHomingInterrupt(String(info)),
    BUTTON: ({ type, info }) => {
      if (type === 'LONG_PRESS' && (info === '1' || info === '2')) this.readAddressLater();
    },
    FIRE_EXTINGUISHER_1_5: ({ type, info }) => {
      if (type === 'CONNECT') this.noticeFireBox('U1');
      // The pattern lets single digits from 1 to 5 through, as text or number: 3 becomes F3, while
      // 0 and 12 are dropped.
      if (type === 'NEED_MAINTAIN' && /^[1-5]$/.test(String(info))) this.noticeFireBox(`F${info}`);
    },
    BLUETOOTH_DONGLE: ({ type, info }) => {
      // During a firmware update this report is dropped, so neither the modal nor the warning
      // appears.
      const isFault = type === 'FIND_EXCEPTION' && info === '' && !this.ext.data.isUpdateFirmware;
      if (!isFault) return;
      this.ext.updateReactiveData('multiDongleModalVisible', true);
      this.ext.emitError('device.plugin.removed_please_remove', 'warning');
    },
    MACHINE_INFO: ({ info }) => {
      const { deviceName, wlan } = isRecord(info) ? (info as FennowInfo) : {};
      // Takes over only what the report really contains, with deviceName stored as name. A report
      // with a name but no wlan gives { name }, so the known wlan is not overwritten.
      const told = { ...(deviceName && { name: deviceName }), ...(wlan && { wlan }) };
      if (Object.keys(told).length > 0) this.ext.updateDeviceInfo(told);
    },
    WIFI: ({ type, info }) => {
      if (type !== 'CONNECT' || !isRecord(info) || !info.ssid) return;
      const { ssid, ip } = info as { ssid: string; ip?: string };
      // Keeps the other wlan fields, but always replaces ip. If the report has none, the address
      // from the former network is cleared.
      this.ext.updateDeviceInfo({ wlan: { ...this.ext.deviceInfo.wlan, ssid, ip } });
    },
    DEVICE_CONFIG: ({ info }) => {
      if (isRecord(info)) this.ext.updateDeviceInfo(normaliseConfig(info));
    },
  };

  /** Raises the alarm first, then shows native warnings, and then takes the change itself over. */
  handleSocketMessage(
    module: string,
    type: string,
    info: unknown,
    key: string,
    alarm?: DeviceException,
  ): void {
    if (alarm) this.raise(alarm);
    // Runs for every report, also for modules without a handler, since ending an alarm depends on
    // module and type alone.
    this.withdrawEnded(module, type);
    if (key === GAP_OPEN_AT_WORK && !this.gapOpenToastShown) {
      this.gapOpenToastShown = true;
      showNativeWarning(this.ext, 'device.fennowmini.close_gap_process');
      if (this.ext.walkBorder.walkBorderGcode)
        showNativeWarning(this.ext, 'device.fennowmini.break_operation');
    }
    // Comes after the check of gapOpenToastShown, which a GAP report of type CLOSE resets here.
    ownEntry(this.handlers, module)?.({ module, type, info }, key);
  }

  private withdrawEnded(module: string, type: string): void {
    // Types other than CLOSE and CONNECT end nothing. US_HEIGHT with CONNECT withdraws the codes
    // that begin with US_HEIGHT.DISCONNECT. and leaves those of US_HEIGHT.OPEN. alone, as the
    // closing dot marks the end of the state.
    const state = ownEntry(ended, type);
    if (!state) return;
    this.ext.deviceErrorManager.withdrawErrors((code) => code.startsWith(`${module}.${state}.`));
  }

  /** While the machine was disconnected, parts may have been put back, so the next opening has to be shown again. */
  withdrawUnheard(): void {
    this.gapOpenToastShown = false;
    this.drawerRemovedToastShown = false;
    for (const [part, module, type] of reportsOfParts) {
      // A part counts as put back when its field is truthy. With drawerStatus true, the call is
      // the same as for a DRAWER CLOSE report and withdraws the DRAWER.OPEN. codes. Parts that are
      // false or unknown keep their alarms.
      if (this.ext.deviceInfo[part]) this.withdrawEnded(module, type);
    }
  }

  /** To put the riser in, the machine may have been switched off, so its report is made up for here. */
  tellUnheardRiser(): void {
    const { deviceInfo, focus, page } = this.ext;
    const { heightenStatus: isThere } = deviceInfo;
    // Nothing is told without a focus height, while the riser's state is unknown, or when the page
    // already agrees with it.
    if (focus.height === undefined || isThere === undefined || isThere === page.heightenStatus) return;
    this.takeRiser(isThere ? 'CONNECT' : 'DISCONNECT');
  }

  private raise(alarm: DeviceException): void {
    const { msg = '' } = alarm;
    this.ext.logInfo('device error', alarm.code);
    // A msg that contains fennowmini is taken as a complete message key. Another one gets the
    // prefix, so err_x becomes device.error.err_x.
    this.ext.onReceiveError({ ...alarm, msg: msg.includes('fennowmini') ? msg : `device.error.${msg}` });
  }

  private takeStatus(type: string, info: unknown): void {
    const { ext } = this;
    ext.logInfo('STATUS_CONTROLLER', type, info);
    // Must stay ahead of the rest: when it returns true, neither the current task nor its status
    // is touched.
    if (tellsHaltOfFormer(ext, { type, info })) return;
    const record: { mode?: string; taskId?: string } = isRecord(info) ? info : {};
    // A MODE_CHANGE goes to updateModeChange even without a record, then as an empty one. Its
    // taskId, if any, is not given to takeTask.
    if (type === 'MODE_CHANGE') ext.work.updateModeChange(record);
    else if (record.taskId) ext.work.takeTask(record.taskId);
    if (type === 'AXIS_HOME_FINISHED') {
      ext.focus.breakMeasureStatus = false;
      ext.moves.resetOriginHomeStatus();
    }
    // Stands before the check below, so that isInProcessing is read after this report has been
    // handed on.
    ext.work.handleProcessingStatusChange(type);
    // Between the rounds of a frame, the head is only passing.
    if (HEAD_STOPS.includes(type) && !ext.isInProcessing) void ext.events.tellHeadPosition();
  }

  private takeHead(type: string, info: unknown): void {
    const { ext } = this;
    // The update is not awaited, because handlers return nothing. Its failure is caught here, or
    // it would become an unhandled rejection.
    if (type === 'VALUE_CHANGE' && HEAD_CHANGES.includes(String(info))) {
      ext.head
        .updateHeadParams(String(info))
        .catch((error) => ext.logError('head change', failureText(error)));
    }
    if (type === 'MODE_REPORT' && isRecord(info)) ext.emit('autoReportPoint', info);
    if (type === 'MODE_CHANGE') ext.emit('handleReceiveMultiPoint', info);
  }

  private takeLock(usbKeyIsLock: boolean, key: string): void {
    const { ext } = this;
    const installed = 'device.fennowmini.usb_install';
    if (usbKeyIsLock) ext.emitError(installed, 'success', {}, { options: { uniqueId: installed } });
    else ext.onReceiveError({ code: key, msg: 'device.error.err_usb_unlock' });
    ext.updateDeviceInfo({ usbKeyIsLock });
  }

  /**
   * Stores the state in both places before followSupport starts, and does so even if the warning
   * has been shown already.
   */
  private takeDrawer(drawerStatus: boolean, isOpened: boolean): void {
    this.ext.updateDeviceInfo({ drawerStatus });
    this.ext.updateReactiveData('drawerStatus', drawerStatus);
    this.followSupport();
    if (drawerStatus) this.drawerRemovedToastShown = false;
    if (!isOpened || this.drawerRemovedToastShown) return;
    this.drawerRemovedToastShown = true;
    // Nobody should put it back while the laser may still be burning.
    const text = this.ext.isMoving ? 'device.task.working' : 'device.fennowmini.install_border_heighten';
    showNativeWarning(this.ext, text);
  }

  private takeBoard(isConnected: boolean, board: unknown): void {
    if (board === 'extperifier') {
      if (isConnected) this.ext.emitError('device.fennowmini.extperifier_connect');
      this.ext.updateDeviceInfo({ purifierStatus: isConnected });
    }
    // Unplugging the box is not announced. FIRE_EXTINGUISHER_1_5 with CONNECT leads to the same
    // notice.
    if (board === boardIds.fireSafetyBox && isConnected) this.noticeFireBox('U1');
  }

  private takeRiser(type: string): void {
    const { ext } = this;
    const report = ownEntry(riserReports, type);
    // An unknown type is logged and changes no state, so a new kind of report cannot be mistaken
    // for a removed riser.
    if (!report) {
      ext.logInfo('US_HEIGHT: unknown type', type);
      return;
    }
    const { data, message } = report;
    if (message && ext.processingMode === 'LASER_PLANE') {
      ext.emitError(message.key, message.type, {}, { options: { uniqueId: message.key } });
      showNativeWarning(ext, message.key);
    }
    ext.updateDeviceInfo(data);
    ext.updateReactiveData(Object.entries(data));
    // Asks whether the field is present, not whether it is true: DISCONNECT carries false and has
    // to reach followSupport as well. Door reports do not.
    if ('heightenStatus' in data) this.followSupport();
  }

  /**
   * The warning waits until followSupport is done, and is left out when that fails. One catch
   * covers both steps, as the callers do not wait.
   */
  private followSupport(): void {
    const { ext } = this;
    const follow = async () => {
      await ext.fitted.followSupport();
      await ext.processor.warnOfOtherParts();
    };
    follow().catch((error) => ext.logError('followSupport', failureText(error)));
  }

  private takeHomingInterrupt(cause: string): void {
    const resetInterruptReason = ownEntry(homingInterrupts, cause);
    if (!resetInterruptReason) return;
    track('FennowMrepost', { reason: resetInterruptReason });
    // The three fields change in one update, so the reason is there as soon as resetInterrupt is
    // true. A cause outside the table has returned before.
    this.ext.updateDeviceInfo({ resetInterrupt: true, loadingResetHomeButton: false, resetInterruptReason });
  }

  private readAddressLater(): void {
    // If the apis are gone when the timer fires, or the answer has no ip, the old address stays.
    // The try has to be inside, since nobody awaits the callback.
    setTimeout(async () => {
      const { ext } = this;
      try {
        const { ip } = (await ext.apis?.deviceInfo<FennowInfo>()) ?? {};
        if (ip) ext.updateDeviceInfo({ ip });
      } catch (error) {
        ext.logError('the address was not read', failureText(error));
      }
    }, NEW_ADDRESS_MS);
  }

  /** U1: the box has been linked. F1 to F5: it needs maintenance. */
  private noticeFireBox(code: string): void {
    // U1 gives an info message alone. F3 gives a warning and a native warning too, both with the
    // code as parameter.
    const isLinked = code === 'U1';
    const key = `device.fennowmax.fire_box.${isLinked ? 'linked' : 'maintain'}`;
    this.ext.emitError(key, isLinked ? 'info' : 'warning', { code });
    if (!isLinked) showNativeWarning(this.ext, key, { code });
  }
}
