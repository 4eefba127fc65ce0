import { type AwakeTime, measureAwake } from '@/common/sleep-watch';
import { endStages } from '../../contract/job-stages';
import { TAKEN_UP_MS } from './job-requests';

interface Frame {
  isSeen: boolean;
  /** The frame replaces this app's running one, which the machine may not report. */
  isInPlace: boolean;
  /** How many other frames the machine may begin before this one. */
  ahead: number;
  /** The state in which the machine has last reported this frame. */
  stage?: string;
  age: AwakeTime;
}

/** Tells whether the frame that the machine runs is the one that this app has sent last. */
export class FrameWatch {
  private frame?: Frame;
  /** The frame that was running until the machine reported that it is idle, perhaps only for a moment. */
  private resting?: Frame;
  // These are about any frame that the machine runs, also for another phone.
  private wasFraming = false;
  private hasEnded = true;
  isHeld = false;
  /** The machine has confirmed the stop of this app's last frame, and has not begun another one since. */
  isStopped = false;
  /** The machine has only just reported that it is idle: the next round of the frame may follow. */
  isBetweenRounds = false;

  constructor(private readonly isFraming: () => boolean) {}

  /** The machine is told to begin another frame. Call the result if it refuses. */
  note(): () => void {
    const { frame: before, hasEnded } = this;
    const isInPlace = this.isAtWork;
    const ahead = this.isDue && !isInPlace ? this.frame!.ahead + 1 : 0;
    const frame: Frame = { isSeen: false, isInPlace, ahead, age: measureAwake(TAKEN_UP_MS) };
    this.frame = frame;
    this.noteRest();
    this.hasEnded = this.isStopped = false;
    return () => {
      if (this.frame !== frame) return;
      // What the machine has reported since was about the frame before.
      if (before) before.isSeen ||= frame.isSeen;
      this.frame = this.hasEnded ? undefined : before;
      this.hasEnded ||= hasEnded;
    };
  }

  forget(): void {
    this.frame = undefined;
    this.noteRest();
  }

  /** The machine was stopped, or has been idle for long: a frame that begins from now on is another one. */
  noteRest(): void {
    this.resting = undefined;
    this.isBetweenRounds = false;
  }

  /** The machine has confirmed a stop. A slow one may still begin a frame that it has not reported. */
  noteStop(): void {
    this.isStopped = !this.isDue;
  }

  /** Whether an open lid or the machine's button holds the frame. Some machines report that they are idle meanwhile. */
  hold(isHeld: boolean): void {
    if (this.isHeld) this.hasEnded = true;
    this.isHeld = isHeld;
  }

  /**
   * With `isTakenBack` the machine works on a cancelled job, which may have passed for the frame until its task was
   * reported.
   */
  follow(state: string, isTakenBack = false): void {
    const isFraming = this.isFraming();
    this.isBetweenRounds = state === 'IDLE' && (this.isBetweenRounds || this.wasFraming);
    if (isFraming) this.isStopped = false;
    if (this.wasFraming && !isFraming) {
      this.hasEnded = true;
      if (isTakenBack && this.frame) this.frame.isSeen = false;
    }
    this.wasFraming = isFraming;
    // A disconnected machine reports nothing.
    if (state !== 'IDLE' && state !== 'DISCONNECT') this.endRest(state, isFraming);
    const { frame } = this;
    if (!frame) return;
    if (isFraming) {
      frame.isSeen ||= frame.age.elapsed < TAKEN_UP_MS;
      frame.stage = state;
    } else if (endStages.includes(state)) this.noteEnd(frame, state);
  }

  /** The machine has begun a job with a task. It may never report the end of the frame that this job has replaced. */
  noteJob(): void {
    if (this.frame) this.noteEnd(this.frame);
  }

  /** After its rest the machine goes on with the frame, or does something else. */
  private endRest(state: string, isFraming: boolean): void {
    if (!this.resting) return;
    // Another phone's job without a task may pass for the frame, but only until it begins.
    const isBack = isFraming && state === this.resting.stage;
    this.frame = this.resting = isBack ? this.resting : undefined;
  }

  private noteEnd(frame: Frame, state?: string): void {
    frame.isInPlace = false;
    if (!frame.isSeen) return;
    if (frame.ahead > 0) {
      // That was the end of a frame before this one.
      Object.assign(frame, { isSeen: false, ahead: frame.ahead - 1 });
      return;
    }
    if (state === 'IDLE') this.resting = frame;
    this.frame = undefined;
  }

  /** The machine has reported the end of its last frame, whoever's it was, and was sent no other. */
  get isOver(): boolean {
    return this.hasEnded && !this.isHeld && !this.isFraming();
  }

  /** The machine has not reported the frame yet. */
  get isDue(): boolean {
    const { frame } = this;
    return frame !== undefined && !frame.isSeen && frame.age.elapsed < TAKEN_UP_MS;
  }

  get isAtWork(): boolean {
    const { frame } = this;
    return frame !== undefined && (frame.isSeen || frame.isInPlace) && this.isFraming();
  }

  /** The frame was not seen to end. */
  get mayRun(): boolean {
    return this.frame?.isSeen === true || this.frame?.isInPlace === true || this.isDue;
  }
}
