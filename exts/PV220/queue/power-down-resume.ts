import { failureText } from '@/common/failure-text';
import { askAgainIfEmpty, askPatiently, singleFlight } from '@/common/timing';
import { writeWhole } from '@/common/whole-file';
import { nameOf } from '@/ext-framework/core/messages/device-alarm';
import { isOtherCurrent } from '@/ext-framework/core/state/current-machine';
import { drawApart } from '../../printer-core/draw-apart';
import { filesOf, type PrinterFiles } from '../../printer-core/phone';
import { headTypeOf } from '../checks/checked-printer';
import { START_CODE_HEAD_TEMP_LOW } from '../checks/precheck-failure';
import { wakeDeviceIfSleeping } from '../checks/sleeping';
import { uvFiles } from '../model/files';
import { claimPreparedJob, isPreparedForAnother } from '../process/prepared-for';
import {
  fieldsOf,
  hasParameters,
  type PowerDownRecord,
  takeUpJob,
  writeContinuation,
} from './interrupted-job';
import type { PrintingPrinter } from './printing-parts';
import { traceResume } from './resume-trace';
import { CANCELLED } from './source-transfers';
import { watchForLapse } from './start-obstacles';
import { taskFolder } from './task-folders';
import type { TaskOverrides, TaskQueue } from './task-queue';
import type { UvTask } from './uv-task';

export interface ResumePreparation {
  success: boolean;
  reason: string;
}

export interface ResumeStart {
  started: boolean;
  reason: string;
  taskId: string;
}

const NOT_STARTED: ResumeStart = { started: false, reason: '', taskId: '' };

/** Offers a job that was interrupted by a power loss, and prints the rest of it. */
export class PowerDownResume {
  /** What the new task takes over from the old one. */
  taskFields: TaskOverrides = {};
  /** Also true while the printer is being asked whether the job can go on. */
  isStarting = false;
  private notifiedResumeId: string | null = null;
  private pendingPowerDownInfo: PowerDownRecord | null = null;
  /** The job on the page where the user decides. By now, another job may have been interrupted. */
  private shown?: PowerDownRecord;
  /** The last check has put the offer off, as a print was on its way. */
  private isPutOff = false;

  constructor(
    private readonly ext: PrintingPrinter,
    private readonly queue: TaskQueue,
  ) {}

  private sourceOf({ id = '' }: PowerDownRecord): string {
    return taskFolder(this.ext, 'resume', id);
  }

  /** Asks again if the answer is empty: with the next print, the printer forgets a job that was not offered. */
  private ask(): Promise<PowerDownRecord | undefined> {
    return askAgainIfEmpty(() => this.ext.apis!.powerDownInfo<PowerDownRecord | undefined>());
  }

  private async findTask(id: string | undefined): Promise<UvTask | undefined> {
    await this.queue.updateTaskData();
    // The answer may have got lost, so the queue is read once more.
    if (!this.queue.findKnownTask(id)) await this.queue.updateTaskData();
    return this.queue.findKnownTask(id);
  }

  /** Tells the native screens once of each job that can go on here. Connecting and opening call it at the same time. */
  readonly check = singleFlight(async (): Promise<void> => {
    const { ext } = this;
    const trace = traceResume(ext, 'phase:checkResume');
    trace('step:enter', { instanceId: ext.instanceId, active: ext.appContext.instanceId });
    if (isOtherCurrent(ext)) return trace('step:skip', 'reason:otherActiveInstance');
    // A printer that has only just got its power back may refuse at first, and nobody asks again before the next connection.
    const asked = askPatiently(
      () => this.ask(),
      () => !ext.isDeviceDisconnected(),
    );
    const record = await asked.catch((error) => trace('step:powerDownInfo.apiError', error));
    trace('step:powerDownInfo.result', record);
    if (!record?.id) return trace('step:skip', 'reason:noPowerDownInfo');
    if (record.id === this.notifiedResumeId) return trace('step:skip', 'reason:alreadyNotified');
    const task = await this.findResumable(record, trace);
    if (!task) return;
    // The user may have left the printer meanwhile. When he is back, it is asked again.
    if (isOtherCurrent(ext) || ext.isDeviceDisconnected()) return trace('step:skip', 'reason:left');
    // The print on its way may be this very job.
    this.isPutOff = this.queue.isBringingPrint;
    if (this.isPutOff) return trace('step:skip', 'reason:printOnItsWay');
    this.pendingPowerDownInfo = record;
    this.notifiedResumeId = record.id;
    trace('step:notifyNative', record);
    this.offer(record, task);
  });

