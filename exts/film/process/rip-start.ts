import { failureText } from '@/common/failure-text';
import { isSafePathPart } from '@/common/ids';
import type { Logger } from '@/common/log';
import { filesOf } from '../../printer-core/phone';
import { type TransferReports, uploadArchive } from '../../printer-core/rip-transfer';
import type { FilmPrinter } from '../film-printer';
import { PrintFile, UNNAMED_PROJECT } from '../rip-files/file-names';
import { previewsOf, removeSentArchive, whileNew } from '../rip-files/task-previews';
import { createTask } from '../task-list/create-task';
import type { FilmTaskRecord } from '../task-list/film-task';
import { shownPrintOf } from '../task-list/shown-print';

/** The result of sending a job whose print data the printer makes itself. */
export interface RipStartResult {
  taskId: string;
  status: 'WAIT_START' | 'WAIT_PRINT' | 'CANCELLED';
  /** Other tasks are printed before this one. */
  isQueued: boolean;
  cancelled?: true;
}

export const CANCELLED_START: RipStartResult = {
  taskId: '',
  status: 'CANCELLED',
  isQueued: false,
  cancelled: true,
};

interface RipStart {
  /** Prints the last job again. */
  reuseExistingZip: boolean;
  /** The film that it is for. */
  material?: number;
  signal: AbortSignal;
  reports: TransferReports;
  logger: Logger;
}

const TYPE = 'RIP_PROCESSING';
const JOB_FILE = 1;

/** Packs the prepared files, sends them to the printer and has it make a task of them. */
export async function startRip(ext: FilmPrinter, start: RipStart): Promise<RipStartResult> {
  const { reuseExistingZip, signal, reports, logger } = start;
  const { processUtils } = ext;
  const { folder } = processUtils;
  if (reuseExistingZip && (await isTakenBack(ext)))
    throw new Error('the last print is not the one that is shown');
  const source = reuseExistingZip ? await folder.takeUpPrinted() : folder.prepared;
  const zipPath = await processUtils.packageRipInput(source);
  if (zipPath && !reuseExistingZip) {
    await folder
      .keepPrinted(start.material)
      .catch((error) => logger.error('无法再次打印', failureText(error)));
  }
  if (signal.aborted) {
    logger.log('打包后检测到取消，中止（不创建任务）');
    return CANCELLED_START;
  }
  if (!zipPath) throw new Error('打包失败，中止');
  logger.log('传输源 stagedZip=', zipPath, { reuseExistingZip });
  const archive = await filesOf(ext).read2Blob(zipPath);
  logger.log('uploadFile start size=', archive.size, PrintFile.ARCHIVE);
  const params = { filename: PrintFile.ARCHIVE, filetype: JOB_FILE };
  reports.begin();
  await uploadArchive(ext.apis!.uploadFile!, { archive, params, signal, reports });
  logger.log('uploadFile done');
  const create = () => ext.taskController.unlisted.whileCreating(() => createRipTask(ext, source, start));
  // If the user leaves the printer meanwhile, the connection stays open until the print can be withdrawn.
  return ext.runs.during('createTask', create);
}

/**
 * "Print again" on a finished print means that print. If the last one that was sent is another one, which the user has
 * cancelled, it must not be printed.
 */
async function isTakenBack(ext: FilmPrinter): Promise<boolean> {
  const { printedTask } = ext.processUtils.folder;
  const { id, currentStatus } = shownPrintOf(ext);
  if (currentStatus !== 'FINISH_PROCESS' || id === printedTask || printedTask === undefined) return false;
  return (
    !printedTask || (await ext.taskController.getTaskDetail(printedTask))?.currentStatus === 'CANCEL_PROCESS'
  );
}

async function createRipTask(
  ext: FilmPrinter,
  source: string,
  { material, signal, logger }: RipStart,
): Promise<RipStartResult> {
  if (signal.aborted) return CANCELLED_START;
  const { appContext, clientId, taskController } = ext;
  const name = appContext.projectName || UNNAMED_PROJECT;
  const params = { name, type: TYPE, clientId, ripMode: 'device' };
  const answer = await createTask(ext, { params }, signal);
  const taskId = answer?.task?.id ?? '';
  const index = typeof answer?.task?.index === 'number' ? answer.task.index : 0;
  logger.log('createTask → taskId=', taskId, index, answer);
  // The id becomes the name of a folder.
  if (!taskId || !isSafePathPart(taskId)) throw new Error('createTask 无 taskId，中止');

  ext.processUtils.folder.printedTask = taskId;
  const isQueued = index !== 0;
  if (!isQueued) taskController.setFirstTaskId(taskId);
  await whileNew(taskId, async () => {
    if (!signal.aborted) await ext.processUtils.migrateRipTask(taskId, source);
    await removeSentArchive(ext, taskId);
    await registerTask(ext, { ...answer!.task!, index, material }, answer!.total).catch((error) => {
      logger.warn('AddPVTask 本地登记失败（不阻断）: ', error);
    });
  });
  if (signal.aborted && (await isWithdrawn(ext, taskId, logger))) return CANCELLED_START;
  const status = isQueued ? 'WAIT_PRINT' : 'WAIT_START';
  logger.log('done taskId=', taskId, status, isQueued);
  return { taskId, status, isQueued };
}

async function registerTask(ext: FilmPrinter, task: FilmTaskRecord, total = 0): Promise<void> {
  const { taskController, processor, appContext } = ext;
  const thumb = `file://${previewsOf(ext)}/${task.id}/${PrintFile.THUMB}`;
  const record = await taskController.getTaskInfo({
    ...processor.newPrint.describeNewTask(task, TYPE, total),
    name: appContext.projectName || task.name || UNNAMED_PROJECT,
    imgThumbUrl: thumb,
    imgUrl: thumb,
  });
  await taskController.AddPVTask(record);
  if (task.index) return;
  // The user has minimised the print before, not this one.
  ext.minimizedProcessManager?.restore();
  // Shown at once, so that a start means this print even before the printer's next report. A disconnected printer reports it
  // when it is back.
  if (ext.connected) taskController.shown.take(record);
}

/** The user has cancelled while the printer made the task. If the printer doesn't give it up, it stays in the list. */
async function isWithdrawn(ext: FilmPrinter, taskId: string, logger: Logger): Promise<boolean> {
  try {
    await ext.processor.takeBack(taskId);
    return true;
  } catch (error) {
    logger.error('the printer keeps a cancelled task', error);
    return false;
  }
}
