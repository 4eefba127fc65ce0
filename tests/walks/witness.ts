import { sleep } from '@/common/timing';
import type { Job, JobPhase } from '@/sim/machines/job';
import type { Machine, Report } from '@/sim/machines/machine';
import type { MachineRequest } from '@/sim/machines/request';
import { HeadWatch } from './head-watch';
import type { Deed, WalkedMachine } from './machines';
import { Story } from './story';

export type TapName =
  | 'upload'
  | 'upload and start'
  | 'upload by page'
  | 'upload again'
  | 'start'
  | 'pause'
  | 'cancel'
  | 'cancel upload'
  | 'frame'
  | 'end frame'
  | Deed;

/** What the user has tapped on this phone, and how the app says that it has ended. */
export interface Tap {
  name: TapName;
  /** In the order of all that happens. */
  at: number;
  /** The machine's phase, as far as the app could know it. */
  phase: JobPhase;
  end?: string;
  /** When it ended, by the clock without its jumps. */
  ended: number;
  /** When it was tapped, by the clock. */
  clock: number;
  /** The app was closed before. */
  isLost?: boolean;
  /** The number of the program that it is to send. */
  program?: number;
}

interface Work {
  isOthers: boolean;
  /** When it was ordered. */
  at: number;
  /** When the machine got it, by the clock without its jumps. */
  time: number;
}

const OTHERS = 'others';
/**
 * No order to these machines names its job. If the user taps before he is told of another phone's job, he may hit that one:
 * for this time nobody can prevent it.
 */
const NEWS_MS = 1000;
/** How long the next step may run if the job was ended or paused during the rest before it. */
const NEXT_STEP_MS = 5000;
/** How long a machine may work that has begun behind a stop. */
const STOPPED_AGAIN_MS = 2500;
const LOOK_MS = 250;

const isUpload = ({ name }: Tap) => name.startsWith('upload');
/** The marks of a calibration belong to no task. */
const isMarks = ({ kind, taskId }: Job) => kind === 'processing' && !taskId;

/** Watches what the machine does and what the app says about it, and notes contradictions. */
export class Witness extends Story {
  private readonly taps: Tap[] = [];
  private readonly head: HeadWatch;
  private readonly works = new WeakMap<Job, Work>();
  /** By which tap each of this phone's tasks was ordered. */
  private readonly tasks = new Map<string, Tap | undefined>();
  private readonly seen: { type: string; at: number; job: Job }[] = [];
  private count = 0;
  private othersCount = 0;
  /** The last order to go on or to start, whoever gave it. */
  private begun = 0;
  /** The last time that somebody has done anything to a job at the machine. */
  private touched = 0;
  /** The last time that the app was closed. */
  private closed = 0;
  /** The last time that the key was turned: the apps of some machines then end the job, whoever has sent it. */
  private keyTurned = 0;
  /** The last time that a user has signed out. */
  private gone = 0;
  private isByHand = false;
  /** When a job has last gone on by itself after a rest, by the clock without its jumps. */
  private stepped = Number.NEGATIVE_INFINITY;
  /** How far the clock has jumped in all, in ms. These jumps take no time from messages that were on their way. */
  private slept = 0;
  /** When the phone has woken last. */
  woken = 0;

  constructor(
    private readonly machine: Machine,
    private readonly line: Pick<WalkedMachine, 'startsByButton' | 'takesUpLate'>,
    /** Whether the app and the machine hear each other. */
    private readonly isHeard: () => boolean,
  ) {
    super();
    machine.on('command', this.followOrder, this);
    machine.on('report', this.follow, this);
    this.head = new HeadWatch(machine, this, this.taps);
  }

  end(): void {
    this.machine.off('command', this.followOrder, this);
    this.machine.off('report', this.follow, this);
    this.head.end();
  }

  /** Whatever the machine does during `act` counts as ordered by a person at the machine, or by another phone. */
  byHand<T>(act: () => T): T {
    this.isByHand = true;
    this.count++;
    try {
      return act();
    } finally {
      this.isByHand = false;
    }
  }

  noteNextStep(): void {
    this.stepped = this.time;
  }

  noteSleep(seconds: number): void {
    this.woken = this.time;
    this.slept += seconds * 1000;
  }

  get time(): number {
    return Date.now() - this.slept;
  }

  noteTask(taskId: string): void {
    this.tasks.set(taskId, this.taps.findLast(isUpload));
  }

  /** Some apps name a task themselves. */
  private followOrder({ params, data }: MachineRequest): void {
    const taskId = data?.taskId ?? params.taskId;
    if (taskId && !this.tasks.has(taskId)) this.noteTask(taskId);
  }

  private get answersFirst(): boolean {
    return this.line.takesUpLate === true || this.machine.switches.answersFirst;
  }

  programOf = (taskId: string) => this.tasks.get(taskId)?.program;

  nextOthersTask = () => `${OTHERS}-${++this.othersCount}`;