  private async findResumable(
    record: PowerDownRecord,
    trace: ReturnType<typeof traceResume>,
  ): Promise<UvTask | undefined> {
    try {
      const isHere = await hasParameters(this.ext, this.sourceOf(record));
      if (!isHere) return trace('step:skip', 'reason:resumeSourceNotLocal');
    } catch (error) {
      return trace('step:skip', error);
    }
    const task = await this.findTask(record.id);
    trace('step:matchTask', { id: record.id, matched: Boolean(task), processingMode: task?.processingMode });
    if (!task) return trace('step:skip', 'reason:taskNotInQueue');
    if (task.processingMode !== 'ROTATE_ATTACHMENT') return task;
    return trace('step:skip', 'reason:rotateAttachment');
  }

  /** To be called when a print has not reached the printer: the job whose offer was put off for it can still go on. */
  async checkPutOff(): Promise<void> {
    if (this.isPutOff) await this.check();
  }

  /** Whether the user is asked if the job is to go on: now, or when he turns to this printer. */
  async isOffered(): Promise<boolean> {
    const record = await this.ask().catch(() => undefined);
    if (!record?.id) return false;
    return (await this.findResumable(record, traceResume(this.ext, 'phase:isOffered'))) !== undefined;
  }

  private offer(record: PowerDownRecord, task: UvTask): void {
    const { ext } = this;
    ext.emitExtMsg('ext:powerDown:resume', {
      ...nameOf(ext),
      deviceCode: ext.id,
      taskId: record.id!,
      taskName: String(task.name ?? ''),
      isRollMaterial: task.processingMode === 'ROLL_MATERIAL',
      powerDownPass: record.powerDownPass ?? 0,
      powerDownFinishDotCurPass: record.powerDownFinishDotCurPass ?? 0,
    });
  }

  /** Puts the files of the interrupted job in place of the prepared ones. */
  private async restore(record: PowerDownRecord, ordered: AbortSignal): Promise<void> {
    const { ext } = this;
    const { processing, previewPath } = ext;
    const files = filesOf(ext);
    const trace = traceResume(ext, 'phase:prepareResumeSource');
    const source = this.sourceOf(record);
    const task = await this.findTask(record.id);
    processing.resumePrnParamReady = false;
    claimPreparedJob(ext, 'interrupted');
    // What is left of another design would be sent, too. Some phones can't move files into a missing folder.
    await files.emptyDirSync(previewPath).catch(() => files.removeSync(previewPath));
    await drawApart(ext, previewPath, async (folder) => {
      await writeWhole(files, folder, () => files.copy(source, folder));
      trace('step:restoreSnapshot', { source, folder });
      if (await hasSlices(files, folder)) {
        trace('step:reslice.invoke');
        await reslice(ext, folder, ordered);
        trace('step:reslice.done');
      }
      return folder;
    });
    const { powerDownPass: continuePassNumber, powerDownFinishDotCurPass } = record;
    const place = { continuePassNumber, powerDownFinishDotCurPass };
    takeUpJob(ext, await writeContinuation(files, previewPath, { ...place, onlyWorkDes: true }), task);
    this.taskFields = task ? fieldsOf(task) : {};
    trace('step:regenWorkDes.invoke', place);
    processing.updatePrintInfo();
    await processing.updateEstimatedTime(ordered);
    trace('step:regenWorkDes.done', ext.reactiveData.printInfo);
    await writeContinuation(files, previewPath, { onlyWorkDes: false });
    processing.resumePrnParamReady = true;
  }

  async prepare(): Promise<ResumePreparation> {
    const { processing, orders } = this.ext;
    const ordered = orders.beginProgram('job');
    const trace = traceResume(this.ext, 'phase:prepareResume');
    const abort = (reason: string, detail: unknown) => {
      trace('step:abort', detail);
      return { success: false, reason };
    };
    try {
      const record = this.pendingPowerDownInfo ?? (await this.ask().catch(() => undefined));
      trace('step:enter', record);
      if (!record?.id) return abort('no power down info', 'reason:noPowerDownInfo');
      const source = this.sourceOf(record);
      if (!(await hasParameters(this.ext, source))) return abort('resume source missing', { source });
      this.shown = record;
      await processing.runExclusive('resume', async () => {
        await this.restore(record, ordered);
        if (ordered.aborted) processing.resumePrnParamReady = false;
      });
      ordered.throwIfAborted();
      return { success: true, reason: '' };
    } catch (error) {
      this.notifiedResumeId = null;
      trace('step:error', error);
      return { success: false, reason: failureText(error) };
    }
  }

