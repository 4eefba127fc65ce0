import { ownEntry } from '@/common/records';
import { isValueOf } from '@/common/value-set';
import { trackSelfCheck } from '@/ext-framework/core/log/track-usage';
import { type DeviceReport, findReportHandler } from '@/ext-framework/core/reports/report-map';
import { StepRest } from '@/ext-framework/core/runs/step-rest';
import { alarmReports } from '../alarms/alarm-rows';
import { FilmAlarmLevel, FilmAlarmModule, FilmReportType } from '../alarms/report-names';
import { CalibFailure } from '../calibration/calibration-terms';
import { roasterFields } from '../device/readings';
import { busyStatesOf, isPrinting } from '../film-info';
import type { FilmPrinter } from '../film-printer';
import { hideKnifeReset, showKnifeReset } from '../knife/knife-reset';
import { busyByAlarm, busyEventPostFlags } from '../tables/busy-states';
import { FilmDeviceStatus } from '../tables/device-status';
import { followFilm, followWork, servePrintData } from './job-notices';

/** After this fault the calibration's test print is out of place, and later prints would be aligned by it. */
const endCalibration = ({ calibration }: FilmPrinter) => calibration.fail(CalibFailure.REFUSED);

/** What else an alarm changes. */
const alarmConsequences: Readonly<Record<string, (ext: FilmPrinter) => void>> = {
  HEAD_COLLISION_CLOSE(ext) {
    // The heads can no longer be aligned by hand.
    ext.updateReactiveData([
      ['manualCalibrationPrintStatus', 'prepare'],
      ['manualCalibrationModalVisible', false],
    ]);
    endCalibration(ext);
  },
  WORK_HEAD_MOVE_EXCEPTION: endCalibration,
  WORK_HEAD_HOME_EXCEPTION: endCalibration,
  // The printer may never report the end of the reset.
  FILM_KNIFE_FIND_EXCEPTION: hideKnifeReset,
};

/** Supplies and parts that may run out or fail during a print, and would be missing in the next one. */
const needed = ['INK_BOTTLE', 'POWDER', 'CLEAN_TANK', 'HUMIDIFIER', 'SEWAGE_TANK', 'SMOKE_FAN'];

/** Between two steps of a cleaning the printer is busy again within this time. */
const STEP_MS = 10_000;

/** What each module's notices lead to. */
export const FilmNoticeHandlerName = {
  PRINT_TASK: 'excuteTask',
  STATUS_CONTROLLER: 'statusController',
  WORK_HEAD: 'workHead',
  FILM_KNIFE: 'filmKnife',
  CALIBRATE: 'calibrate',
  FIME_MOVE_SELFTEST: 'fileMoveSelfTest',
  BOARDS: 'boards',
  FILM: 'film',
} as const;
type HandlerName = (typeof FilmNoticeHandlerName)[keyof typeof FilmNoticeHandlerName];

/** Takes in what a film printer reports of its work and its parts. */
export class FilmSocketHandler {
  /** Warnings that wait for the end of the work: the printer may not repeat them. */
  private readonly waiting = new Map<string, DeviceReport>();
  /** The printer's busy states at its last report. */
  private states: readonly string[] = [];
  /** The busy states at the time when the link was lost. */
  private lostStates?: readonly string[];
  /** Runs while the printer is not busy with its cleaning, but has not reported the end. */
  private readonly cleaningRest = new StepRest(STEP_MS);

  constructor(private readonly ext: FilmPrinter) {
    ext.on('UPDATE_DEVICE_INFO', () => {
      this.withdrawEnded();
      this.tellWaiting();
    });
  }

  /** The printer doesn't report that an alarm is over, only what its cause still prevents. */
  private withdrawEnded(): void {
    const { deviceInfo, deviceErrorManager } = this.ext;
    if (!deviceInfo.deviceBusyState) return;
    const { states: before } = this;
    this.states = busyStatesOf(deviceInfo);
    const ended = before.filter((state) => !this.states.includes(state));
    if (!ended.length) return;
    const isOver = (alarm: string) => ended.some((state) => state === ownEntry(busyByAlarm, alarm));
    deviceErrorManager.withdrawErrors((identity) => isOver(identity.split(' ')[0]!));
    for (const [text, { module, type }] of this.waiting) {
      if (isOver(`${module}_${type}`)) this.waiting.delete(text);
    }
    if (ended.includes('BUSY_CLEAN')) this.endUntoldCleaning();
  }

  noteLoss(): void {
    this.lostStates = this.states;
  }

  /**
   * Alarms that came during a print while the link was lost are not repeated. They are found by the busy states that have
   * begun since. Without a print, the checks of the next one find them.
   */
  tellUnheard(): void {
    const { ext, states, lostStates } = this;
    this.lostStates = undefined;
    if (!lostStates || ext.deviceInfo.curStatus !== FilmDeviceStatus.P_WORK) return;
    const begun = states.filter(
      (state) => !lostStates.includes(state) && ext.deviceInfo[busyEventPostFlags[state]!] !== false,
    );
    for (const [alarm, state] of Object.entries(busyByAlarm)) {
      if (begun.includes(state!)) this.showNotifyMsg(alarmReports[alarm]!);
    }
  }

