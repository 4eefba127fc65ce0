/** "done" is the time in which a machine shows that its work is finished. */
export type JobPhase = 'idle' | 'ready' | 'heating' | 'running' | 'paused' | 'done';

export interface Job {
  kind: 'processing' | 'frame';
  /** The app's id of the job; frames have none. */
  taskId?: string;
  /** A frame that goes round until it is stopped. */
  loops?: boolean;
  /** The laser has to warm up first. */
  warmsUp?: boolean;
}

/** How long things take on a simulated machine, in milliseconds. */
export interface JobTimes {
  job: number;
  /** One round of a frame. */
  frame: number;
  /** From the end of a job to idle. */
  done: number;
  /** One move of a laser's head. */
  headMove?: number;
  /** Until a laser is warm. */
  heat?: number;
}

const HEAT_MS = 300;

export const shortenedTimes: JobTimes = { job: 30_000, frame: 4000, done: 5000 };

export interface JobListener {
  /** A work event, such as "WORK_STARTED". */
  onEvent(type: string, job: Job): void;
  onIdle(): void;
}

/** The only job that a machine has at a time. */
export class JobRunner {
  phase: JobPhase = 'idle';
  current: Job | undefined;
  /** Counts the stops, so that code that is still preparing a job notices them. */
  stops = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** Time that the job has worked, up to its last start. */
  private worked = 0;
  private startedAt = 0;

  constructor(
    private readonly times: JobTimes,
    private readonly listener: JobListener,
  ) {}

  get isBusy(): boolean {
    return ['heating', 'running', 'paused'].includes(this.phase);
  }

  get elapsed(): number {
    return this.worked + (this.phase === 'running' ? Date.now() - this.startedAt : 0);
  }

  get progress(): number {
    return this.phase === 'done' ? 1 : Math.min(this.elapsed / this.duration, 1);
  }

  prepare(job: Job): void {
    this.stop();
    this.current = job;
    this.worked = 0;
    this.phase = 'ready';
    if (job.kind === 'processing') this.tell('WORK_PREPARED');
  }

  /** Starts the prepared job, or goes on with a paused one. */
  start(): void {
    if (!this.current) throw new Error('the machine has no job');
    if (this.current.warmsUp && this.phase === 'ready') {
      this.phase = 'heating';
      this.timer = setTimeout(() => {
        this.start();
        this.tell('HEAT_STOPED');
      }, this.times.heat ?? HEAT_MS);
      this.tell('HEAT_STARTED');
      return;
    }
    this.phase = 'running';
    this.startedAt = Date.now();
    if (!this.current!.loops) this.timer = setTimeout(() => this.finish(), this.duration - this.worked);
    this.tell('WORK_STARTED');
  }

  /** Replaces the running frame by another one. */
  begin(loops: boolean): void {
    clearTimeout(this.timer);
    this.current!.loops = loops;
    if (this.phase === 'running' && !loops) this.timer = setTimeout(() => this.finish(), this.duration);
  }

  /** Takes up a job where it was broken off; the button goes on with it. */
  resume(job: Job, worked: number): void {
    this.prepare(job);
    this.worked = worked;
    this.phase = 'paused';
    this.tell('WORK_PAUSED');
  }

  pause(): void {
    // A stop may have come in between.
    if (this.phase !== 'running') return;
    this.worked = this.elapsed;
    this.phase = 'paused';
    clearTimeout(this.timer);
    this.tell('WORK_PAUSED');
  }

  /** Ends whatever the machine is doing. */
  stop(): void {
    this.stops++;
    const wasStopped = this.phase !== 'idle' && this.phase !== 'done';
    const wasHeating = this.phase === 'heating';
    clearTimeout(this.timer);
    if (wasStopped) this.tell('WORK_STOPED');
    if (wasHeating) this.tell('HEAT_STOPED');
    if (this.phase !== 'idle') this.rest();
  }

  private get duration(): number {
    return this.current?.kind === 'frame' ? this.times.frame : this.times.job;
  }

  /** The work is done, in time or before it. */
  finish(): void {
    clearTimeout(this.timer);
    this.worked = this.duration;
    this.phase = 'done';
    this.tell('WORK_FINISHED');
    if (this.current!.kind === 'frame') this.rest();
    else this.timer = setTimeout(() => this.rest(), this.times.done);
  }

  private rest(): void {
    this.phase = 'idle';
    this.current = undefined;
    this.worked = 0;
    this.listener.onIdle();
  }

  private tell(type: string): void {
    this.listener.onEvent(type, this.current!);
  }
}