  tap(name: TapName, program?: number): Tap {
    const { phase, elapsed } = this.machine.job;
    const isNews = phase === 'running' && elapsed < NEWS_MS;
    const tap: Tap = {
      name,
      phase: isNews ? 'ready' : phase,
      at: ++this.count,
      program,
      ended: Number.POSITIVE_INFINITY,
      clock: Date.now(),
    };
    this.taps.push(tap);
    this.tell(`tap: ${name}`);
    if (name === 'start') this.begun = this.touched = tap.at;
    return tap;
  }

  isUnderWay(name?: TapName): boolean {
    return this.taps.some((tap) => tap.name === name && !tap.end && !tap.isLost);
  }

  tapEnded(tap: Tap, end: string): void {
    tap.end = end;
    tap.ended = this.time;
    this.tell(`${tap.name}: ${end}`);
    if (end !== 'done') return;
    const { current, phase } = this.machine.job;
    if (current) this.checkHalts(`${tap.name} was told as done`, current);
    // Such a machine only confirms that it has the order.
    if (this.answersFirst) return;
    const has = (type: string, isMeant: (job: Job) => boolean = () => true) =>
      this.seen.some((event) => event.type === type && event.at >= tap.at && isMeant(event.job));
    const isOwn = (job: Job) => job.kind === 'processing' && (this.works.get(job)?.at ?? 0) >= tap.at;
    if (isUpload(tap) && !has('prepared', isOwn))
      this.fault(`${tap.name} was told as done, and the machine has no job`);
    const isAtIt = phase === 'running' || phase === 'heating' || has('WORK_STARTED');
    if (tap.name === 'start' && !this.line.startsByButton && !isAtIt)
      this.fault('a start was told as done, and nothing has started');
    if (tap.name === 'frame' && !has('WORK_STARTED', ({ kind }) => kind === 'frame'))
      this.fault('a frame was told as done, and there was none');
  }

  appClosed(): void {
    this.closed = ++this.count;
    for (const tap of this.taps) tap.isLost = true;
  }

  noteKey(): void {
    this.keyTurned = ++this.count;
  }

  /** After a sign-out, the user's cancels no longer count. */
  userGone(): void {
    this.gone = ++this.count;
  }

  isOthers = (job?: Job) => job?.taskId?.startsWith(OTHERS) === true;

  private workOf(job: Job): Work {
    let work = this.works.get(job);
    if (!work) {
      const { kind, taskId = '' } = job;
      const isOthers = this.isOthers(job);
      const name = kind === 'frame' ? 'frame' : isMarks(job) ? 'marks' : 'upload';
      const ordered = this.taps.findLast((tap) => tap.name.startsWith(name))?.at ?? 0;
      work = {
        isOthers,
        at: isOthers ? this.count : (this.tasks.get(taskId)?.at ?? ordered),
        time: this.time,
      };
      this.works.set(job, work);
      this.seen.push({ type: 'prepared', at: ++this.count, job });
    }
    return work;
  }

  private follow({ module, type }: Report): void {
    const { current, phase } = this.machine.job;
    if (module !== 'STATUS_CONTROLLER' || !type.startsWith('WORK_') || !current) return;
    const work = this.workOf(current);
    this.tell(`machine: ${type} ${current.taskId ?? current.kind}${this.isByHand ? ', by hand' : ''}`);
    // The next step after a rest begins without an order.
    if (this.time === this.stepped) return;
    this.seen.push({ type, at: ++this.count, job: current });
    if (this.isByHand) {
      this.touched = this.count;
      if (type === 'WORK_STARTED') this.begun = this.count;
      return;
    }
    if (type === 'WORK_PREPARED' || type === 'WORK_STARTED') this.checkHalts(type, current);
    if (type === 'WORK_PREPARED' && !work.isOthers && !isMarks(current)) this.checkProgram(work);
    if (work.isOthers) this.checkOthers(type, phase, work);
    else if (type === 'WORK_STOPED') this.checkOwnEnd(current, work);
  }

