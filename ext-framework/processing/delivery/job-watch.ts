import { startLimit } from '@/common/timing';
import { begunStages, jobStages } from '../../contract/job-stages';
import { FRAMING } from '../../core/reports/work-reports';
import type { UnwantedWork } from './unwanted-work';

/** For this long after a job was ended elsewhere, a tap may still be meant for it. */
const SEEN_MS = 3000;

interface SentJob {
  taskId: string;
  // All three are needed: the machine may report the job and its end before it answers, or name another one instead.
  isAnswered: boolean;
  isSeen: boolean;
  /**
   * The job has ended or was replaced, until the machine names it again: some firmware names a new task before the end of
   * the one before.
   */
  isGone: boolean;
  /** The task that the machine had reported before the order, and the work that was unwanted then. */
  taskBefore: string;
  unwantedBefore: ReadonlySet<UnwantedWork>;
  /** The jobs that this one has replaced before the machine reported them: a slow machine may still begin them. */
  replaced: readonly string[];
}

/** Tells whether the job that the machine has is the one that this app has sent last. */
export class JobWatch {
  private job?: SentJob;
  /** The task that the machine has named last. */
  lastTask = '';
  /** All tasks that the machine has named. */
  readonly named = new Set<string>();
  /** Those of them that the machine has worked on. Some machines name a waiting job while they still have the one before. */
  readonly begun = new Set<string>();
  /** The task of this app that the user knows of, until it is done: another phone may have ended it since. */
  shownTask = '';
  /** The last task whose end the user has seen: a job that waits since then is another one. */
  endedTask = '';

  constructor(private readonly taskAtWork: () => string) {}

  /**
   * The order is on its way: what the machine worked on before says nothing about it. Call the result with the machine's
   * answer.
   */
  note(taskId: string, unwanted: readonly UnwantedWork[]): (isTaken: boolean) => void {
    const { job: before } = this;
    const job: SentJob = {
      taskId,
      isAnswered: false,
      isSeen: false,
      isGone: false,
      taskBefore: this.taskAtWork(),
      unwantedBefore: new Set(unwanted),
      replaced: before?.isSeen === false ? [...before.replaced, before.taskId] : [],
    };
    this.job = job;
    this.shownTask = taskId;
    this.endedTask = '';
    return (isTaken) => {
      job.isAnswered = true;
      // What the machine reports is still about the job before.
      if (!isTaken && this.job === job) this.job = before;
    };
  }

  /** The machine still has a job that this app sent before its last start. */
  takeUp(taskId: string, unwanted: readonly UnwantedWork[]): void {
    const taskAtWork = this.taskAtWork();
    // Another phone may have given the machine its next job while this one was being looked up.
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

  /** The machine may have the job. */
  get mayBeThere(): boolean {
    return this.job !== undefined && !this.job.isGone;
  }

  /**
   * The job, while the machine may report it under the task before it, or under none: some name the new task only after their
   * state.
   */
  private get unnamed(): SentJob | undefined {
    const { job } = this;
    return job && !job.isSeen && this.taskAtWork() === job.taskBefore ? job : undefined;
  }

  /** The task that the machine works on. */
  get taskThere(): string {
    return this.unnamed?.taskId ?? this.taskAtWork();
  }

  /** The work that was unwanted before this job, while the machine may report the job under the old task. */
  get unwantedBefore(): ReadonlySet<UnwantedWork> | undefined {
    return this.unnamed?.unwantedBefore;
  }

  /** The machine has not reported the job yet. */
  get isUnseen(): boolean {
    return this.job?.isSeen === false;
  }

  /** The jobs that this one has replaced, as far as the machine has not named them either. */
  get replaced(): readonly string[] {
    return (this.job?.replaced ?? []).filter((taskId) => !this.named.has(taskId));
  }

  /** Whether the machine had this task, or a frame, before the present one. Not all its reports need to name a job alike. */
  isFormer(taskId: string): boolean {
    const taskAtWork = this.taskAtWork();
    const isKnown = taskId === FRAMING || this.named.has(taskId);
    return taskAtWork !== '' && taskId !== taskAtWork && isKnown;
  }

  follow(state: string, taskId: string): void {
    if (taskId) {
      this.lastTask = taskId;
      this.named.add(taskId);
      if (begunStages.includes(state)) this.begun.add(taskId);
    }
    const { job } = this;
    if (!job) return;
    // The job goes on after a long rest, so it has not ended.
    if (taskId && taskId === this.endedTask && begunStages.includes(state)) {
      this.shownTask = taskId;
      this.endedTask = '';
    }
    if (taskId && jobStages.includes(state)) this.noteTask(job, taskId);
    if (state === 'FINISH_PROCESS' || state === 'CANCEL_PROCESS') this.noteEnd(job, state);
  }

  private noteTask(job: SentJob, taskId: string): void {
    if (taskId === job.taskId) Object.assign(job, { isSeen: true, isGone: false });
    // Until the machine reports the new job, it still names the one before, or begins one that this has replaced.
    else if (job.isAnswered && (job.isSeen || ![job.taskBefore, ...job.replaced].includes(taskId)))
      job.isGone = true;
  }

  private noteEnd(job: SentJob, state: 'FINISH_PROCESS' | 'CANCEL_PROCESS'): void {
    // Until the machine has told of the job, its state is that of the one before.
    if (!job.isSeen || this.lastTask !== job.taskId) return;
    job.isGone = true;
    if (state === 'FINISH_PROCESS') this.noteEndSeen(job);
    else startLimit(SEEN_MS, () => this.noteEndSeen(job));
  }

  /** The machine has been idle for so long that its job is over. Nobody has reported the end, but the user has seen it. */
  noteLongRest(): void {
    if (this.shownTask && !this.isUnseen) this.endShownTask();
  }

  private noteEndSeen(job: SentJob): void {
    const { taskId, isGone } = job;
    if (!isGone || this.job !== job) return;
    this.job = undefined;
    if (this.shownTask === taskId) this.endShownTask();
  }

  private endShownTask(): void {
    this.endedTask = this.shownTask;
    this.shownTask = '';
  }
}
