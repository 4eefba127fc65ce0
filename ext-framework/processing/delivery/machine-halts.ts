import { pause, sleep, startLimit, withTimeout } from '@/common/timing';
import type { ExtEventArgs } from '../../contract/ext-events';
import { endStages, workingStages } from '../../contract/job-stages';
import type { OrderKind } from '../../contract/orders';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { isNotSent, isRefusal, mayBeRefusal, UnansweredError } from '../../core/errors/order-failures';
import { currentProcessingState, isFramingState, isProcessingState } from '../../core/job/processing-state';
import { tellUntilAnswered } from '../../core/runs/tell-until-answered';
import { isRefusedAtRest, isStateTold } from './ask-state';
import type { Halt, JobRequests, Order, Work } from './job-requests';
import type { OpenOrder } from './open-order';
import { askByEveryRoad } from './roads';
import { TaskWatch } from './task-watch';

/** An order that is on its way for so long may have missed the first stop. */
export const SECOND_HALT_MS = 3000;
/** Longer than an order waits for its answer. */
const ANSWER_LIMIT_MS = 12_000;
/** How long an order waits for the stop before it. */
const STOP_LIMIT_MS = 15_000;
/** For so long a machine may rest between two steps of its job. */
const NEXT_STEP_MS = 1000;
/** What a machine reports once it has done it. */
const halted: Readonly<Record<Halt, string>> = { stop: 'CANCEL_PROCESS', pause: 'PAUSE_PROCESS' };

/**
 * What ends or holds a machine. It may take an order up later than anybody expects: a stop is confirmed only when none is
 * left without an answer.
 */
export class MachineHalts {
  readonly tasks: TaskWatch;
  /** Whatever it is told to begin. */
  protected readonly open = new Set<OpenOrder>();
  protected readonly halting = new Map<Halt, Promise<void>>();
  /** What the stop under way is to end: a cancel may have joined that of a frame. */
  private readonly stopping = new Set<OrderKind>();
  /** The first answer ends the wait, whichever tap's request it is for. Requests from before the wait don't count. */
  private readonly onAnswer = new Map<Halt, () => void>();
  private isStopConfirmed = true;
  private stopsOnTheirWay = 0;
  /** So often whatever the machine was at has ended by one. */
  private stops = 0;
  /** Which the machine has been sent last. */
  newest?: Order;
  /** The last one ahead of the pause under way. */
  private pausedBehind?: Order;

  constructor(
    protected readonly ext: DeviceExtBase,
    protected readonly requests: JobRequests,
  ) {
    this.tasks = new TaskWatch(ext, requests, ({ undo, kind }) => this.carryOut(undo, kind));
  }

  /** The next user's orders have nothing to do with the stops of the last one. */
  forget(): void {
    this.isStopConfirmed = true;
    this.tasks.forget();
  }

  get isStopping(): boolean {
    return this.halting.has('stop');
  }

  /** The last order is a job that nobody has withdrawn. */
  get isJobWanted(): boolean {
    return this.newest?.kind === 'job' && !this.newest.signal.aborted;
  }

  /**
   * A slow phone may send a cancelled job all the same. By now the user may want it again, and by a name that it has told
   * before the machine may mean the next one.
   */
  haltLate(taskId: string): void {
    const isWanted = this.isJobWanted && this.newest?.taskId === taskId;
    if (!isWanted && !this.tasks.jobs.named.has(taskId)) this.tasks.haltNamed(taskId);
  }

  /** Ends or holds whatever the machine does or is about to do; fails unless that is certain. */
  halt(halt: Halt, kind: OrderKind = 'job'): Promise<void> {
    if (halt === 'stop') this.stopping.add(kind);
    if (halt === 'stop' && kind === 'job') this.tasks.stopInsteadOfPause();
    return this.carryOut(halt, kind);
  }

  /** The same for what was taken back before: if this fails, the machine's next report brings it up again. */
  protected carryOut(halt: Halt, kind: OrderKind): Promise<void> {
    const running = this.halting.get(halt);
    const { newest } = this;
    if (running) {
      // Who asks again wants it now, and the first request may be lost.
      this.ask(halt, kind).catch(() => undefined);
      const { tasks } = this;
      // It may be a cancel that joins the stop of a frame.
      if (halt === 'stop' && tasks.isBetweenSteps) tasks.haltNextStep(this.nextStepOf(kind));
      return halt === 'pause' && this.pausedBehind !== newest ? this.pauseAnew(running) : running;
    }
    if (halt === 'pause') this.pausedBehind = newest;
    const hold = () => {
      if (halt === 'pause' && newest === this.newest) this.holdLateStart();
    };
    const halting = this.haltBehindOrders(halt, kind)
      .then(hold, (error) => {
        // There may be nothing to pause yet.
        if (mayBeRefusal(error)) hold();
        throw error;
      })
      .finally(() => {
        this.halting.delete(halt);
        if (halt === 'stop') this.stopping.clear();
      });
    this.halting.set(halt, halting);
    return halting;
  }

