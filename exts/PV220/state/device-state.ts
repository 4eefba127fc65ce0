import { ownEntry } from '@/common/records';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { PRINTLESS_MODES, UvDeviceState, uvStateToMachineState } from '../model/device-states';
import { logPushHandler, traceDeviceState } from '../push/trace';
import type { PrintingPrinter } from '../queue/printing-parts';
import type { PushData, UvPrinter } from '../uv-printer';
import { askState } from './ask-state';
import { idleCleaning } from './clean-reports';

/** Early enough for the printer to answer before the idle state is confirmed. */
const LOOK_MS = 1000;

/** After one of these states the job may go on, though the printer is idle for a moment. */
const idleDebounceStatuses: readonly unknown[] = [
  'TRANSFERRING',
  'RIP_FILE',
  'PRINT_PREVIEW',
  'FRAME_READY',
  'FRAME_WORKING',
  'BEFORE_START',
  'WAIT_START',
  'WAIT_PRINT',
  'HEAT_STARTED',
  'CLEAN',
  'START_PROCESS',
  'PRINTING',
  'CUTTING',
  'PAUSE_PROCESS',
  'PAUSED',
  'DRYING_PROCESS',
];

const { IDLE, MOTION, MEASURE, SCAN, SLEEP, WORK_PAUSE } = UvDeviceState;
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** The printer has begun to measure a height; until `clearRangingScan` or its scan it doesn't count as idle. */
export function markRangingScanStarted(ext: UvPrinter): void {
  const session = (ext.inMeasureSession && 'cis_scan') || (ext.inCalibrationSession && 'calibration_session');
  if (session) {
    traceDeviceState(ext, `branch=ranging_skip_for_${session}`);
    return;
  }
  Object.assign(ext.modeWatch, { isRanging: true, hasRanged: true });
  ext.shownPrint.measuringBegun();
  traceDeviceState(ext, 'branch=ranging_scan_start_accepted -> currentStatus=MEASURE');
}

export function clearRangingScan({ modeWatch }: UvPrinter): void {
  const { takeRest } = modeWatch;
  Object.assign(modeWatch, { isRanging: false, takeRest: undefined });
  takeRest?.();
}

interface ReportedMode {
  mode: string;
  taskId: string;
}

/** Takes in what the printer is at now. */
export function deviceStateHandler(ext: PrintingPrinter, data: PushData): void {
  logPushHandler(ext, 'deviceStateHandler', data);
  const [mode, taskId] = [textOf(data.mode), textOf(data.taskId)];
  traceDeviceState(ext, `recv mode=${mode} taskId=${taskId} keys=[${Object.keys(data).join(',')}]`);
  traceDeviceState(ext, mode ? takeMode(ext, { mode, taskId }) : 'skip: empty mode');
}

/** Returns a text for the log that tells what was done. */
function takeMode(ext: PrintingPrinter, reported: ReportedMode): string {
  const { mode, taskId } = reported;
  // An update waits for the printer's states, whatever they mean for a job.
  ext.dispatchFirmwareUpgradeDeviceState(mode);
  const watch = ext.modeWatch;
  const isNews = mode !== ext.deviceInfo.currentDeviceMode;
  watch.take(mode, isNews);

  const isBack = ext.deviceInfo.currentStatus === 'DISCONNECT';
  if (isBack && PRINTLESS_MODES.includes(mode)) {
    ext.shownPrint.modeLasted('IDLE');
    // A print that was paused meanwhile only shows in the queue, which may have been read before this report.
    void ext.taskQueue.updateTaskData();
  }
  if (mode === MOTION || mode === MEASURE) {
    ext.shownPrint.modeReported(mode, watch.isRanging ? { stage: 'MEASURE' } : {});
    return watch.isRanging
      ? `branch=ranging_keep mode=${mode} -> currentStatus=MEASURE`
      : `branch=motion_before_scan_start mode=${mode} currentStatus=(keep)`;
  }
  if (watch.isRanging) {
    if (mode === IDLE) {
      watch.takeRest = () => void applyMode(ext, reported);
      return `branch=skip_idle_during_ranging mode=${mode}`;
    }
    watch.isRanging = false;
    if (mode === SCAN) {
      ext.shownPrint.modeReported(mode);
      return `branch=ranging_end_scan mode=${mode}`;
    }
  }
  if (mode === SLEEP) {
    ext.shownPrint.modeReported(mode);
    // Only for a new state: through the cloud alone, the printer is asked for it again and again.
    if ((isNews || isBack) && !ext.isDeviceDisconnected()) ext.message.info('device.pv220.device_standby');
    return `branch=sleep mode=${mode}`;
  }
  if (mode === WORK_PAUSE) {
    ext.shownPrint.modeReported(mode, { taskId });
    watch.confirm('pause', () => confirmPause(ext));
    return 'branch=work_pause_debounce delayMs=1500 currentStatus=(defer)';
  }
  return applyMode(ext, reported);
}

