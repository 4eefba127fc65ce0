import { isRecord, withoutNulls } from '@/common/records';
import { accessoryExceptions } from '@/ext-framework/accessories/accessory-exceptions';
import { PURIFIER_GONE } from '@/ext-framework/accessories/purifier/purifier-alarms';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { isProcessingState } from '@/ext-framework/core/job/processing-state';
import { doubtRest, FRAMING } from '@/ext-framework/core/reports/work-reports';
import type { AlarmRecord } from '../alarms';
import { alarmModules, alarmRecords } from '../alarms';
import { toNumber } from '../focus/thickness';
import { isAlarmReport, mentions, parseReportFrame, type ReportData } from '../reports';
import { toState } from '../states';
import type { Lr310Ext } from './lr310-ext';

/** Spelled as in the firmware. */
const LINKED = 'CONNNECT';

const WORK_EVENTS = [
  'WORK_PREPARED',
  'WORK_STARTED',
  'WORK_PAUSED',
  'WORK_STOPED',
  'WORK_FINISHED',
  'HEAT_STARTED',
];
const FRAME_STATES: Readonly<Partial<Record<string, MachineState>>> = {
  WORK_STARTED: 'FRAME_WORKING',
  WORK_FINISHED: 'IDLE',
  WORK_STOPED: 'IDLE',
};

type Handler = (ext: Lr310Ext, report: ReportData) => unknown;

/** What the machine says of its head, its mode and its work. */
const statusHandlers: Readonly<Partial<Record<string, Handler>>> = {
  AXIS_HOME_STARTED: ({ origin }) => origin.followHoming('AXIS_HOME_STARTED'),
  AXIS_HOME_FINISHED: ({ origin }) => origin.followHoming('AXIS_HOME_FINISHED'),
  FOCUS_STARTED: ({ origin }) => origin.followStart(),
  FOCUS_FINISHED: ({ origin }) => origin.followEnd('finished'),
  FOCUS_STOPED: ({ origin }) => origin.followEnd('stopped'),
  MODE_CHANGE(ext, report) {
    const { info } = report;
    const taskId = isRecord(info) ? info.taskId : undefined;
    if (typeof taskId === 'string' && taskId) ext.takeReportedTask(taskId);
    doubtRest(ext, report);
  },
};

function followWork(ext: Lr310Ext, { type, info }: ReportData): void {
  const frameState = mentions(info, FRAMING) && !ext.isWorkPrepare ? FRAME_STATES[type] : undefined;
  // A late report of the frame before the job must not hide that the machine burns.
  if (frameState === 'IDLE' && isProcessingState(ext)) return void ext.emit('STATE_DOUBTED', 0);
  const isJob = mentions(info, 'working');
  // The report names neither a job nor a frame, so the machine is asked.
  if (!isJob && !mentions(info, FRAMING)) ext.emit('STATE_DOUBTED', 0);
  const state = frameState ?? (isJob ? toState(type) : undefined);
  if (!state) return;
  ext.updateCurrentStatus(state);
  ext.updateReactiveData('processing.stepId', state);
}

const moduleHandlers: Readonly<Partial<Record<string, Handler>>> = {
  /** With any other word the lid's state is unknown, and the machine is asked when it matters. */
  GAP: (ext, { type }) =>
    ext.updateAddonStatus({ gapStatus: ['OPEN', 'CLOSE'].includes(type) ? type === 'OPEN' : undefined }),
  MACHINE_LOCK: (ext, { type }) => ext.updateAddonStatus({ UsbKeyLockStatus: type === 'CLOSE' }),
  LASER_HEAD(ext, { info }) {
    const z = toNumber(isRecord(info) ? info.z : undefined);
    if (z !== undefined) ext.origin.tellHeight(z);
  },
  BUTTON(ext, { type }) {
    if (type === 'PRESS_DOWN') ext.focus.notePanelButtonPressed();
  },
  /** Another phone may have renamed the machine. */
  MACHINE_INFO(ext, { info }) {
    const { deviceName } = isRecord(info) ? info : {};
    if (typeof deviceName === 'string' && deviceName) ext.updateDeviceInfo({ deviceName, name: deviceName });
  },
  DEVICE_CONFIG(ext, { info }) {
    if (!isRecord(info)) return;
    const { taskId, ...configs } = withoutNulls(info);
    if (typeof taskId === 'string' && taskId) ext.takeReportedTask(taskId);
    ext.updateDeviceInfo(configs);
  },
  STATUS_CONTROLLER(ext, report) {
    const { type } = report;
    if (Object.hasOwn(statusHandlers, type)) statusHandlers[type]!(ext, report);
    else if (WORK_EVENTS.includes(type)) followWork(ext, report);
  },
};

/** Usually the machine has stopped by itself, so its job counts as cancelled, even one that is still on its way. */
function raiseAlarm(ext: Lr310Ext, { module }: ReportData): void {
  const alarm: AlarmRecord = alarmRecords[module]!;
  const faqUrl = module === 'FIRE_RECOGNITION' ? ext.config.supportUrls?.fire : undefined;
  ext.onReceiveError({ ...alarm, msg: `device.error.${alarm.msg}`, ...(faqUrl && { faqUrl }) });
  ext.delivery.endWithMachine();
  ext.updateCurrentStatus('CANCEL_PROCESS');
  void ext.events.checkAlarmedJob();
}

/** A job goes on without its purifier, but the smoke stays in the room. */
function followPurifier(ext: Lr310Ext, purifierExist: boolean): void {
  const wasThere = ext.addonStatus.purifierExist;
  ext.updateAddonStatus({ purifierExist });
  if (purifierExist) ext.deviceErrorManager.withdrawError(PURIFIER_GONE);
  else if (wasThere && isProcessingState(ext)) ext.onReceiveError(accessoryExceptions[PURIFIER_GONE]!);
}

export function routeReport(ext: Lr310Ext, frame: unknown): void {
  const report = parseReportFrame(frame, Date.now());
  if (!report) {
    ext.logInfo('[lr310] drop non-business frame', frame);
    return;
  }
  const { data } = report;
  const { level, module, type, info } = data;
  ext.logInfo('[lr310] socket', level, module, type, info);
  if (isAlarmReport(data, alarmModules)) {
    raiseAlarm(ext, data);
    return;
  }
  if (info === 'EXT_PURIFIER') followPurifier(ext, type === LINKED);
  if (Object.hasOwn(moduleHandlers, module)) moduleHandlers[module]!(ext, data);
}