  /** Somebody has gone on since: the machine may do so behind the pause that it tells of. */
  private async pauseAnew(running: Promise<void>): Promise<void> {
    const { newest } = this;
    await running.catch(() => undefined);
    // By now he may want it to go on once more, or have cancelled it.
    const isMeant = newest === this.newest && this.isJobWanted;
    return isMeant ? this.carryOut('pause', 'job') : running;
  }

  /** A slow machine answers the tap to start or to go on at once, and may do so only behind the pause that follows. */
  private holdLateStart(): void {
    const { newest, tasks } = this;
    // Without an answer it is taken back already.
    if (!newest?.undo || tasks.hasWorked || tasks.isAwaiting) return;
    // It may have named the job only since.
    const taskId = newest.taskId || this.requests.taskAtWork();
    tasks.haltWhenSeen({ ...newest, taskId, undo: 'pause' });
  }

  private async haltBehindOrders(halt: Halt, kind: OrderKind): Promise<void> {
    // What the machine is told to begin may overtake a pause.
    const open = [...this.open].filter((each) =>
      halt === 'stop'
        ? each.order.signal.aborted && !this.hasBegun(each)
        : each.isWhole && each.order.kind === 'job',
    );
    // Whatever the machine names by now: it may be the cancelled job by another name.
    const isMeant = halt === 'stop' ? () => true : this.watchPause();
    const again = async () => isMeant() && this.ask(halt, kind);
    const haltRunning = () => (halt === 'stop' ? this.stopRunning(kind, open) : this.pauseRunning());
    if (open.length === 0) return haltRunning();
    again().catch(() => undefined);
    const answers = Promise.all(open.map(({ isAnswered }) => isAnswered));
    const inTime = withTimeout(answers, ANSWER_LIMIT_MS).catch(() => [false]);
    const isLate = sleep(SECOND_HALT_MS).then(() => true);
    if (await Promise.race([answers.then(() => false), isLate])) again().catch(() => undefined);

    if ((await inTime).every(Boolean)) {
      if (!isMeant()) throw new Error('the job has ended or given way to another');
      return haltRunning();
    }
    // The machine may still be at what was to give way to them.
    if (halt === 'stop' && !this.isStopConfirmed) this.stopWhenSeen(this.requests.taskAtWork());
    for (const { order } of open) this.tasks.haltWhenSeen({ ...order, undo: halt }, { isAwaited: true });
    again().catch(() => undefined);
    throw new UnansweredError(`${open.length} orders without an answer`);
  }

  /** The machine has begun the job: no stop can come ahead of it, though its answer may be lost. */
  protected hasBegun({ isWhole, order: { taskId = '' }, namedBefore }: OpenOrder): boolean {
    return isWhole && !namedBefore.has(taskId) && this.tasks.jobs.begun.has(taskId);
  }

  private async stopRunning(kind: OrderKind, withdrawn: readonly OpenOrder[]): Promise<void> {
    const { tasks } = this;
    const taskId = this.requests.taskAtWork();
    // Also another phone's frame: the job that follows it is none by a new name.
    const isKnown = taskId !== '' || tasks.frames.isAtWork || isFramingState(this.ext);
    const { newest } = this;
    const nextStep = () => this.nextStepOf(kind, taskId);
    // One that tells to be idle only behind the stop has obeyed it.
    const resting = tasks.isBetweenSteps ? nextStep() : undefined;
    let missed: Work | undefined;
    const stop = () => {
      const wasAtRest = endStages.includes(tasks.lastState);
      return this.ask('stop', kind).catch(async (error) => {
        const isRefused = mayBeRefusal(error);
        // There may be nothing to stop yet. A late refusal says nothing of what was sent since.
        if (isRefused && newest === this.newest) this.haltUnseen(kind);
        const isAtRest = await isRefusedAtRest(this.ext, error, this.requests.askState);
        if (isAtRest || (isRefused && tasks.isBetweenSteps)) {
          this.isStopConfirmed = true;
          const isNamed = kind === 'job' && taskId !== '';
          const mayGoOn = tasks.isBetweenSteps || (isNamed && currentProcessingState(this.ext) === 'IDLE');
          if (mayGoOn) missed = nextStep();
          return;
        }
        // It may have begun, or gone on, only behind the stop that it has refused.
        const isNextStep = resting !== undefined && (kind === 'job' || tasks.isFraming);
        const isMeant = newest === this.newest && (isNextStep || (!this.isJobWanted && tasks.isOwn));
        if (!wasAtRest || !isRefused || !isMeant) throw error;
        await this.ask('stop', kind);
      });
    };
    const isWanted = () => this.isStopping && !this.isStopConfirmed;
    try {
      await this.untilAnswered('stop', () => tellUntilAnswered(stop, isWanted));
      await this.makeSureOfStop(kind, isKnown ? taskId : undefined);
      if (tasks.isBetweenSteps) missed ??= resting;
      if (missed && (await this.worksAgain(missed))) {
        await this.makeSureOfStop(this.stopping.has('job') ? 'job' : kind, missed.taskId);
      }
      this.stops++;
    } catch (error) {
      // A later stop may have been confirmed, and what is at work since is wanted.
      if (!isRefusal(error) && !this.isStopConfirmed) {
        this.stopWhenSeen(taskId, withdrawn);
        if (resting) tasks.haltWhenSeen(resting, { isAtWork: true });
      }
      this.failHalt(error);
    }
    if (tasks.isAwaiting) throw new UnansweredError('an order before it');
  }

