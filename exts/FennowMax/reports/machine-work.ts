import { failureText } from '@/common/failure-text';
import { singleFlight, sleep } from '@/common/timing';
import { jobStages } from '@/ext-framework/contract/job-stages';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import { answerByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import type { PartExt } from '../device/fennow-max-ext';
import { isFrame, type RunningState, reportStateMap, toMachineState } from '../states';

/** For less time than this, a machine may report that it is idle between the steps of a job. */
const MODE_DELAY_MS = 2500;

/** The machine's state, as it reports it or answers when it is asked. */
export class MachineWork {
  /** The task that the machine has last reported to be at work. */
  reportedTaskId = '';
  private lastTaskId = '';
  /** The task that the machine named when it was asked without having a job. While it frames, it may report that again. */
  formerTaskId?: string;
  /** The machine is running a frame. */
  isWalkBorder = false;
  /** The next end that the machine reports is the result of a cancel. */
  isStopRequested = false;
  /** The job was cancelled since the last upload. */
  hasCancelProcess = false;
  /** The machine's mode contradicts the reports of its work. */
  private isModeOdd = false;

  constructor(
    private readonly ext: PartExt<
      | 'config'
      | 'connected'
      | 'connector'
      | 'data'
      | 'delivery'
      | 'executeCmdResolveMap'
      | 'processing'
      | 'runs'
      | 'steps'
      | 'updateUsedDevice'
      | 'walkBorder'
    >,
  ) {}

  /** If the machine doesn't answer, its last report counts. */
  async getCurrentStatus(): Promise<MachineState | undefined> {
    const { ext } = this;
    try {
      return (await this.askState()).currentStatus;
    } catch (error) {
      ext.logError('getCurrentStatus', failureText(error));
      return ext.deviceInfo.currentStatus as MachineState | undefined;
    }
  }

  async askState(): Promise<{ currentStatus?: MachineState; isFrame: boolean }> {
    const status = await answerByEveryRoad<RunningState>(this.ext, 'getStatus');
    if (!status.curMode?.mode) throw new Error('the machine does not tell what it is at');
    this.noteMode(status.curMode.mode);
    return { currentStatus: toMachineState(status), isFrame: isFrame(status) };
  }

  private noteMode(mode: string): void {
    this.ext.data = { isUpdateFirmware: mode === 'P_UPGRADE' };
  }

  updateCurrentStatus(currentStatus: MachineState | undefined): void {
    this.ext.updateUsedDevice({ currentStatus });
  }

  /**
   * While the machine works, or when it names no mode, only the task is taken from here: the state comes with other reports.
   */
  updateModeChange({ mode = '', taskId }: { mode?: string; taskId?: string } = {}): void {
    const { isAtJob } = this;
    if (mode) this.isModeOdd = isAtJob !== (mode === 'Work');
    if (this.isModeOdd) void this.checkMode();
    const isIdle = reportStateMap[mode] === 'IDLE';
    if (isAtJob && isIdle) return;
    this.takeTask(isIdle ? '' : taskId);
    if (!mode || mode === 'Work') {
      this.ext.updateDeviceInfo({ taskId });
      return;
    }
    this.noteMode(mode);
    this.ext.updateDeviceInfo({ taskId, currentStatus: reportStateMap[mode] });
  }

  private get isAtJob(): boolean {
    return jobStages.includes(this.ext.deviceInfo.currentStatus ?? '');
  }

  /** Asks for the state when the mode contradicts it: a running job must not be shown as ended, nor an ended one stay. */
  private readonly checkMode = singleFlight(async () => {
    const { ext } = this;
    while (this.isModeOdd) {
      await sleep(MODE_DELAY_MS);
      // The next connection asks by itself.
      if (!this.isModeOdd || !ext.connected) return;
      this.isModeOdd = false;
      await ext.processing.readState().catch((error) => {
        this.isModeOdd = true;
        ext.logError('checkMode', failureText(error));
      });
    }
  });

  /** For reports. Unlike the machine's answers, they don't tell a frame from a job. */
  takeTask(taskId = ''): void {
    this.noteTask(this.ext.delivery.isOfFrame(taskId, this.formerTaskId) ? '' : taskId);
  }

  noteTask(taskId: unknown): void {
    this.reportedTaskId = typeof taskId === 'string' ? taskId.trim() : '';
    if (!this.reportedTaskId || this.reportedTaskId === this.lastTaskId) return;
    this.lastTaskId = this.reportedTaskId;
    // The stop was meant for the task before.
    this.isStopRequested = false;
  }

  /** Follows every report of the machine's work. Without a process manager, a job is only known by the machine's state. */
  handleProcessingStatusChange(type: string): void {
    const { ext } = this;
    let state = reportStateMap[type];
    // Newer firmware reports the end of each round, not of the frame: a stop may still be on its way.
    if (state === 'FINISH_PROCESS' && ext.delivery.frames.isAtWork && ext.walkBorder.checkVersion()) return;
    if (state === 'BEFORE_START') this.isStopRequested = false;
    // The marks of a calibration have begun, so whatever waits from now on is another job.
    if (state === 'START_PROCESS') ext.runs.forget('calibrationMarks');
    if (state === 'CANCEL_PROCESS') {
      this.hasCancelProcess = true;
      this.isStopRequested = true;
    }
    if (state === 'CANCEL_PROCESS' || state === 'FINISH_PROCESS') this.noteTask('');
    // If a frame could not be stopped, its sheet stays open until the machine reports the end.
    if (state === 'CANCEL_PROCESS') this.leaveFrame();
    if (state === 'FINISH_PROCESS' && this.isStopRequested) {
      this.isStopRequested = false;
      ext.updateReactiveData('walkBorder.visible', false);
      if (this.isWalkBorder) {
        this.endFrame();
        return;
      }
      state = 'CANCEL_PROCESS';
    }
    if (state === 'FINISH_PROCESS') this.onWorkFinished();
    if (!state) return;
    this.isModeOdd = false;
    this.updateCurrentStatus(state);
    ext.updateReactiveData('processing.stepId', state);
    ext.executeCmdResolveMap(state);
  }

  private endFrame(): void {
    this.isWalkBorder = false;
    this.ext.walkBorder
      .confirmEnd()
      .catch((error) => this.ext.logError('the frame goes on', failureText(error)));
  }

  private onWorkFinished(): void {
    const { ext } = this;
    if (!this.isWalkBorder) {
      ext.steps.updateTaskFinish();
      ext.logInfo('work finished', ext.deviceInfo.taskId);
      return;
    }
    const { walkBorder } = ext;
    // No further round follows if the link was lost meanwhile, or only the cloud is left: through it, the end of a round may
    // be reported minutes late.
    if (!walkBorder.walkBorderGcode || isCloudOnlyLink(ext)) {
      this.leaveFrame();
      return;
    }
    // Older firmware frames only one round at a time, so it gets the next one.
    walkBorder.repeat().catch((error) => {
      this.leaveFrame();
      ext.logError('the frame is not repeated', failureText(error));
    });
  }

  /** The running frame belongs to this app. */
  takeUpFrame(): void {
    this.isWalkBorder = true;
    this.isStopRequested = false;
    this.ext.updateReactiveData('walkBorder.visible', true);
  }

  /** No further round follows, whatever ends next. */
  leaveFrame(): void {
    this.isWalkBorder = false;
    this.ext.walkBorder.walkBorderGcode = '';
    this.ext.updateReactiveData('walkBorder.visible', false);
  }
}
