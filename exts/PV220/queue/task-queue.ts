import { failureRecord } from '@/common/failure-text';
import { succeeds } from '@/common/timing';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { isNotTaken } from '@/ext-framework/core/errors/order-failures';
import { StoredRecords } from '../../printer-core/stored-records';
import { cutLinesOf } from '../canvas/cut-lines';
import { AutoCutMode } from '../model/print-parameters';
import type { LiftHeightData } from '../motion/measured-height';
import type { PowerDownRecord } from './interrupted-job';
import { watchPlate } from './plate-watch';
import { PowerDownResume, type ResumePreparation, type ResumeStart } from './power-down-resume';
import type { PrintingPrinter } from './printing-parts';
import { repeatTask } from './repeat-task';
import { SourceTransfers } from './source-transfers';
import { isTaskId } from './task-folders';
import { terminalTaskStatuses } from './task-status';
import type { CreatedTask, UvTask } from './uv-task';

/** Values of a new task that replace those of the prepared job. */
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
  /** The folder of the task's source. */
  taskFilePath?: string;
}

const CREATE = 'phase:createTask';
/** The types of tasks whose source comes from this phone. */
const sentTypes = ['RIP_TRANSFERRING', 'RIP_DEVICE'];

interface TaskRequest extends DeviceRequest {
  data: { name: string; estimateTime: unknown };
}

interface CreateAnswer {
  id?: string | null;
  index?: number;
  code?: number;
  msg?: string;
}

const idOf = (answer?: CreateAnswer) => String(answer?.id ?? '');

/** The printer's queue, and the way of this phone's jobs into it. */
export class TaskQueue extends SourceTransfers {
  private readonly resume: PowerDownResume;
  /** The measured heights of prints on a roll, by task. They outlast a lost link and the end of the app. */
  private readonly rollHeights: StoredRecords<{ id: string; height: LiftHeightData }>;
  private isOrdering = false;
  private cleanupListenerUnsub: (() => void) | null = null;

  constructor(ext: PrintingPrinter) {
    super(ext);
    this.rollHeights = new StoredRecords(ext, 'rollHeights');
    this.resume = new PowerDownResume(ext, this);
  }

  /** A print is on its way. The printer begins as soon as it has all of it, even between other orders. */
  get isBringingPrint(): boolean {
    return this.isOrdering || this.ripSourceTransferringTasks.size > 0;
  }

  /** Never fails. */
  async createTask(type: string, insertFront = false, overrides: TaskOverrides = {}): Promise<CreatedTask> {
    const { ext, logger } = this;
    // Other work has begun since the checks, such as a cleaning.
    if (ext.runs.isUnderWay() || ext.firmware?.lock.isHeld) {
      return { code: -1, msg: ext.formatMsg('device.pv220.task_running_wait') };
    }
    const { taskFilePath, ...fields } = overrides;
    const data = { ...this.describePreparedJob(), ...fields, insertFront };
    logger.log(CREATE, 'step:createTask.params', { type, taskFilePath, ...data });
    const params = { type, clientId: ext.id, insertFront };
    this.isOrdering = true;
    const plate = watchPlate(ext);
    const answer = await this.orderTask({ data, params }).catch(
      (error): CreateAnswer => ({ code: -1, msg: failureRecord(error) }),
    );
    this.isOrdering = false;
    const taskId = idOf(answer);
    if (answer?.code === -1 || !taskId) {
      plate.end();
      logger.error(CREATE, 'step:apiFailed', answer?.msg ?? answer);
      const msg = ext.formatMsg('device.pv220.create_task_failed') || 'createTask failed';
      return { code: -1, msg };
    }
    this.prepareTask.add(taskId);
    // A printer that was restarted may give the new task the id of an old one.
    this.givenUp.forget(taskId);
    this.withdrawn.delete(taskId);
    if (sentTypes.includes(type)) {
      this.markRipSourceTransferring(taskId, true);
      this.owed.put({ id: taskId, owes: 'source', since: Date.now() });
    }
    if (taskFilePath) this.resumeSourceDirByTaskId.set(taskId, taskFilePath);
    logger.log(CREATE, 'step:apiOk', taskId, answer?.index);
    await this.updateTaskData();
    plate.end();
    if (plate.isTouched) this.touched.add(taskId);
    this.prepareTask.delete(taskId);
    this.keepHeight(taskId);
    if (!insertFront && data.processingMode !== 'ROLL_MATERIAL' && this.findTaskAhead(taskId)) {
      // Another phone has been faster since the checks, and this one would be printed on top of that.
      this.markRipSourceTransferring(taskId, false);
      await this.giveUp(taskId);
      return { code: -1, msg: ext.formatMsg('device.pv220.task_running_wait') };
    }
    return { code: 0, msg: 'success', taskId };
  }

