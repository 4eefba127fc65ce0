import { failureRecord } from '@/common/failure-text';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { isNotTaken } from '@/ext-framework/processing/delivery/job-requests';
import { filesOf } from '../../printer-core/phone';
import { cutLinesOf } from '../canvas/cut-lines';
import { AutoCutMode } from '../model/print-parameters';
import type { PowerDownRecord } from './interrupted-job';
import { forgetSource, ownSources } from './own-sources';
import { PowerDownResume, type ResumePreparation, type ResumeStart } from './power-down-resume';
import type { PrintingPrinter } from './printing-parts';
import { repeatTask } from './repeat-task';
import { SourceTransfers } from './source-transfers';
import { taskFolder } from './task-folders';
import { terminalTaskStatuses } from './task-status';
import type { CreatedTask, UvTask } from './uv-task';

/** What a new task is told in place of what is known of the prepared job. */
export interface TaskOverrides {
  name?: string;
  totalPrintPass?: number;
  estimateTime?: number;
  pdFileNum?: number;
  totalPdFileSize?: number;
  printNum?: number;
  processingMode?: string;
  autoCutMode?: string;
  knifeCutPosition?: number[];
  headType?: number;
  /** Where its source lies. */
  taskFilePath?: string;
}

const CREATE = 'phase:createTask';
/** Their source comes from this phone. */
const sentTypes = ['RIP_TRANSFERRING', 'RIP_DEVICE'];

interface CreateAnswer {
  id?: string;
  index?: number;
  code?: number;
  msg?: string;
}

/** The printer's queue, and the way of this phone's jobs into it. */
export class TaskQueue extends SourceTransfers {
  private readonly resume: PowerDownResume;
  private readonly cleanedRipTaskIds = new Set<string>();
  /** The printer may still ask for them. */
  private readonly keptSources = new Set<string>();
  private rollHeight?: string;
  private cleanupListenerUnsub: (() => void) | null = null;

  constructor(ext: PrintingPrinter) {
    super(ext);
    this.resume = new PowerDownResume(ext, this);
  }

  /** Never fails. */
  async createTask(type: string, insertFront = false, overrides: TaskOverrides = {}): Promise<CreatedTask> {
    const { ext, logger } = this;
    ext
      .apis!.clearPowerDownInfo()
      .catch((error) => logger.warn(CREATE, 'step:clearPowerDownInfo.failed', failureRecord(error)));
    const { taskFilePath, ...fields } = overrides;
    const data = { ...this.describePreparedJob(), ...fields, insertFront };
    logger.log(CREATE, 'step:createTask.params', { type, taskFilePath, ...data });
    const known = this.deviceProTasks.map(({ id }) => id);
    const answer = await ext
      .apis!.createTask<CreateAnswer | undefined>({ data, params: { type, clientId: ext.id, insertFront } })
      .catch(async (error) => {
        const made = isNotTaken(error) ? undefined : await this.findMade(data, known);
        return made ?? ({ code: -1, msg: failureRecord(error) } as CreateAnswer);
      });
    const taskId = answer?.id === undefined ? '' : String(answer.id);
    if (answer?.code === -1 || !taskId) {
      logger.error(CREATE, 'step:apiFailed', answer?.msg ?? answer);
      const msg = ext.formatMsg('device.pv220.create_task_failed') || 'createTask failed';
      return { code: -1, msg };
    }
    this.prepareTask.add(taskId);
    if (sentTypes.includes(type)) this.markRipSourceTransferring(taskId, true);
    if (taskFilePath) this.resumeSourceDirByTaskId.set(taskId, taskFilePath);
    logger.log(CREATE, 'step:apiOk', taskId, answer?.index);
    ext.processManager.registerLocalTaskId(taskId);
    await this.updateTaskData();
    this.prepareTask.delete(taskId);
    this.keepHeight();
    if (!taskFilePath) for (const id of [...this.keptSources]) void this.cleanResumeSourceDir(id);
    return { code: 0, msg: 'success', taskId };
  }

  /** An answer may get lost when the printer has made the task already, which would wait for its source for ever. */
  private async findMade(
    { name, estimateTime }: { name: string; estimateTime?: unknown },
    known: readonly string[],
  ): Promise<CreateAnswer | undefined> {
    const isIt = (task: UvTask) =>
      task.status === 'TRANSFERRING' &&
      !known.includes(task.id) &&
      !this.ext.processManager.isOwnTask(task.id) &&
      task.name === name &&
      task.estimateTime === estimateTime;
    try {
      await this.readTasks();
    } catch {
      this.giveUpUnconfirmed(isIt);
      return undefined;
    }
    return this.deviceProTasks.find(isIt);
  }

  /** By the next print another thing may lie there. Only a roll stays while prints wait, and can't be measured then. */
  private keepHeight(): void {
    const { deviceControl, currentModeData } = this.ext;
    if (currentModeData.mode !== 'ROLL_MATERIAL') deviceControl.clearLiftHeightData();
    else this.rollHeight = JSON.stringify(deviceControl.getLiftHeightData());
  }

  /** Belongs ahead of the checks: the roll may have been changed since the last print. */
  async forgetRollHeight(): Promise<void> {
    if (!this.rollHeight) return;
    await this.updateTaskData();
    const { deviceControl } = this.ext;
    if (this.deviceProTasks.length > 0) return;
    if (this.rollHeight === JSON.stringify(deviceControl.getLiftHeightData()))
      deviceControl.clearLiftHeightData();
    this.rollHeight = undefined;
  }

