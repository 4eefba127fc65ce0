import { startLimit } from '@/common/timing';
import { begunStages, jobStages } from '../../contract/job-stages';
import type { UnwantedWork } from './unwanted-work';

/** Until then a tap may still mean the job that was ended elsewhere. */
const SEEN_MS = 3000;

interface SentJob {
  taskId: string;
  // All three are needed: the machine may tell of the job and of its end ahead of the answer, or name another one instead.
  isAnswered: boolean;
  isSeen: boolean;
  /**
   * It has ended or given way to another, until the machine tells of it again: some firmware names a new task ahead of the
   * end of the one before.
   */
  isGone: boolean;
  /** The task that the machine had told until then, and what was unwanted. */
  taskBefore: string;
  unwantedBefore: ReadonlySet<UnwantedWork>;
  /** The one that had to give way to it before the machine told of it: a slow one may begin it all the same. */
  replaced: string;
}

/** Tells whether the job that the machine has is the one that this app has sent last. */
export class JobWatch {
  private job?: SentJob;
  /** Which the machine has named last. */
  lastTask = '';
  /** All that it has named. */
  readonly named = new Set<string>();
  /** Those of them that it has worked on. Of a job that waits some machines tell while they still have the one before. */
  readonly begun = new Set<string>();
  /** The task of this app that the user knows of, until it is done: another phone may have ended it since. */
  shownTask = '';
  /** The last one whose end the user has seen: whatever waits since is another. */
  endedTask = '';

  constructor(private readonly taskAtWork: () => string) {}

  /** The order is on its way: what the machine worked on before says nothing about it. The result is for its answer. */
  note(taskId: string, unwanted: readonly UnwantedWork[]): (isTaken: boolean) => void {
    const { job: before } = this;
    const job: SentJob = {
      taskId,
      isAnswered: false,
      isSeen: false,
      isGone: false,
      taskBefore: this.taskAtWork(),
      unwantedBefore: new Set(unwanted),
      replaced: before?.isSeen === false ? before.taskId : '',
    };
    this.job = job;
    this.shownTask = taskId;
    this.endedTask = '';
    return (isTaken) => {
      job.isAnswered = true;
      // What the machine tells is still about the one before.
      if (!isTaken && this.job === job) this.job = before;
    };
  }

  /** The machine still has a job that this app has sent before its new start. */
  takeUp(taskId: string, unwanted: readonly UnwantedWork[]): void {
    const taskAtWork = this.taskAtWork();
    // Another phone may have given it the next one while this one was looked for.
    if (this.mayBeThere || (taskAtWork && taskAtWork !== taskId)) return;
    this.note(taskId, unwanted);
    Object.assign(this.job!, { isAnswered: true, isSeen: true });
  }

  forget(): void {
    this.job = undefined;
    this.shownTask = '';
  }

  get taskId(): string | undefined {
    return this.job?.taskId;
  }

  /** The machine may have it. */
  get mayBeThere(): boolean {
    return this.job !== undefined && !this.job.isGone;
  }

  /** Which the machine is at: a slow one may still name the one before, or none. */
  get taskThere(): string {
    const { job } = this;
    const taskId = this.taskAtWork();
    return job && !job.isSeen && taskId === job.taskBefore ? job.taskId : taskId;
  }

  /** The machine has not told of it yet. */
  get isUnseen(): boolean {
    return this.job?.isSeen === false;
  }

  /** Nor of the one before it, if there was any. */
  get replaced(): string {
    const { replaced = '' } = this.job ?? {};
    return this.named.has(replaced) ? '' : replaced;
  }

  /** What was unwanted before it, while the machine may tell of it under the old name: some name its task behind its state. */
  get unwantedBefore(): ReadonlySet<UnwantedWork> | undefined {
    const { job } = this;
    return job && !job.isSeen && this.taskAtWork() === job.taskBefore ? job.unwantedBefore : undefined;
  }

  /** Which the machine has had before the one at work. A job need not be named alike by all its reports. */
  isFormer(taskId: string): boolean {
    const taskAtWork = this.taskAtWork();
    return taskAtWork !== '' && taskId !== taskAtWork && this.named.has(taskId);
  }

  follow(state: string, taskId: string): void {
    if (taskId) {
      this.lastTask = taskId;
      this.named.add(taskId);
      if (begunStages.includes(state)) this.begun.add(taskId);
    }
    const { job } = this;
    if (!job) return;
    if (taskId && jobStages.includes(state)) this.noteTask(job, taskId);
    if (state === 'FINISH_PROCESS' || state === 'CANCEL_PROCESS') this.noteEnd(job, state);
  }

  private noteTask(job: SentJob, taskId: string): void {
    if (taskId === job.taskId) Object.assign(job, { isSeen: true, isGone: false });
    // Until it is told, the machine still names the one before.
    else if (job.isAnswered && (job.isSeen || taskId !== job.taskBefore)) job.isGone = true;
  }

  private noteEnd(job: SentJob, state: 'FINISH_PROCESS' | 'CANCEL_PROCESS'): void {
    // Until the machine has told of the job, its state is that of the one before.
    if (!job.isSeen || job.isGone || this.lastTask !== job.taskId) return;
    job.isGone = true;
    if (state === 'FINISH_PROCESS') this.noteEndSeen(job);
    else startLimit(SEEN_MS, () => this.noteEndSeen(job));
  }

  private noteEndSeen(job: SentJob): void {
    const { taskId, isGone } = job;
    if (!isGone || this.job !== job) return;
    this.job = undefined;
    if (this.shownTask !== taskId) return;
    this.shownTask = '';
    this.endedTask = taskId;
  }
}
