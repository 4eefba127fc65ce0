import { sleep } from '@/common/timing';
import { FRAMING_STATES } from '../../contract/job-stages';
import type { MachineFrame } from '../../contract/machine-job';
import { isRefusal } from '../../core/errors/order-failures';
import { isAtWork } from '../../core/job/processing-state';
import type { DeliveringExt } from './delivering-ext';

const BUSY_MS = 1000;

export interface FrameOptions {
  /** Goes round until it is stopped, by default. Not every model can do otherwise. */
  loop?: boolean;
}

/** The frame of a machine that gets it by its `delivery`. A model brings its checks and what sends a program. */
export abstract class DeliveredFrame<E extends DeliveringExt = DeliveringExt> implements MachineFrame {
  /** How many are being checked or sent. A change may end the frame before it meanwhile. */
  private underWay = 0;

  constructor(protected readonly ext: E) {}

  /** The signal belongs into every request, and is asked behind every check. */
  protected abstract send(program: string, ordered: AbortSignal, options: FrameOptions): Promise<unknown>;
  /** The same for a program that takes the place of the one that frames. Not every machine can change it. */
  protected async sendInPlace(
    program: string,
    ordered: AbortSignal,
    options: FrameOptions,
  ): Promise<unknown> {
    await this.makeRoom();
    ordered.throwIfAborted();
    return this.send(program, ordered, options);
  }
  /** For models with more to end. */
  protected halt(stop: () => Promise<void>): Promise<void> {
    return stop();
  }

  async start(program: string, options: FrameOptions = {}): Promise<void> {
    const ordered = this.ext.orders.begin('frame');
    if (!program?.trim()) throw new Error('There is no framing program.');
    await this.deliver(ordered, () => this.send(program, ordered, options));
  }

  /**
   * Native screens hold changes of the outline back for a moment: the last one may come behind the end of the frame, also
   * behind one at the machine, where somebody may have a hand in it.
   */
  async replace(program: string, options: FrameOptions = {}): Promise<void> {
    const isOver = this.underWay === 0 && this.ext.delivery.frames.isOver;
    const ordered = this.ext.orders.beginChange('frame', isOver);
    ordered.throwIfAborted();
    await this.deliver(ordered, () => this.sendInPlace(program, ordered, options));
  }

  end(): Promise<void> {
    return this.halt(() => this.ext.delivery.stopFrame());
  }

  get isRunning(): boolean {
    return this.isTold || this.ext.delivery.frames.isDue;
  }

  get mayRun(): boolean {
    return this.ext.delivery.frames.mayRun;
  }

  /** Some machines tell of a frame as of a job. */
  private get isTold(): boolean {
    const { deviceInfo, delivery } = this.ext;
    return FRAMING_STATES.includes(deviceInfo.currentStatus ?? '') || delivery.frames.isAtWork;
  }

  /** Nobody is there to tap once more when a machine refuses it that is only busy for a moment. */
  async abandon(): Promise<void> {
    const { connected, delivery } = this.ext;
    if (!this.isTold && !delivery.frames.isHeld && !delivery.frames.isBetweenRounds) {
      // Without its link a machine tells of none. What it may begin only later is refused last, as that lasts longer.
      if (!connected && this.mayRun) delivery.stopFrameWhenSeen();
      // Its own one may go on behind another word of the machine, such as that it warms up.
      const isOver = delivery.frames.isOver && !this.mayRun;
      const mayBeUnheard = connected && !isOver && !isAtWork(this.ext);
      delivery.dropFrame();
      // Only the report of its beginning may have got lost: nobody would end it any more.
      if (!mayBeUnheard || !(await delivery.hearState()) || !this.isTold) return;
    }
    await this.end().catch(async (error) => {
      if (!isRefusal(error)) throw error;
      await sleep(BUSY_MS);
      await this.end().catch((again) => {
        if (isRefusal(again)) delivery.stopFrameWhenSeen();
        throw again;
      });
    });
  }

  /** Ends the frame that runs, for another one that has been ordered already. */
  makeRoom(): Promise<void> {
    return this.halt(() => this.ext.delivery.makeRoomForFrame());
  }

  private async deliver(ordered: AbortSignal, send: () => Promise<unknown>): Promise<void> {
    this.underWay++;
    try {
      await send();
    } catch (error) {
      // What has ended the order also says why its transfer was broken off.
      ordered.throwIfAborted();
      throw error;
    } finally {
      this.underWay--;
    }
  }
}