  /** A cancel ends frames, too. At rest the machine may name no task. */
  private nextStepOf(kind: OrderKind, taskId = this.requests.taskAtWork()): Work {
    const { frames, jobs } = this.tasks;
    return { kind: frames.isBetweenRounds ? 'frame' : kind, taskId: taskId || jobs.lastTask };
  }

  /**
   * Whether the machine was only between two steps. It is stopped as soon as the next one is heard of, which it need not
   * report.
   */
  private async worksAgain(work: Work): Promise<boolean> {
    const { ext, requests, tasks } = this;
    const look = () => isStateTold(ext, requests.askState);
    tasks.haltNextStep(work);
    // A cancel may have joined the stop of a frame.
    if (work.kind === 'frame' && this.stopping.has('job')) tasks.haltNextStep({ ...work, kind: 'job' });
    startLimit(2 * NEXT_STEP_MS, () => void look());
    await pause(NEXT_STEP_MS);
    await look();
    if (work.kind === 'frame' && tasks.isFraming) return true;
    const isForJob = work.kind === 'job' || this.stopping.has('job');
    return isForJob && isProcessingState(ext) && ['', work.taskId].includes(requests.taskAtWork());
  }

  /** Belongs ahead of a pause that may be sent later: he may have gone on since, cancelled, or sent the next job. */
  private watchPause(): () => boolean {
    const { newest, stops } = this;
    return () => newest === this.newest && (this.isJobWanted || stops === this.stops);
  }

  private async pauseRunning(): Promise<void> {
    const isAtWork = () => workingStages.includes(this.tasks.lastState);
    const wasAtWork = isAtWork();
    const isMeant = this.watchPause();
    const isWanted = () => this.halting.has('pause') && isMeant() && !this.isStopping;
    const pause = () => tellUntilAnswered(() => this.ask('pause', 'job'), isWanted);
    try {
      const hasReported = await this.untilAnswered('pause', pause);
      const isPaused = await this.requests.isPaused?.(hasReported);
      if (isPaused === false) throw new Error('the machine works on');
    } catch (error) {
      // Its lid or button may have held the job already.
      if (mayBeRefusal(error) && (await this.isSeenIn('PAUSE_PROCESS'))) return;
      // Or it has begun only behind the pause that it has refused.
      if (mayBeRefusal(error) && !wasAtWork && isAtWork() && isWanted()) return this.pauseRunning();
      this.failHalt(error);
    }
  }

  private failHalt(error: unknown): never {
    if (isRefusal(error)) throw error;
    if (!this.ext.connected) raiseCommonError(CommonError.DISCONNECTED);
    throw isNotSent(error) ? error : new UnansweredError(error);
  }

  /**
   * The answer to a stop or a pause may be slow or lost: its report counts for one. Tells whether the machine has reported
   * its state meanwhile.
   */
  private async untilAnswered(halt: Halt, send: () => Promise<void>): Promise<boolean> {
    const isHalted = () => currentProcessingState(this.ext) === halted[halt];
    const wasHalted = isHalted();
    let hasReported = false;
    const note = (...[, news]: ExtEventArgs['UPDATE_DEVICE_INFO']) => {
      if (news?.currentStatus === undefined) return;
      hasReported = true;
      if (wasHalted || !isHalted()) return;
      this.ext.emit('HALT_ANSWERED');
      this.onAnswer.get(halt)?.();
    };
    const answered = new Promise<void>((resolve) => this.onAnswer.set(halt, resolve));
    this.ext.on('UPDATE_DEVICE_INFO', note);
    try {
      await Promise.race([send(), answered]);
    } finally {
      this.ext.off('UPDATE_DEVICE_INFO', note);
    }
    return hasReported;
  }

