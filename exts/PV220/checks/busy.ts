import { ownEntry } from '@/common/records';
import { begunStages } from '@/ext-framework/contract/job-stages';
import { offerToEnd } from '@/ext-framework/core/runs/offer-to-end';
import { isOpenMode } from '../calibration/borrowed-states';
import { endOthersMode } from '../calibration/others-mode';
import { uvBusyMessages } from '../model/busy-messages';
import { UvDeviceAction } from '../model/device-actions';
import { UvDeviceState } from '../model/device-states';
import type { UvPrinter } from '../uv-printer';
import { isSwitchedOff, readSwitch } from './developer-switches';

/** To be called with each refusal because of a busy printer: the phone that has begun the printer's mode may be gone. */
export function offerToEndMode(ext: UvPrinter): void {
  const { currentDeviceMode: mode = '' } = ext.deviceInfo;
  const isDue = () => ext.deviceInfo.currentDeviceMode === mode;
  if (isOpenMode(mode)) offerToEnd(ext, () => endOthersMode(ext, mode), isDue);
}

type Occupied = Pick<UvPrinter, 'apis' | 'deviceInfo' | 'taskQueue' | 'firmware' | 'modeWatch'>;

const printModes: readonly unknown[] = [
  UvDeviceState.WORK_PLAY,
  UvDeviceState.WORK_PAUSE,
  UvDeviceState.WORK_DRYING,
];

/** The printer prepares a print, or reports that it is idle for a moment between two steps of one. */
function isAboutToPrint({ deviceInfo, taskQueue, modeWatch }: Omit<Occupied, 'apis' | 'firmware'>): boolean {
  const { currentDeviceMode, currentStatus = '' } = deviceInfo;
  if (currentDeviceMode === UvDeviceState.IDLE && taskQueue.begunTask) {
    // The report of the print's end may have got lost. Reading the queue now corrects that before the next tap.
    void taskQueue.updateTaskData();
    return true;
  }
  const isBetweenSteps = modeWatch.isPending('idle') && begunStages.includes(currentStatus);
  const isDue = currentDeviceMode === UvDeviceState.WORK_READY || isBetweenSteps;
  return isDue && taskQueue.deviceProTasks.length > 0;
}

type Printing = Pick<UvPrinter, 'deviceInfo' | 'taskQueue' | 'modeWatch' | 'inCalibrationSession'>;

/** The printer may report the charts of this app's calibration as a print, but they are no tasks. */
const isAtChart = ({ inCalibrationSession, taskQueue }: Printing): boolean =>
  inCalibrationSession && taskQueue.deviceProTasks.length === 0;

/** Whether the printer is printing, whoever has begun that. */
export const isAtPrint = (ext: Printing): boolean =>
  (printModes.includes(ext.deviceInfo.currentDeviceMode) && !isAtChart(ext)) || isAboutToPrint(ext);

/**
 * Depends on the printer's mode, and on what this app is about to have it do: the printer reports that only when it begins.
 */
function busyKeyOf(ext: Occupied, action: UvDeviceAction): string | undefined {
  const { deviceInfo, taskQueue, firmware } = ext;
  const keys = uvBusyMessages[action];
  const { currentDeviceMode: mode = '' } = deviceInfo;
  const isUpdating = firmware?.lock.isHeld && action !== UvDeviceAction.UPGRADE;
  const isPrintDue = taskQueue.isBringingPrint || isAboutToPrint(ext);
  const due = isPrintDue ? UvDeviceState.WORK_PLAY : isUpdating ? UvDeviceState.UPGRADE : '';
  const reported = ownEntry(keys, mode);
  // The printer may be at rest, and its report of that be lost. Asking now corrects that before the next tap.
  if (reported) void ext.apis?.syncDeviceState().catch(() => undefined);
  return reported ?? ownEntry(keys, due);
}

/** For tasks that need the printer for several orders. To be called before the task begins its own run. */
export const findOccupiedKey = (ext: UvPrinter, action: UvDeviceAction): string | undefined =>
  findBusyKey(ext, action) ?? (ext.runs.isUnderWay() ? 'device.pv220.task_running_wait' : undefined);

/**
 * Why the action can't be done now. To be called only for an action that is refused then, as it may offer the user to end
 * the printer's mode.
 */
export function findBusyKey(ext: UvPrinter, action: UvDeviceAction): string | undefined {
  const key = busyKeyOf(ext, action);
  if (key) offerToEndMode(ext);
  return key;
}

/** As `findBusyKey`, but answers a text, and offers nothing. Null when the action is allowed. */
export function findBusyText(
  ext: Occupied & Pick<UvPrinter, 'formatMsg'>,
  action: UvDeviceAction,
): string | null {
  const key = busyKeyOf(ext, action);
  return key ? ext.formatMsg(key) || key : null;
}

/** Whether the printer's state allows the action. If not, the user is told, unless the native screens do that. */
export function isAllowed(
  ext: Occupied & Pick<UvPrinter, 'isKwsService' | 'formatMsg' | 'ui' | 'logInfo'>,
  action: UvDeviceAction,
): boolean {
  const key = busyKeyOf(ext, action);
  if (!key) return true;
  const { currentDeviceMode } = ext.deviceInfo;
  ext.logInfo('validateDeviceStatus, not allowed', { action, currentDeviceMode, key });
  if (!ext.isKwsService) {
    const toast = { icon: 'info', message: ext.formatMsg(key), wordBreak: 'break-word' };
    ext.ui.showOvdToast(toast);
  }
  return false;
}

const prints: readonly unknown[] = [UvDeviceAction.PRINT, UvDeviceAction.BATCH_PRINT];

function ignoredActions(): unknown[] {
  try {
    const actions = JSON.parse(readSwitch('IGNORE_OCCUPIED_ACTIONS') || '[]');
    return Array.isArray(actions) ? actions : [];
  } catch {
    return [];
  }
}

type Sessions = Pick<UvPrinter, 'inMeasureSession' | 'inCalibrationSession' | 'isDeviceDisconnected'>;

/** Whether the printer can take an order now. */
export function isAvailable(
  ext: Sessions & Parameters<typeof isAllowed>[0],
  action?: UvDeviceAction,
): boolean {
  if (ext.isDeviceDisconnected()) return false;
  // The app's own measurements and calibrations make the printer report that it is busy.
  const isInSession = ext.inMeasureSession || ext.inCalibrationSession;
  if (isInSession && !prints.includes(action)) return true;
  if (!action || isSwitchedOff('IGNORE_OCCUPIED') || ignoredActions().includes(action)) return true;
  return isAllowed(ext, action);
}
