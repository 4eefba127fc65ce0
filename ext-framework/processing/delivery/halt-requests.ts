import { pause, startLimit } from '@/common/timing';
import type { ExtEventArgs } from '../../contract/ext-events';
import { LONGEST_REST_MS } from '../../contract/job-stages';
import type { OrderKind } from '../../contract/orders';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { isNotSent, isRefusal, UnansweredError } from '../../core/errors/order-failures';
import { currentProcessingState } from '../../core/job/processing-state';
import type { Halt, JobRequests, Order, Work } from './job-requests';
import { askByEveryRoad } from './roads';
import { TaskWatch } from './task-watch';

/** The state that a machine reports after a stop or a pause. */
const halted: Readonly<Record<Halt, string>> = { stop: 'CANCEL_PROCESS', pause: 'PAUSE_PROCESS' };

/** How long a machine usually rests between two steps of its job. */
const NEXT_STEP_MS = 1000;
/** When the machine is asked again whether it has gone on after a longer rest. */
const LATE_STEPS_MS = [2000, 5000, 10_000, 15_000, LONGEST_REST_MS - 500];

/** Sends stops and pauses to the machine, and decides what counts as their answer. */
export abstract class HaltRequests {
  readonly tasks: TaskWatch;
  /** The order that the machine was sent last. */
  newest?: Order;
  /** The stop and the pause under way. */
  protected readonly halting = new Map<Halt, Promise<void>>();
  protected isStopConfirmed = true;
  private stopsOnTheirWay = 0;
  /** The first answer ends the wait, whichever tap's request it is for. Requests from before the wait don't count. */
  private readonly onAnswer = new Map<Halt, () => void>();

  constructor(
    protected readonly ext: DeviceExtBase,
    protected readonly requests: JobRequests,
  ) {
    this.tasks = new TaskWatch(ext, requests, ({ undo, kind }) => this.carryOut(undo, kind));
  }

  /** Stops or pauses work that was withdrawn before. If this fails, the machine's next report leads here again. */
  protected abstract carryOut(halt: Halt, kind: OrderKind): Promise<void>;

  get isStopping(): boolean {
    return this.halting.has('stop');
  }

  /** The last order is a job that nobody has withdrawn. */
  get isJobWanted(): boolean {
    return this.newest?.kind === 'job' && !this.newest.signal.aborted;
  }

  protected async ask(halt: Halt, kind: OrderKind): Promise<void> {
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
      // A late answer says nothing about orders that were sent since.
      this.isStopConfirmed ||= newest === this.newest;
      if (kind === 'job') this.tasks.unwanted.stopInsteadOfPause();
    } catch (error) {
      // With other stops around, a refusal says nothing: their answers still hold, and one that is on its way may get lost.
      if (isRefusal(error) && this.stopsOnTheirWay === 1) this.isStopConfirmed = true;
      throw error;
    } finally {
      this.stopsOnTheirWay--;
    }
  }

  /**
   * The answer to a stop or a pause may be slow or lost, so the machine's report counts as one. Answers whether the machine
   * has reported its state meanwhile.
   */
  protected async untilAnswered(halt: Halt, send: () => Promise<void>): Promise<boolean> {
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

  /**
   * For a machine that rests: stops or pauses it as soon as its next step is noticed, which it need not report. Settles when
   * that step has usually begun.
   */
  protected async haltNextStep(work: Work): Promise<void> {
    this.tasks.haltNextStep(work);
    this.lookLater();
    await pause(NEXT_STEP_MS);
    await this.tasks.hearState();
  }

  /** For a cancel: a machine that has been idle since it was connected may only rest, too. */
  haltFoundJob(): void {
    if (this.tasks.haltFoundJob()) this.lookLater();
  }

  private lookLater(): void {
    for (const ms of LATE_STEPS_MS) startLimit(ms, () => void this.tasks.hearState());
  }

  protected failHalt(error: unknown): never {
    if (isRefusal(error)) throw error;
    if (!this.ext.connected) raiseCommonError(CommonError.DISCONNECTED);
    throw isNotSent(error) ? error : new UnansweredError(error);
  }
}
