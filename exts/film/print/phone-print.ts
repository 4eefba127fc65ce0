import { failureText } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { sleep } from '@/common/timing';
import type { FilmPrinter } from '../film-printer';
import { type PrintTaskFiles, printTasksOf } from '../task-list/task-files';
import { PassTransfer } from './pass-transfer';
import { PhoneRip } from './phone-rip';
import type { PrintRuns } from './print-runs';
import { CANCELLED, failed, type RunResult } from './run-result';

const DETAIL_ATTEMPTS = 3;
const DETAIL_MS = 3000;

/**
 * Makes a print's data on the phone and sends them, file by file. The phone's raster image processor and the transfer run at
 * the same time, and every step first checks whether the task is still wanted.
 */
export class PhonePrint {
  readonly rip: PhoneRip;
  readonly transfer: PassTransfer;
  /** The results of the prints, by task. */
  private readonly results = new Map<string, Promise<RunResult>>();

  constructor(
    private readonly ext: FilmPrinter,
    private readonly runs: PrintRuns,
    private readonly logger: Logger,
  ) {
    this.rip = new PhoneRip(ext, runs, logger);
    this.transfer = new PassTransfer(ext, runs, logger);
  }

  /** Sends the data of a task that the printer asks for. It may ask before the phone has noted the task. */
  async serveTask(taskId: string): Promise<RunResult> {
    const { ext } = this;
    try {
      await this.waitForDetail(taskId);
    } catch {
      return this.startAutoPrint(undefined);
    }
    let files = ext.taskController.getTaskById(taskId);
    if (!files) {
      this.logger.log('==>excuteTask 获取task失败 调用getTaskDetail重新生成任务', taskId);
      files = printTasksOf(ext).createPVCustomTask();
      files.id = taskId;
      ext.taskController.setTaskById(taskId, files);
    }
    return this.startAutoPrint(files);
  }

  /** The printer may also ask again while it waits. */
  startAutoPrint(task?: PrintTaskFiles): Promise<RunResult> {
    if (!task) {
      this.logger.error('==> get_task_failed');
      return Promise.resolve(failed('get_task_failed'));
    }
    const running =
      this.results.get(task.id) ?? this.runTask(task).finally(() => this.results.delete(task.id));
    this.results.set(task.id, running);
    return running;
  }

  private async runTask(task: PrintTaskFiles): Promise<RunResult> {
    const { id } = task;
    this.runs.begin(id);
    try {
      await this.waitForDetail(id);
      const rip = await this.rip.startFileRIP(task);
      if (rip.code !== 0) {
        this.logger.error('==> RIP err res', rip);
        return rip;
      }
      const upload = await this.transfer.startUploadPD(task);
      if (upload.code !== 0) {
        this.runs.stop(id);
        this.logger.error('==> Upload err res', upload);
        return upload;
      }
      await this.ext.taskController.updadeTaskInfo(id, { transformProgress: 100 });
      return { code: 0, msg: `RIP & Upload success ${id}` };
    } catch (error) {
      if (!this.runs.stop(id)) return CANCELLED;
      // A file that the phone had made is gone, or can't be read.
      this.logger.error('==> print data', error);
      this.runs.cancel(id).catch((refusal) => this.logger.error('cancelPVProcessing', refusal));
      return failed(failureText(error));
    } finally {
      this.runs.end(id);
    }
  }

  /** The printer may ask before the new task is in the list. */
  private async waitForDetail(taskId: string): Promise<void> {
    for (let attempt = 1; !(await this.ext.taskController.getTaskDetail(taskId)); attempt++) {
      if (attempt === DETAIL_ATTEMPTS) throw new Error('TASK NOT FOUND');
      await sleep(DETAIL_MS);
    }
  }
}