  /** Checks that the machine has the program that was tapped, or one that was written since. */
  private checkProgram({ at }: Work): void {
    const { name, program: wanted = 0 } = this.taps.find((tap) => tap.at === at) ?? {};
    const sent = Number(/# job (\d+)/.exec(this.machine.program!.motion)?.[1]);
    if (name === 'upload again' ? sent !== wanted : !(sent >= wanted))
      this.fault(`the machine has program ${sent} for job ${wanted}`);
  }

  /** Checks that an ended job has stopped and a paused one rests, unless somebody has started it again since. */
  private checkHalts(when: string, job: Job): void {
    const fault = this.faultOf(job);
    if (!fault) return;
    // A machine that confirms orders first may begin behind a stop. Then the app stops it again.
    if (this.answersFirst) void this.expectStop(when, job);
    else this.fault(`${when}: ${fault}`);
  }

  private async expectStop(when: string, job: Job): Promise<void> {
    for (let left = STOPPED_AGAIN_MS; left > 0; left -= LOOK_MS) {
      await sleep(LOOK_MS);
      if (this.machine.job.current !== job || !this.faultOf(job)) return;
      if (!this.isHeard()) left = STOPPED_AGAIN_MS;
    }
    this.fault(`${when}, and still later: ${this.faultOf(job)}`);
  }

  private faultOf(job: Job): string | undefined {
    const { job: runner, firmware } = this.machine;
    const { phase } = runner;
    const { isOthers, at } = this.workOf(job);
    // After an update the machine has no job.
    if (phase === 'idle' || phase === 'done' || isOthers || firmware.isBurning) return undefined;
    if (this.time - this.stepped < NEXT_STEP_MS) return undefined;
    const wanted = Math.max(at, this.begun);
    const denies = ({ name }: Tap) =>
      name === 'cancel' ||
      (name === 'pause' && phase === 'running' && job.kind === 'processing') ||
      (name === 'cancel upload' && job.kind === 'processing' && at > this.gone) ||
      (name === 'end marks' && isMarks(job)) ||
      (name === 'end frame' && job.kind === 'frame');
    const halt = this.taps.find((tap) => tap.end === 'done' && tap.at > wanted && denies(tap));
    return halt && `the ${job.kind} is ${phase} behind a ${halt.name} that was told as done`;
  }

  /** Checks that no job was stopped without a cancel: a half burnt piece can't be continued. */
  private checkOwnEnd(job: Job, { at }: Work): void {
    const since = this.taps.filter((tap) => tap.at > at);
    const begun = this.seen.find((event) => event.job === job && event.type === 'WORK_STARTED');
    // A job that begins only after the user has sent the next one gives way to that, unless that was refused.
    const isNext = (tap: Tap) => isUpload(tap) && tap.at < begun!.at && !/failed: \d/.test(tap.end ?? '');
    const ends = (tap: Tap) => /^(cancel|end)/.test(tap.name) || isNext(tap);
    const isMeant = this.keyTurned > at || (begun && since.some(ends));
    // A calibration ends when its user turns to another machine.
    if (job.kind === 'processing' && !isMarks(job) && begun && !isMeant)
      this.fault('a job that had begun is stopped, and nobody has cancelled it');
  }

  private checkOthers(type: string, phase: string, work: Work): void {
    const orders = { WORK_STOPED: 'cancel', WORK_PAUSED: 'pause', WORK_STARTED: 'start' };
    const name = orders[type as keyof typeof orders];
    if (!name) return;
    const { answerDelay, answerTravel, orderDelay, haltDelay } = this.machine.switches;
    const delay = answerDelay + answerTravel + orderDelay + haltDelay;
    const isNews = this.time - work.time < NEWS_MS + delay;
    /** The next job replaces one that waits, and so does a frame. */
    const isReplaced = (tap: Tap) =>
      type === 'WORK_STOPED' && phase === 'ready' && /^(upload|frame)/.test(tap.name);
    const isByKey = type === 'WORK_STOPED' && this.keyTurned > work.at;
    // Until a cancel is reported as done, it may also end what has begun since.
    const isCancelling = name === 'cancel' && this.taps.some((tap) => tap.name === name && !tap.end);
    // A job that this phone has resumed is paused again if the resume got no answer.
    const isTakenBack =
      name === 'pause' &&
      this.taps.some((tap) => tap.name === 'start' && tap.at > work.at && tap.end !== 'done');
    const isMeant =
      isByKey ||
      isCancelling ||
      isTakenBack ||
      this.taps.some((tap) => (tap.name === name && tap.at > work.at) || isReplaced(tap));
    if (!isNews && !isMeant) this.fault(`another phone's ${phase} job: ${type} by this phone`);
  }

  /** Once all links are good, the last cancel must have been carried out, unless somebody has touched the job since. */
  checkLastCancel(): void {
    const { current } = this.machine.job;
    const cancel = this.taps.findLast(({ name }) => name === 'cancel');
    if (
      !cancel ||
      !current ||
      cancel.at < Math.max(this.touched, this.gone) ||
      /failed: \d/.test(cancel.end ?? '')
    )
      return;
    const { isOthers, at } = this.workOf(current);
    const isFrame = current.kind === 'frame';
    // A closed app forgets frames and jobs that wait: only a running job can be told from the next one.
    const isForgotten = at < this.closed && (isFrame || cancel.phase !== 'running');
    // These machines report a paused frame like one that has ended, and frames have no names.
    const isUnknown = isFrame && this.seen.some(({ type, job }) => type === 'WORK_PAUSED' && job === current);
    if (isOthers || at > cancel.at || isForgotten || isUnknown) return;
    this.fault(`a cancel that ${cancel.end} has been forgotten`);
  }

  get hasMarks(): boolean {
    return this.taps.some(({ name }) => name === 'marks');
  }

  get hasFocused(): boolean {
    return this.taps.some(({ name }) => ['move', 'measure', 'home', 'marks'].includes(name));
  }

  /** The machine may still begin something. */
  get hasOpenOrder(): boolean {
    return this.taps.some(({ end }) => !end || /may still start|uploadGCodeError/.test(end));
  }

  checkEnds(): void {
    for (const { name, end, isLost } of this.taps) if (!end && !isLost) this.fault(`${name} never ends`);
  }
}
