/*
 * Orders a print again that a power loss broke off, so that it goes on from the pass it had
 * reached. The interrupted task's kept source is first given the new starting place, then a new
 * task is created from it, and the files move to that task's folder before the upload starts.
 * Until the new task exists, each early return leaves the source under the old id.
 */
import { writeWhole } from '@/common/whole-file';
import { filesOf } from '../../printer-core/phone';
import type { WorkDescription } from '../job/work-description';
import { fieldsOf, hasParameters, type PowerDownRecord, writeContinuation } from './interrupted-job';
import { hasSlices, reslice } from './power-down-resume';
import type { PrintingPrinter } from './printing-parts';
import { traceResume } from './resume-trace';
import { taskFolder } from './task-folders';

/** Makes the task from a folder of its own, as the user may have any design open meanwhile. */
export async function repeatTask(
  ext: PrintingPrinter,
  record: PowerDownRecord,
  isSliced: boolean,
): Promise<void> {
  const trace = traceResume(ext, 'phase:createRepeatTask');
  const { taskQueue: queue } = ext;
  const files = filesOf(ext);
  trace('step:enter', record);
  await queue.updateTaskData();
  const original = queue.findKnownTask(record.id);
  if (!original) return trace('step:abort', 'reason:originalTaskNotFound');
  // The defaults cover an original that lacks these fields; a begunAt of 0 means it started at its
  // first pass.
  const {
    id,
    type = 'RIP_DEVICE',
    processingMode,
    continuePassNumber: begunAt = 0,
    estimateTime = 0,
  } = original;
  trace('step:originalTask', { id, type, processingMode, begunAt });
  const source = taskFolder(ext, 'resume', id);
  if (!(await hasParameters(ext, source))) {
    trace('step:abort', 'reason:resumeSourceMissing');
    ext.showMessage({ key: '', contentI18nKey: '续打源已失效，无法继续打印', type: 'error' });
    return;
  }

  const { powerDownPass = 0, powerDownFinishDotCurPass = 0 } = record;
  // The printer counts passes from where the interrupted task began, which may itself have been a
  // continuation. With begunAt 120 and powerDownPass 30, the new task starts at 150. As begunAt
  // comes from the queue and not from the folder, a second attempt doesn't add the passes twice.
  const place = { continuePassNumber: powerDownPass + begunAt, powerDownFinishDotCurPass };
  trace('step:resumeParams', { powerDownPass, begunAt, ...place });
  await writeContinuation(files, source, { ...place, ...(isSliced && { onlyWorkDes: true }) });
  const work = isSliced ? await sliceAnew(ext, source) : {};
  // The flag is set only for the slicing above, so it is cleared before the folder is handed to
  // the new task.
  await writeContinuation(files, source, { onlyWorkDes: false });

  const { totalPdFileNum = 0, totalPdFileSize = 0 } = work;
  // The order of the spreads matters: the original's fields replace the defaults above them, but
  // not the totals and the path below. Without slicing, the totals are 0.
  const { code, taskId } = await queue.createTask(type, true, {
    printNum: 1,
    autoCutMode: 'task',
    knifeCutPosition: [],
    ...fieldsOf(original),
    ...{ estimateTime, totalPdFileSize, totalPrintPass: totalPdFileNum, pdFileNum: totalPdFileNum },
    taskFilePath: source,
  });
  if (code !== 0 || !taskId) return trace('step:abort', 'reason:createTaskFailed');

  const own = taskFolder(ext, 'resume', taskId);
  queue.sources.put({ id: taskId });
  try {
    await files.removeSync(own).catch(() => undefined);
    // The old folder goes only after the whole copy is in place and recorded, so a failed copy
    // still leaves the source.
    await writeWhole(files, own, () => files.copy(source, own));
    queue.resumeSourceDirByTaskId.set(taskId, own);
    await files.removeSync(source).catch(() => undefined);
    trace('step:handoffSource.done', { source, own });
  } catch (error) {
    trace('step:handoffSource.failed', error);
  }
  // Not awaited: the caller gets control back while the source is still being sent.
  void queue.uploadRipSource({ id: taskId });
}

async function sliceAnew(ext: PrintingPrinter, folder: string): Promise<WorkDescription> {
  if (await hasSlices(filesOf(ext), folder)) await reslice(ext, folder);
  return ext.processing.getWorkDescData(folder);
}
