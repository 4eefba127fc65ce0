import { failureText } from '@/common/failure-text';
import { singleFlight, sleep } from '@/common/timing';
import { jobStages } from '@/ext-framework/contract/job-stages';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import { answerByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import type { PartExt } from '../device/fennow-max-ext';
import { isFrame, type RunningState, reportStateMap, toMachineState } from '../states';

/** For less a machine may tell to be idle between the steps of a job. */
const MODE_DELAY_MS = 2500;

/** What the machine is at, as it reports it or tells when it is asked. */
export class MachineWork {
  /** The task that the machine has last reported to be at work. */
  reportedTaskId = '';
  private lastTaskId = '';
  /** What runs is a frame. */
  isWalkBorder = false;
  /** The next end that the machine reports is that of a cancel. */
  isStopRequested = false;
  /** The job was cancelled since the last upload. */
  hasCancelProcess = false;
  /** Its mode says otherwise than the reports of its work. */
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

  /** A machine that does not answer is still at what it has last reported. */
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

  /** While it works, only the task is news: its state is reported beside it. So it is without a mode. */
  updateModeChange({ mode = '', taskId }: { mode?: string; taskId?: string } = {}): void {
    const { isAtJob } = this;
    if (mode) this.isModeOdd = isAtJob !== (mode === 'Work');
    if (this.isModeOdd) void this.checkMode();
    if (isAtJob && reportStateMap[mode] === 'IDLE') return;
    this.noteTask(taskId);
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

  /** Taken at its word, a job that goes on would be shown as ended; and one that has ended must not stay on the screen. */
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

  noteTask(taskId: unknown): void {
    this.reportedTaskId = typeof taskId === 'string' ? taskId.trim() : '';
    if (!this.reportedTaskId || this.reportedTaskId === this.lastTaskId) return;
    this.lastTaskId = this.reportedTaskId;
    // The stop was for the one before.
    this.isStopRequested = false;
  }

  /** A machine without a process manager tells its job by its state alone, so that follows every report. */
  handleProcessingStatusChange(type: string): void {
    const { ext } = this;
    let state = reportStateMap[type];
    // What newer firmware tells the end of is a round, and not the frame: a stop may still be on its way.
    if (state === 'FINISH_PROCESS' && ext.delivery.frames.isAtWork && ext.walkBorder.checkVersion()) return;
    if (state === 'BEFORE_START') this.isStopRequested = false;
    // What waits from now on is another's.
    if (state === 'START_PROCESS') ext.runs.forget('calibrationMarks');
    if (state === 'CANCEL_PROCESS') {
      this.hasCancelProcess = true;
      this.isStopRequested = true;
    }
    if (state === 'CANCEL_PROCESS' || state === 'FINISH_PROCESS') this.noteTask('');
    // Only the machine's own word closes the sheet of a frame that could not be stopped.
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
    // A link that was lost meanwhile has ended the rounds. Through the cloud the end of one may come minutes late.
    if (!walkBorder.walkBorderGcode || isCloudOnlyLink(ext)) {
      this.leaveFrame();
      return;
    }
    // Older firmware frames one round at a time.
    walkBorder.repeat().catch((error) => {
      this.leaveFrame();
      ext.logError('the frame is not repeated', failureText(error));
    });
  }

  /** What runs is this app's frame. */
  takeUpFrame(): void {
    this.isWalkBorder = true;
    this.isStopRequested = false;
    this.ext.updateReactiveData('walkBorder.visible', true);
  }

  /** No round follows, also not behind whatever ends next. */
  leaveFrame(): void {
    this.isWalkBorder = false;
    this.ext.walkBorder.walkBorderGcode = '';
    this.ext.updateReactiveData('walkBorder.visible', false);
  }
}