  /** Asks the printer first, as the job may have been continued from another phone by now. */
  readonly start = singleFlight(async (): Promise<ResumeStart> => {
    const { ext } = this;
    const { processing } = ext;
    const trace = traceResume(ext, 'phase:startPowerDownResume');
    const abort = (detail: unknown, reason = '') => {
      trace('step:abort', detail);
      return { ...NOT_STARTED, reason };
    };
    const ordered = ext.orders.begin('job');
    const { stops } = ext.deviceControl;
    const watch = watchForLapse(ext);
    this.isStarting = true;
    try {
      // The user may come back long after the power, when the printer is asleep.
      await wakeDeviceIfSleeping(ext, { shouldAbort: () => ordered.aborted });
      // If the user has gone back to a design since, he no longer looks at that page.
      const shown = isPreparedForAnother(ext, 'interrupted') ? undefined : this.shown;
      const offered = shown ?? this.pendingPowerDownInfo;
      const record = await this.ask();
      if (!record?.id || (offered && offered.id !== record.id)) {
        this.forget();
        return abort('reason:noPowerDownInfo');
      }
      const obstacle = await this.findObstacle(record);
      if (obstacle) return abort(obstacle.detail, obstacle.reason);
      if (ordered.aborted) return { ...NOT_STARTED, reason: CANCELLED.msg };
      const lapse = watch.find();
      if (lapse) return { ...NOT_STARTED, reason: ext.formatMsg(lapse) };
      const result = await ext.processManager.startPrepared(async () => {
        if (!processing.resumePrnParamReady) await this.restore(record, ordered);
      });
      this.forget();
      const { code, msg, taskId } = result;
      if (code === 0) this.shown = undefined;
      // The heads have cooled down without power, and the native screens offer to warm them up only before a new print. If
      // the user has left meanwhile, they stay cold, as nobody would cool them again.
      if (code === START_CODE_HEAD_TEMP_LOW && stops === ext.deviceControl.stops) {
        await ext.deviceControl.startHeating(headTypeOf(ext)).catch((error) => trace('step:heat', error));
      }
      trace(code === 0 ? 'step:startTask.ok' : 'step:startTask.failed', result);
      return code === 0
        ? { started: true, reason: '', taskId: taskId ?? '' }
        : { ...NOT_STARTED, reason: msg };
    } catch (error) {
      trace('step:error', error);
      return NOT_STARTED;
    } finally {
      watch.end();
      this.isStarting = false;
      processing.resumePrnParamReady = false;
      // If the job doesn't go on, the user is asked again.
      this.notifiedResumeId = null;
    }
  });

  /** What keeps the job from going on. The answer has a reason if the user has not been told yet. */
  private async findObstacle(
    record: PowerDownRecord,
  ): Promise<{ detail: string; reason?: string } | undefined> {
    const { ext } = this;
    // The print on its way may be this very job: until the printer has all of it, it still reports the power loss.
    if (this.queue.isBringingPrint) {
      return { detail: 'reason:printOnItsWay', reason: ext.formatMsg('device.pv220.task_running_wait') };
    }
    if (!ext.isDeviceAvailable({ action: 'print' })) return { detail: 'reason:deviceNotAvailable' };
    const isHere = await hasParameters(ext, this.sourceOf(record));
    return isHere ? undefined : { detail: 'reason:resumeSourceMissing' };
  }

  private forget(): void {
    this.pendingPowerDownInfo = null;
    this.notifiedResumeId = null;
  }
}

export const hasSlices = (files: PrinterFiles, folder: string): Promise<boolean> =>
  files.exists(`${folder}/${uvFiles.sliceParam}`);

/** Slices a job again, as its stored copy has no layers, which are large. */
export async function reslice(
  { processing }: PrintingPrinter,
  folder: string,
  ordered?: AbortSignal,
): Promise<void> {
  const { code = 0, msg } = await processing.getSlicePicture(folder, ordered);
  if (code !== 0) throw new Error(`resume reslice failed: ${msg || 'unknown'}`);
}
