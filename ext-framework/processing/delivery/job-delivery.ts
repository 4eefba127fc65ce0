import { singleFlight } from '@/common/timing';
import { begunStages } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { currentProcessingState } from '../../core/job/processing-state';
import { isNotTaken, isRefusal, type JobRequests } from './job-requests';
import { MachineLine } from './machine-line';
import { type UploadAttempt, UploadAttempts } from './upload-attempt';

/**
 * Jobs and frames on their way to one machine, and the user's commands for them. No check stands before a cancel,
 * a pause or the end of a frame.
 */
export class JobDelivery {
  private readonly line: MachineLine;
  private readonly jobs = new UploadAttempts();
  private readonly frames = new UploadAttempts();

  constructor(
    private readonly ext: DeviceExtBase,
    private readonly requests: JobRequests,
  ) {
    this.line = new MachineLine(ext, requests);
  }

  /** A job that the checks have let through takes the place of the one before. */
  beginJob(ordered = this.ext.orders.begin('job')): UploadAttempt {
    return this.jobs.begin(ordered);
  }

  beginFrame(ordered = this.ext.orders.begin('frame')): UploadAttempt {
    return this.frames.begin(ordered);
  }

  /** Belongs ahead of a transfer: a machine that may still be at the job before gets no other. */
  settleLastStop(): Promise<void> {
    return this.line.settleLastStop('job');
  }

  /** Sends what makes the machine take the job, and start it where the user wants that. */
  orderJob<T>(upload: UploadAttempt, taskId: string, send: () => Promise<T>): Promise<T> {
    return this.transferJob(upload, taskId, (onWhole) => {
      onWhole();
      return send();
    });
  }

  /** The same for an order that comes with the program, from whose last byte on the machine may start. */
  transferJob<T>(
    { signal }: UploadAttempt,
    taskId: string,
    send: (onWhole: () => void) => Promise<T>,
  ): Promise<T> {
    return this.line.transfer({ kind: 'job', signal, taskId }, async (onWhole) => {
      let noteAnswer: (() => void) | undefined;
      try {
        const answer = await send(() => {
          noteAnswer ??= this.line.tasks.noteUpload(taskId);
          onWhole();
        });
        noteAnswer?.();
        return answer;
      } catch (error) {
        if (isNotTaken(error)) noteAnswer?.();
        throw error;
      }
    });
  }

  orderFrame<T>({ signal }: UploadAttempt, send: () => Promise<T>): Promise<T> {
    return this.line.order({ kind: 'frame', signal }, send);
  }

  /** The same for an order that comes with the program. */
  transferFrame<T>({ signal }: UploadAttempt, send: (onWhole: () => void) => Promise<T>): Promise<T> {
    return this.line.transfer({ kind: 'frame', signal }, send);
  }

  /** Starts the job that waits on the machine, or goes on with a paused one. A second tap shares the first's end. */
  readonly start = singleFlight(async (send: () => Promise<unknown>): Promise<void> => {
    const { ext } = this;
    const state = () => currentProcessingState(ext);
    const signal = ext.orders.begin('job');
    // What is half burnt can be gone on with after a pause, and not after a stop.
    const undo = begunStages.includes(state() ?? '') ? 'pause' : 'stop';
    try {
      await this.line.order({ kind: 'job', signal, undo, taskId: this.requests.taskAtWork() }, send);
    } catch (error) {
      // There is nothing to start, as it runs already.
      if (!isRefusal(error) || state() !== 'START_PROCESS') throw error;
    }
  });

  pause(): Promise<void> {
    return this.line.halt('pause');
  }

  /** Ends whatever the machine does or is about to do. */
  cancel(): Promise<void> {
    this.ext.orders.withdraw('job', 'frame');
    return this.line.halt('stop');
  }

  /** Ends this app's last upload, and nobody else's job. */
  async cancelUpload(): Promise<void> {
    const { line } = this;
    this.ext.orders.withdraw('job');
    if (!line.tasks.mayHaveUpload) await line.settleTransfers();
    if (line.tasks.mayHaveUpload) await line.halt('stop');
  }

  /** Ends the frame that runs or is on its way. */
  stopFrame(): Promise<void> {
    return this.line.halt('stop', 'frame');
  }
}