  private describePreparedJob() {
    const { appContext, reactiveData, currentModeData, processing } = this.ext;
    const info = (reactiveData.printInfo ?? {}) as Record<string, unknown>;
    const { frameNum, mode, autoCutMode, highSpeedPrint } = currentModeData;
    return {
      name: appContext.projectName ?? '',
      totalPrintPass: info.totalPdFileNum ?? 0,
      estimateTime: info.estimateTime ?? 0,
      printNum: frameNum ?? 1,
      processingMode: mode ?? '',
      pdFileNum: info.totalPdFileNum ?? 0,
      totalPdFileSize: info.totalPdFileSize ?? 0,
      autoCutMode: autoCutMode ?? AutoCutMode.TASK,
      knifeCutPosition:
        autoCutMode === AutoCutMode.CUSTOM ? cutLinesOf(currentModeData).sort((a, b) => a - b) : [],
      headType: info.headType ?? 0,
      highSpeedPrint: highSpeedPrint ?? false,
      // The project that is open now is another one.
      ...(processing.resumePrnParamReady && { knifeCutPosition: [], ...this.resume.taskFields }),
    };
  }

  // What a task leaves behind on the phone.

  bindCleanupOnTerminalState(): void {
    this.cleanupListenerUnsub = this.ext.processManager.onStateChange(({ taskId, stage }) => {
      if (taskId && terminalTaskStatuses.includes(stage)) this.cleanUp(taskId, `terminalState:${stage}`);
    });
  }

  private cleanUp(taskId: string, reason: string): void {
    if (this.cleanedRipTaskIds.has(taskId)) return;
    this.cleanedRipTaskIds.add(taskId);
    void this.cleanRipWorkDir(taskId, reason);
    void this.cleanResumeSourceDir(taskId);
  }

  protected onTaskEnded(taskId: string, stage?: MachineState): void {
    const { processManager } = this.ext;
    const { stage: shown } = processManager.getProcessingState();
    // Nobody was there to hear of its end.
    const isMissed = shown === 'DISCONNECT' || shown === 'IDLE';
    if (isMissed || taskId !== processManager.activeTaskId) processManager.ledger.forget(taskId);
    else if (stage && this.getProcessingTask()) processManager.endTask(stage);
    this.cleanUp(taskId, 'leftQueue');
  }

  protected async cleanRipWorkDir(taskId: string, reason: string): Promise<void> {
    await this.remove('task', taskId, reason);
  }

  /** A job that a power loss has cut off is made of it once more. */
  private async cleanResumeSourceDir(...taskIds: string[]): Promise<void> {
    for (const taskId of taskIds) this.keptSources.add(taskId);
    let interrupted: PowerDownRecord | undefined;
    try {
      interrupted = await this.ext.apis!.powerDownInfo<PowerDownRecord | undefined>();
    } catch {
      return;
    }
    for (const taskId of taskIds) {
      if (interrupted?.id === taskId) continue;
      this.keptSources.delete(taskId);
      this.resumeSourceDirByTaskId.delete(taskId);
      if (await this.remove('resume', taskId, 'cleanResumeSourceDir')) forgetSource(this.ext, taskId);
    }
  }

  /** Prints take hours: most end while the app is closed. */
  async cleanUpUnseen(): Promise<void> {
    const { ledger } = this.ext.processManager;
    await ledger.isRead;
    const own = new Set([...ownSources(this.ext), ...ledger.localTaskIds]);
    if (!own.size) return;
    try {
      await this.readTasks();
    } catch {
      return;
    }
    const isThere = (taskId: string) =>
      this.isRipSourceTransferring(taskId) || this.deviceProTasks.some(({ id }) => id === taskId);
    const ended = [...own].filter((taskId) => !isThere(taskId));
    for (const taskId of ended) {
      ledger.forget(taskId);
      await this.cleanRipWorkDir(taskId, 'endedUnseen');
    }
    if (ended.length) await this.cleanResumeSourceDir(...ended);
  }

  /** Answers whether it is gone. */
  private async remove(kind: 'task' | 'resume', taskId: string, reason: string): Promise<boolean> {
    try {
      const files = filesOf(this.ext);
      const folder = taskFolder(this.ext, kind, taskId);
      if (await files.exists(folder)) await files.removeSync(folder);
      this.logger.log('phase:cleanUp', 'step:done', { kind, taskId, reason });
      return true;
    } catch (error) {
      this.logger.warn('phase:cleanUp', 'step:failed', { kind, taskId, reason }, failureRecord(error));
      return false;
    }
  }

  override dispose(): void {
    super.dispose();
    this.cleanupListenerUnsub?.();
    this.cleanupListenerUnsub = null;
    this.cleanedRipTaskIds.clear();
  }

  // A job that a power loss has cut off.

  checkPowerDownResumeTask(): Promise<void> {
    return this.resume.check();
  }

  prepareResume(): Promise<ResumePreparation> {
    return this.resume.prepare();
  }

  startPowerDownResume(): Promise<ResumeStart> {
    return this.resume.start();
  }

  /** A new task at the front of the printer's queue, which goes on where the power loss has cut off the job. */
  createRepeatTask(record: PowerDownRecord, reslice = true): Promise<void> {
    return repeatTask(this.ext, record, reslice);
  }
}