  /** A job whose cancel got no answer is stopped as soon as the machine is heard of again. */
  private stopWhenSeen(taskId: string, withdrawn: readonly OpenOrder[] = []): void {
    const { stopping, tasks } = this;
    if (stopping.size === 0) return;
    const work: Work[] = tasks.mayBeAtWork ? [...stopping].map((kind) => ({ kind, taskId })) : [];
    if (tasks.frames.mayRun) work.push({ kind: 'frame' });
    // The machine may not have named it yet.
    if (stopping.has('job') && tasks.jobs.mayBeThere) work.push({ kind: 'job', taskId: tasks.jobs.taskId });
    // The machine may have got more of them than the phone knows.
    work.push(...withdrawn.map(({ work }) => work));
    if (stopping.has('job')) tasks.haltReplaced();
    for (const each of work) tasks.haltWhenSeen(each, { isAtWork: true });
  }

  /** Whether the machine has refused a pause because it doesn't work, also by what it tells now. */
  async isSeenIn(stage: 'BEFORE_START' | 'PAUSE_PROCESS'): Promise<boolean> {
    const isHeld = () => currentProcessingState(this.ext) === stage;
    const isTold = isHeld() && (await this.requests.isPaused?.(false).catch(() => false));
    return isTold === true && isHeld();
  }

  private async makeSureOfStop(kind: OrderKind, taskBefore?: string): Promise<void> {
    const { requests, tasks } = this;
    if (!requests.isStopped) return tasks.noteStop();
    const hasStopped = async () => {
      if (await requests.isStopped!()) return true;
      // Another phone may have begun the next job already, unless this is only the name of the same one.
      const taskId = requests.taskAtWork();
      return taskBefore !== undefined && taskId !== taskBefore && tasks.isOthers(taskId);
    };
    this.isStopConfirmed = false;
    if (!(await hasStopped())) {
      // One that is about to end may refuse it.
      await this.ask('stop', kind).catch((error) => {
        if (!isRefusal(error)) throw error;
      });
      this.isStopConfirmed = false;
      if (!(await hasStopped())) throw new Error('the machine keeps its job');
    }
    this.isStopConfirmed = true;
    // Its answer alone was not enough: it may go on behind that, or the cloud has answered in its place.
    tasks.noteStop();
    this.haltUnseen(kind);
  }

  /**
   * The machine may take up later still what it was sent. Who ends his frame as his job is on its way wants that, and so does
   * he whose old job is ended because the machine has begun it late.
   */
  private haltUnseen(kind: OrderKind): void {
    const { tasks } = this;
    const isForJob = kind === 'job' && !tasks.isEnding;
    if (isForJob || !this.isJobWanted) tasks.haltUnseen('job');
    tasks.haltUnseen('frame');
  }

  private async ask(halt: Halt, kind: OrderKind): Promise<void> {
    const { requests } = this;
    const name = halt === 'stop' && kind === 'frame' ? requests.stopFrame : undefined;
    const onAnswer = this.onAnswer.get(halt);
    const send = async () => {
      await askByEveryRoad(this.ext, name ?? requests[halt]);
      onAnswer?.();
    };
    await (halt === 'stop' ? this.followStop(send, kind) : send());
  }

  private async followStop(send: () => Promise<void>, kind: OrderKind): Promise<void> {
    const { newest } = this;
    this.isStopConfirmed = false;
    this.stopsOnTheirWay++;
    try {
      await send();
      // A late answer says nothing of what was sent since.
      this.isStopConfirmed ||= newest === this.newest;
      if (kind === 'job') this.tasks.stopInsteadOfPause();
    } catch (error) {
      // The answer to an earlier or later one still holds, and one that is still on its way may be lost.
      if (isRefusal(error) && this.stopsOnTheirWay === 1) this.isStopConfirmed = true;
      throw error;
    } finally {
      this.stopsOnTheirWay--;
    }
  }

  /** Fails while the machine may still be at what was cancelled before. */
  async settleLastStop(kind: OrderKind): Promise<void> {
    const isReplaced = [...this.open].some(
      (each) => each.isWhole && each.order.signal.aborted && !this.hasBegun(each),
    );
    const stopping = this.halting.get('stop') ?? (isReplaced ? this.halt('stop', kind) : undefined);
    const settled = async () => {
      await stopping?.catch(() => undefined);
      // It was not meant for the job that another phone has begun since.
      const isTaken = isProcessingState(this.ext) && this.tasks.isOthers(this.requests.taskAtWork());
      if (!this.isStopConfirmed && !isTaken) await this.ask('stop', kind);
    };
    try {
      await withTimeout(settled, STOP_LIMIT_MS);
    } catch (error) {
      if (!isRefusal(error)) throw new Error('the machine has not confirmed the last stop', { cause: error });
      this.isStopConfirmed = true;
    }
  }
}
