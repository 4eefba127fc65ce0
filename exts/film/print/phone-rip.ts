/*
 * Readies a task's folder, tells the printer that its data are coming, and has the phone generate
 * them while a second loop reports the progress. The start answers before the generation has
 * ended, so that the caller can send files while later ones are still being made. A failure after
 * that point can't reach the caller as a result, so it stops the run and cancels the task through
 * the shared runs.
 */
import { failureText } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { askTwice, hasPassed, sleep } from '@/common/timing';
import { listFolder } from '../../printer-core/folders';
import { filesOf } from '../../printer-core/phone';
import type { FilmPrinter } from '../film-printer';
import { PrintFile } from '../rip-files/file-names';
import { endKitWorks, isKitAt, isKitAtOthers, noteKitWork } from '../rip-files/kit-works';
import { isKitSuccess } from '../rip-files/print-process-utils';
import { shownPrintOf } from '../task-list/shown-print';
import type { PrintTaskFiles } from '../task-list/task-files';
import type { PrintRuns } from './print-runs';
import { CANCELLED, failed, type RunResult, SUCCESS } from './run-result';

const PROGRESS_MS = 2000;
/**
 * Ends only the looking, not the generation: with 2000 ms between looks, that is about 60 of them.
 */
const PROGRESS_LIMIT_MS = 120_000;
const RIP_START_MS = 3000;
const RIP_END_MS = 200;
const RIP_FAILED = 'Generate prn/prx failed';

/** The print data of a task lie in the folder of that task. */
const taskIdOf = (path: string) => /\/task\/([^/]+)/.exec(path)?.[1] ?? '';

type RippingPrinter = Pick<
  FilmPrinter,
  | 'apis'
  | 'clientId'
  | 'commonPath'
  | 'connected'
  | 'fileHelper'
  | 'processUtils'
  | 'reactiveData'
  | 'updateReactiveData'
  | 'zqm'
>;

/** The phone's raster image processor at work on a task. */
export class PhoneRip {
  constructor(
    private readonly ext: RippingPrinter,
    private readonly runs: PrintRuns,
    private readonly logger: Logger,
  ) {}

  /**
   * Success means that the generation is under way, not that the data are complete.
   */
  async startFileRIP(task: PrintTaskFiles): Promise<RunResult> {
    const { ext } = this;
    const { id: taskId, gcodeRootPath, prnPath, prnParamPath } = task;
    await this.clearLeft(task);
    if (ext.connected) await ext.processUtils.renewCalibrationPath(prnParamPath);
    // The steps above take time, and the task may have been stopped meanwhile.
    if (this.runs.isStopped(taskId)) return CANCELLED;
    if (!ext.connected) {
      this.runs.stop(taskId);
      return failed('设备未连接');
    }
    try {
      await askTwice(() => ext.apis!.startRIP({ params: { taskId, clientId: ext.clientId } }));
    } catch (error) {
      this.logger.error('startRIP', error);
      return failed('startRip error');
    }
    const shown = shownPrintOf(ext);
    if (shown.id === taskId && shown.currentStatus === 'CANCEL_PROCESS') return CANCELLED;
    // Not awaited, as the transfer runs alongside. Failures arrive as a code, not as a rejection.
    void this.generatePrnOrPd('prx', prnPath, gcodeRootPath).then(({ code }) => {
      if (code !== 0) this.giveUp(taskId);
    });
    await sleep(RIP_START_MS);
    return SUCCESS;
  }

  /**
   * If the app ended while the phone made the data, the printer asks for them again. Old files must go first: if the last
   * pass was among them, the print would end with others missing.
   */
  private async clearLeft({ id, gcodeRootPath }: PrintTaskFiles): Promise<void> {
    const { ext } = this;
    const isOfKit = (path: string) => path.endsWith('.pd') || path.endsWith(PrintFile.PROGRESS);
    const list = async () => (await listFolder(ext, gcodeRootPath.replace(/\/+$/, ''))).filter(isOfKit);
    // If the kit is already at this task, the files are fresh and must stay.
    if (isKitAt(id) || !(await list()).length) return;
    // Ending the works would also hit those of other tasks.
    if (!isKitAtOthers(id)) await endKitWorks(ext);
    // Listed anew, because files may have been added until the work ended.
    for (const path of await list()) await filesOf(ext).removeSync(path);
  }

  private giveUp(taskId: string): void {
    // A run that can't be stopped any more needs no second cancel.
    if (!this.runs.stop(taskId)) return;
    this.runs.cancel(taskId).catch((error) => this.logger.error('cancelPVProcessing', error));
  }

  async generatePrnOrPd(
    _kind: string,
    outputPath: string,
    inputPath = this.ext.commonPath,
  ): Promise<RunResult> {
    const files = filesOf(this.ext);
    const folder = inputPath.replace(/\/+$/, '');
    const progressPath = `${folder}/${PrintFile.PROGRESS}`;
    let isOver = false;
    try {
      // An old file that says 100 would end the progress loop at its first look.
      if (await files.exists(progressPath)) await files.removeSync(progressPath);
      void this.executeWithInterval(async () => isOver || this.getRIPPercent(progressPath), PROGRESS_MS);
      const work = { inputPath: folder, prnConfigName: PrintFile.PARAMS, outputPath };
      // A folder like a/task/42/gcode belongs to task 42. Without a run for it there is no signal,
      // and the generation goes ahead.
      const signal = this.runs.signalOf(taskIdOf(folder));
      // The user may cancel while the phone still ends another print.
      const generate = async () =>
        signal?.aborted ? CANCELLED : this.ext.processUtils.generatePrnSync(work);
      const answer = await noteKitWork({ taskId: taskIdOf(folder) }, generate);
      // The answer itself is thrown, so that its msg can become the text of the failure below.
      if (!isKitSuccess(answer)) throw answer || new Error(RIP_FAILED);
      this.logger.log('Generate prn/pd success');
      await sleep(RIP_END_MS);
      return SUCCESS;
    } catch (error) {
      this.logger.error(RIP_FAILED, error);
      return failed((error as { msg?: string } | undefined)?.msg ?? (failureText(error) || RIP_FAILED));
    } finally {
      // Also after a failure, or the loop would go on until its limit.
      isOver = true;
    }
  }

  /** Answers whether to stop looking. */
  async getRIPPercent(path: string): Promise<boolean> {
    const files = filesOf(this.ext);
    if (this.runs.isStopped(taskIdOf(path))) return true;
    if (!(await files.exists(path))) return false;
    const percent = Number(await files.read2String(path));
    this.ext.updateReactiveData('exportPrnPercent', percent);
    // 57 keeps the loop going, 100 ends it. Text that is no number gives NaN, which also keeps it
    // going.
    return percent >= 100;
  }

  async executeWithInterval(
    check: () => Promise<boolean>,
    intervalMs = 1000,
    limitMs = PROGRESS_LIMIT_MS,
  ): Promise<void> {
    const start = Date.now();
    // A failed look counts as not finished and is repeated after the pause.
    while (!hasPassed(limitMs, start) && !(await check().catch(() => false))) await sleep(intervalMs);
  }
}