  /**
   * Orders the task. If the answer gets lost, the printer may have made the task and would wait for its source for ever. So
   * the queue is searched for it.
   */
  private async orderTask(request: TaskRequest): Promise<CreateAnswer | undefined> {
    const { lostOrders } = this;
    // Otherwise the tasks of earlier orders without an answer could be taken for this one.
    if (!lostOrders.isEmpty) await this.readTasks();
    const { name, estimateTime } = request.data;
    const order = lostOrders.begin({ name, estimateTime, known: this.deviceProTasks.map(({ id }) => id) });
    try {
      const answer = await this.ext.apis!.createTask<CreateAnswer | undefined>(request);
      if (answer?.code !== -1 && !isTaskId(idOf(answer))) throw new Error('createTask: no task id');
      lostOrders.answered(order, idOf(answer));
      return answer;
    } catch (error) {
      const made = isNotTaken(error) ? undefined : await this.findMade(order);
      if (made || isNotTaken(error)) lostOrders.answered(order, made?.id);
      else {
        lostOrders.lose(order);
        this.readAgain();
      }
      if (made) return made;
      throw error;
    }
  }

  private async findMade(order: string): Promise<UvTask | undefined> {
    const isRead = await succeeds(this.readTasks());
    return isRead ? this.lostOrders.find(order, this.deviceProTasks) : undefined;
  }

  /**
   * Forgets the height after the order, as something else may lie in the printer by the next print. Only a roll stays, and
   * can't be measured while prints wait.
   */
  private keepHeight(id: string): void {
    const { deviceControl, currentModeData } = this.ext;
    const height = deviceControl.getLiftHeightData();
    if (currentModeData.mode !== 'ROLL_MATERIAL') deviceControl.clearLiftHeightData();
    else if (height) this.rollHeights.put({ id, height: height as LiftHeightData });
  }

  /**
   * To be called before the checks. Forgets the height of a roll that may have been changed since the last print. Under a
   * running print it can't have been changed.
   */
  async renewRollHeight(): Promise<void> {
    const { rollHeights, ext } = this;
    const { all: kept } = rollHeights;
    if (!kept.length) return;
    await this.updateTaskData();
    const known = ext.deviceControl.getLiftHeightData();
    // Under a paused print another roll may have been put in.
    const printing = this.deviceProTasks.find(({ status }) => status === 'PRINTING');
    const roll = kept.find(({ id }) => id === printing?.id);
    if (roll && !known && ext.currentModeData.mode === 'ROLL_MATERIAL') ext.height.known = roll.height;
    // The heights stay while a print of this phone is in the queue. After that the roll may have been changed, also for
    // another phone's print.
    if (this.deviceProTasks.some((task) => kept.some(({ id }) => id === task.id))) return;
    const isOld = kept.some(({ height }) => JSON.stringify(height) === JSON.stringify(known));
    if (isOld) ext.deviceControl.clearLiftHeightData();
    for (const { id } of kept) rollHeights.remove(id);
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
      // The open project is not the one of the interrupted job.
      ...(processing.resumePrnParamReady && { knifeCutPosition: [], ...this.resume.taskFields }),
    };
  }

  // What a task leaves behind on the phone.

  bindCleanupOnTerminalState(): void {
    this.cleanupListenerUnsub = this.ext.processManager.onStateChange(({ taskId, stage }) => {
      if (taskId && terminalTaskStatuses.includes(stage))
        this.remains.clear(taskId, `terminalState:${stage}`);
    });
  }

  protected onTaskEnded(taskId: string, stage?: MachineState): void {
    const { processManager } = this.ext;
    const { stage: shown } = processManager.getProcessingState();
    // The app was not connected when the task ended.
    const isMissed = shown === 'DISCONNECT' || shown === 'IDLE';
    const isTold = taskId === this.ext.endedTaskId;
    if (isMissed || taskId !== processManager.resolveTaskId()) processManager.ledger.forget(taskId);
    else if (stage && !isTold && this.getProcessingTask()) processManager.endTask(stage);
    this.remains.clear(taskId, 'leftQueue');
  }

  /** Cleans up after prints that have ended while the app was closed. Most do, as they take hours. */
  async cleanUpUnseen(): Promise<void> {
    const { ledger } = this.ext.processManager;
    await ledger.isRead;
    const own = new Set([...this.sources.all.map(({ id }) => id), ...ledger.localTaskIds]);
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
      // A task in the printer's history has surely ended.
      if (!this.findKnownTask(taskId)) this.endedUnseen.set(taskId, Date.now());
    }
    for (const taskId of ended) await this.remains.removePacked(taskId, 'endedUnseen');
    if (ended.length) await this.remains.removeSources(ended);
  }

  override dispose(): void {
    super.dispose();
    this.cleanupListenerUnsub?.();
    this.cleanupListenerUnsub = null;
  }

  // A job that a power loss has cut off.

  checkPowerDownResumeTask(): Promise<void> {
    return this.resume.check();
  }

  protected onNotSent(): void {
    void this.resume.checkPutOff();
  }

  prepareResume(): Promise<ResumePreparation> {
    return this.resume.prepare();
  }

  isResumeOffered(): Promise<boolean> {
    return this.resume.isOffered();
  }
  get isResuming(): boolean {
    return this.resume.isStarting;
  }
  startPowerDownResume(): Promise<ResumeStart> {
    return this.resume.start();
  }

  /** A new task at the front of the printer's queue, which goes on where the power loss has cut off the job. */
  createRepeatTask(record: PowerDownRecord, reslice = true): Promise<void> {
    return repeatTask(this.ext, record, reslice);
  }
}
