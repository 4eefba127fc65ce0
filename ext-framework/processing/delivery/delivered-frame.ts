import { sleep } from '@/common/timing';
import { FRAMING_STATES } from '../../contract/job-stages';
import type { MachineFrame } from '../../contract/machine-job';
import { isRefusal } from '../../core/errors/order-failures';
import { isAtWork } from '../../core/job/processing-state';
import type { DeliveringExt } from './delivering-ext';

const BUSY_MS = 1000;

export interface FrameOptions {
  /** The frame is repeated until it is stopped, by default. Not every model can frame only once. */
  loop?: boolean;
}

/** The frame of a machine that gets it through its `delivery`. A model brings its checks and sends the program. */
export abstract class DeliveredFrame<E extends DeliveringExt = DeliveringExt> implements MachineFrame {
  /** How many frames are being checked or sent. While there is one, the frame before it may have ended only to make room. */
  private underWay = 0;

  constructor(protected readonly ext: E) {}

  /** Pass the signal to every request, and check it after every check. */
  protected abstract send(program: string, ordered: AbortSignal, options: FrameOptions): Promise<unknown>;
  /** Sends a program that replaces the running one. By default that is ended first, as not every machine can change it. */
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
   * Native screens hold changes of the outline back for a moment, so the last one may come after the frame has ended. It
   * must not begin again then: if the frame was ended at the machine, somebody may have a hand in it.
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

  /** Some machines report a frame like a job. */
  private get isTold(): boolean {
    const { deviceInfo, delivery } = this.ext;
    return FRAMING_STATES.includes(deviceInfo.currentStatus ?? '') || delivery.frames.isAtWork;
  }

  /**
   * Ends the frame when the user leaves. If the machine refuses because it is busy for a moment, the app tries again, as
   * nobody is there to tap once more.
   */
  async abandon(): Promise<void> {
    const { connected, delivery } = this.ext;
    if (!this.isTold && !delivery.frames.isHeld && !delivery.frames.isBetweenRounds) {
      // A disconnected machine can't report its frame, so it is stopped when it is found framing again. `dropFrame` comes
      // after this, as its stop is remembered for longer.
      if (!connected && this.mayRun) delivery.stopFrameWhenSeen();
      // This app's frame may still run though the machine reports something else, such as heating up.
      const isOver = delivery.frames.isOver && !this.mayRun;
      const mayBeUnheard = connected && !isOver && !isAtWork(this.ext);
      delivery.dropFrame();
      // If only the report of the frame's start got lost, nobody else would end the frame.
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

  /** Ends the running frame to make room for another one that has already been ordered. */
  makeRoom(): Promise<void> {
    return this.halt(() => this.ext.delivery.makeRoomForFrame());
  }

  private async deliver(ordered: AbortSignal, send: () => Promise<unknown>): Promise<void> {
    this.underWay++;
    try {
      await send();
    } catch (error) {
      // If the order was withdrawn, the reason for that explains the failure better than the broken transfer.
      ordered.throwIfAborted();
      throw error;
    } finally {
      this.underWay--;
    }
  }
}