  /**
   * After a moment without power the printer reports no end of its cleaning. But it may also be between two steps, so this
   * waits first.
   */
  private endUntoldCleaning(): void {
    const { ext } = this;
    const { cleaningState } = ext.deviceInfo;
    this.cleaningRest.end();
    this.cleaningRest.begin(() => {
      if (this.states.includes('BUSY_CLEAN') || ext.deviceInfo.cleaningState !== cleaningState) return;
      ext.updateDeviceInfo({ cleaningState: { status: 'idle', totalSeconds: 0 } });
    });
  }

  /** Between two steps of a cleaning the printer calls itself idle. */
  get isCleaningAtRest(): boolean {
    return this.cleaningRest.isOpen && this.ext.deviceInfo.cleaningState?.status === 'cleaning';
  }

  private tellWaiting(): void {
    const { ext, waiting } = this;
    if (waiting.size === 0 || !ext.connected || ext.isDeviceBusy) return;
    const reports = [...waiting.values()];
    waiting.clear();
    // If the work has ended while the link was lost, somebody may already have dealt with the warnings.
    if (!this.lostStates) for (const report of reports) this.showNotifyMsg(report);
  }

  private get isCurrent(): boolean {
    return this.ext.appContext.instanceId === this.ext.instanceId;
  }

  /** Raises the alarm of a report. */
  showNotifyMsg(report: DeviceReport): void {
    const { ext } = this;
    const { level = '', module = '', type = '', info } = report;
    const text = `${level}_${module}_${type}：${JSON.stringify(info)}`;
    ext.logInfo(`showNotifyMsg: ${text}`);
    if (this.isOutOfPlace(report)) {
      if (needed.includes(module)) this.waiting.set(text, report);
      return;
    }
    const handler = findReportHandler(ext.config.socketInfo, report);
    if (!handler && !(isValueOf(FilmAlarmModule, module) && isValueOf(FilmReportType, type))) {
      ext.logInfo(`unknownError: ${text}`);
    }
    const alarm = handler?.(ext, report);
    if (!alarm) return;
    ext.onReceiveError({ ...alarm, level });
    ownEntry(alarmConsequences, `${module}_${type}`)?.(ext);
  }

  /**
   * Whether an alarm must not be shown now. Warnings can wait for the end of the work; an open lid matters only while the
   * heads move below it.
   */
  private isOutOfPlace({ level, module, type }: DeviceReport): boolean {
    if (module === 'GAP' && type === 'OPEN') return !isPrinting(this.ext.deviceInfo);
    return level === FilmAlarmLevel.WARNING && this.ext.isDeviceBusy;
  }

  takeNotice({ module = '', type = '', info }: DeviceReport): void {
    const name = ownEntry<HandlerName>(FilmNoticeHandlerName, module);
    const taken = name && this[name](type, info as never);
    taken?.catch((error) => this.ext.logError('a notice could not be followed', module, type, error));
  }

  excuteTask(type: string, info: never): Promise<void> {
    return servePrintData(this.ext, type, info);
  }
  statusController(type: string, info: never): void {
    followWork(this.ext, type, info);
  }
  film(type: string, info: unknown): Promise<void> {
    return followFilm(this.ext, type, info);
  }
  calibrate(type: string, info: unknown): Promise<void> {
    return this.ext.calibration.handleCalibrationSocketInfo(type, info);
  }

  boards(type: string, info: unknown): void {
    const { ext } = this;
    if (info !== ext.config.boards.heater) return;
    if (type === 'CONNECT') ext.updateDeviceInfo(roasterFields(true));
    if (type === 'DISCONNECT') ext.updateDeviceInfo(roasterFields(false));
  }

  workHead(type: string, info: unknown): void {
    const { ext, isCurrent } = this;
    if (type === 'CLEAN_START') {
      ext.updateDeviceInfo({ cleaningState: { status: 'cleaning', totalSeconds: Number(info) || 0 } });
    }
    if (type === 'CLEAN_END') {
      ext.updateDeviceInfo({ cleaningState: { status: 'idle', totalSeconds: 0 } });
      if (isCurrent) ext.showToast('success', 'device.pv210.cleaning_completed');
    }
    if (type === 'PUMP_INK_END') {
      ext.updateDeviceInfo({ inkStatus: 'idle' });
      const isDone = !ext.headCare.isExtractionCancelled;
      if (isCurrent && isDone) ext.showToast('success', 'device.pv210.ink_extraction_completed');
    }
    if (type === 'START_PRESSURE_ON') ext.updateDeviceInfo({ inkStatus: 'pressure' });
  }

  /** Only for a reset that was started here. */
  filmKnife(type: string): void {
    const { ext } = this;
    if (!ext.isCuttingFlag) return;
    if (type === 'KNIFE_RESET_START') showKnifeReset(ext, 'cutting');
    if (type === 'KNIFE_RESET_DONE') {
      ext.isCuttingFlag = false;
      showKnifeReset(ext, 'done');
    }
  }

  fileMoveSelfTest(type: string): void {
    if (!this.ext.isMovePapelFlag) return;
    if (type === 'OPERATION_SUCCESS') trackSelfCheck({ result: 'success' });
    if (type === 'OPERATION_FAILED') trackSelfCheck({ result: 'fail' });
  }
}