function confirmPause(ext: UvPrinter): void {
  const { currentDeviceMode = '' } = ext.deviceInfo;
  if (currentDeviceMode !== WORK_PAUSE) {
    traceDeviceState(ext, `branch=work_pause_expired_mode_changed mode=${currentDeviceMode}`);
    return;
  }
  ext.shownPrint.modeLasted('PAUSE_PROCESS');
  traceDeviceState(ext, 'branch=work_pause_confirmed -> currentStatus=PAUSE_PROCESS');
}

function applyMode(ext: PrintingPrinter, { mode, taskId }: ReportedMode): string {
  const mapped = ownEntry(uvStateToMachineState, mode);
  const print: { stage?: MachineState; taskId?: string } = { taskId };
  if (mapped) {
    const { currentStatus: before = '', taskId: knownTaskId } = ext.deviceInfo;
    const prevTaskId = knownTaskId || ext.endedTaskId;
    const transferring = ext.taskQueue.getExposedRipSourceTransferringTaskId(taskId);
    const details = `prevStatus=${before} prevTaskId=${prevTaskId} taskId=${taskId}`;
    const isSameTask = !taskId || !prevTaskId || taskId === prevTaskId;
    if (mapped === 'IDLE' && before === 'FINISH_PROCESS' && isSameTask) {
      traceDeviceState(ext, `branch=skip_idle_after_finish mode=${mode} ${details}`);
    } else if (mapped === 'IDLE' && !transferring && idleDebounceStatuses.includes(before)) {
      scheduleIdleConfirm(ext, before);
      const text = `branch=idle_after_running_debounce delayMs=1500 ${details} currentStatus=(defer)`;
      traceDeviceState(ext, text);
    } else print.stage = transferring ? 'TRANSFERRING' : mapped;
    if (transferring) print.taskId = transferring;
  }
  ext.shownPrint.modeReported(mode, print);
  return `branch=apply mode=${mode} mapped=${mapped ?? ''} currentStatus=${print.stage ?? '(keep)'}`;
}

/** Waits from the first idle report on: repeated ones must not delay the end. Begins anew if a print has begun in between. */
function scheduleIdleConfirm(ext: UvPrinter, before: string): void {
  const watch = ext.modeWatch;
  if (watch.isPending('idle') && watch.stageBeforeRest === before) return;
  watch.stageBeforeRest = before;
  // Between two steps the printer may report nothing until the next one, so it is asked.
  const look = () => {
    askState(ext);
    void ext.taskQueue.updateTaskData();
  };
  const confirm = () => traceDeviceState(ext, `branch=idle_after_running_${confirmIdle(ext, before)}`);
  watch.confirm('look', look, LOOK_MS);
  watch.confirm('idle', confirm);
}

function confirmIdle(ext: UvPrinter, before: string): string {
  const { currentDeviceMode = '', currentStatus = '' } = ext.deviceInfo;
  if (currentDeviceMode !== IDLE) return `expired_mode_changed mode=${currentDeviceMode}`;
  if (currentStatus !== before) {
    return `expired_status_advanced prevStatus=${before} currentStatus=${currentStatus}`;
  }
  // While ink cures or the head is wiped, the printer may rest for a minute and then go on.
  if (ext.taskQueue.begunTask) {
    scheduleIdleConfirm(ext, before);
    return `put_off prevStatus=${before}`;
  }
  ext.shownPrint.modeLasted('IDLE');
  // The report that the cleaning has ended may have got lost.
  if (before === 'CLEAN') ext.updateDeviceInfo({ cleaningState: idleCleaning });
  return `confirmed prevStatus=${before} -> currentStatus=IDLE`;
}
