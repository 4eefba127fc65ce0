import { ownEntry } from '@/common/records';
import { sleep } from '@/common/timing';
import { trackProcessingResult, trackToast } from '@/ext-framework/core/log/track-usage';
import { showNativeWarning } from '@/ext-framework/core/messages/native-warning';
import type { FilmPrinter } from '../film-printer';
import { isEnded } from '../task-list/film-task';
import { shownPrintOf } from '../task-list/shown-print';

/** What a notice of a job's course names. */
interface JobInfo {
  taskId: string;
  /** Who has created the task. */
  clientId?: string;
  status?: string;
}

/** The printer may report a task before it has finished writing it. */
const FILM_DELAY = 500;

type Step = (ext: FilmPrinter, taskId: string) => void;

const steps: Readonly<Record<string, Step>> = {
  WORK_STARTED(ext, taskId) {
    ext.processor.clearUploadPDTimer();
    if (ext.deviceInfo.currentStatus !== 'START_PROCESS') {
      // The same id as for the start by this phone, so that its user isn't told twice.
      ext.showToast('success', 'device.pv210.start_printing', 'device.pv210.start_printing');
    }
    ext.hasUploadGcode = true;
    ext.emit('START_PROCESS');
    ext.taskController.updateCurrentTaskStatus(taskId, 'PRINTING');
  },
  WORK_FINISHED(ext, taskId) {
    ext.pushProcessingStatusToMessageCenter('FINISH_PROCESS');
    ext.hasUploadGcode = false;
    const wasShown = ext.deviceInfo.currentStatus === 'FINISH_PROCESS';
    ext.emit('FINISH_PROCESS');
    if (!wasShown) ext.showToast('success', 'device.pv210.printing_completed');
    if (ext.isCloudOnly) void ext.taskController.endTask(taskId, { currentStatus: 'FINISH_PROCESS' });
    else ext.taskController.updateCurrentTaskStatus(taskId, 'FINISH_PROCESS');
    void trackResult(ext, taskId);
    ext.processor
      .removePDPassData(taskId)
      .catch((error) => ext.logError('the data of a finished print stays', error));
  },
  WORK_PAUSED(ext, taskId) {
    ext.emit('PAUSE_PROCESS');
    ext.taskController.updateCurrentTaskStatus(taskId, 'PAUSED');
  },
  WORK_FAILED: cancel,
  CANCEL_TASK: cancel,
  CUTTING: (ext, taskId) => ext.taskController.updateCurrentTaskStatus(taskId, 'CUTTING'),
};

/** The printer sends these only for the print that it works on. */
const atWork: readonly string[] = ['WORK_STARTED', 'WORK_PAUSED'];

function cancel(ext: FilmPrinter, taskId: string): void {
  ext.emit('CANCEL_PROCESS');
  ext.processor
    .cancelPVProcessing(taskId, 'socket')
    .catch((error) => ext.logError('a cancelled print could not be taken from the list', error));
}

async function trackResult({ taskController }: FilmPrinter, taskId: string): Promise<void> {
  const task = await taskController.getTaskDetail(taskId).catch(() => undefined);
  if (!task) return;
  const { processingTime: timeUse, estimatedTime } = task;
  trackProcessingResult({ result: 'finish', taskId, timeUse, estimatedTime });
}

/** Follows the printer's reports about its jobs. Those of other phones are ignored. */
export function followWork(ext: FilmPrinter, type: string, info: JobInfo): void {
  const { taskId, clientId, status } = info ?? {};
  if (!ext.isKwsService && type === 'MODE_CHANGE' && status === 'P_SLEEP' && ext.connected) {
    ext.showToast('info', 'device.pv210.device_standby');
    ext.disConnectDevice();
  }
  const isLocal = clientId === ext.clientId;
  ext.logInfo('[PV-FLOW] socket', type, `task=${taskId ?? '—'}`, `client=${isLocal ? 'local' : 'remote'}`);
  if (clientId && !isLocal && atWork.includes(type)) ext.taskController.recalled.isOver = true;
  if (!isLocal) return;
  ext.taskController.changes++;
  ownEntry(steps, type)?.(ext, taskId);
}

/** The phone makes the print data of this task, and the printer asks for them. */
export async function servePrintData(ext: FilmPrinter, type: string, { taskId }: JobInfo): Promise<void> {
  if (type === 'REQUEST_PD_FILE') await ext.processor.phonePrint.serveTask(taskId);
}

/** The film lies askew: the first task waits until the user has corrected it. */
export async function followFilm(ext: FilmPrinter, type: string, taskId: unknown): Promise<void> {
  await sleep(FILM_DELAY);
  const { firstTaskId } = ext.taskController;
  ext.logInfo('film socket 信息', type, taskId, firstTaskId);
  if (type !== 'FILM_POS_ABNORMAL' || !firstTaskId || taskId !== firstTaskId) return;
  const shown = shownPrintOf(ext);
  // The user has cancelled meanwhile.
  if (shown.id === firstTaskId && isEnded(shown)) return;
  const message = 'device.pv210.adjust_film_keep';
  ext.showToast('warning', message);
  showNativeWarning(ext, message);
  ext.emit('UPDATE_STEP', 'WAIT_START');
  ext.taskController.updateCurrentTaskStatus(firstTaskId, 'WAIT_START');
  trackToast({ name: 'adjustFilmReminder', fail_reason: type });
}
