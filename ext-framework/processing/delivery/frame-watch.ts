import { type AwakeTime, measureAwake } from '@/common/sleep-watch';
import { endStages } from '../../contract/job-stages';

/** An order without an answer may be taken up for so long. A sleep of the phone takes nothing away from it. */
export const TAKEN_UP_MS = 30_000;

interface Frame {
  isSeen: boolean;
  /** It takes the place of the own one at work, and the machine may tell nothing of that. */
  isInPlace: boolean;
  /** How many others the machine may begin before it. */
  ahead: number;
  /** As which the machine has told of it last. */
  stage?: string;
  age: AwakeTime;
}

/** Tells whether the frame that the machine runs is the one that this app has sent last. */
export class FrameWatch {
  private frame?: Frame;
  /** It was at work until the machine told to be idle, which may be for a moment only. */
  private resting?: Frame;
  // These are about whatever the machine frames, also for another phone.
  private wasFraming = false;
  private hasEnded = true;
  isHeld = false;
  /** The machine has told to be idle only just now: the next round may follow. */
  isBetweenRounds = false;

  constructor(private readonly isFraming: () => boolean) {}

  /** The machine is told to begin another one. The result is for one that it has refused. */
  note(): () => void {
    const { frame: before, hasEnded } = this;
    const isInPlace = this.isAtWork;
    const ahead = this.isDue && !isInPlace ? this.frame!.ahead + 1 : 0;
    const frame: Frame = { isSeen: false, isInPlace, ahead, age: measureAwake(TAKEN_UP_MS) };
    this.frame = frame;
    this.noteRest();
    this.hasEnded = false;
    return () => {
      if (this.frame !== frame) return;
      // What the machine has told since was about the one before.
      if (before) before.isSeen ||= frame.isSeen;
      this.frame = this.hasEnded ? undefined : before;
      this.hasEnded ||= hasEnded;
    };
  }

  forget(): void {
    this.frame = undefined;
    this.noteRest();
  }

  /** The machine was stopped, or has been idle for long: what it frames from now on is another one. */
  noteRest(): void {
    this.resting = undefined;
    this.isBetweenRounds = false;
  }

  /** An open lid or the machine's button holds it, or does so no longer: some machines report themselves idle meanwhile. */
  hold(isHeld: boolean): void {
    if (this.isHeld) this.hasEnded = true;
    this.isHeld = isHeld;
  }

  /** Until its task is told, a job that was taken back may have passed for the frame. */
  follow(state: string, isTakenBack = false): void {
    const isFraming = this.isFraming();
    this.isBetweenRounds = state === 'IDLE' && (this.isBetweenRounds || this.wasFraming);
    if (this.wasFraming && !isFraming) {
      this.hasEnded = true;
      if (isTakenBack && this.frame) this.frame.isSeen = false;
    }
    this.wasFraming = isFraming;
    // A lost machine tells nothing.
    if (state !== 'IDLE' && state !== 'DISCONNECT') this.endRest(state, isFraming);
    const { frame } = this;
    if (!frame) return;
    if (isFraming) {
      frame.isSeen ||= frame.age.elapsed < TAKEN_UP_MS;
      frame.stage = state;
    } else if (endStages.includes(state)) this.noteEnd(frame, state);
  }

  /** The machine has begun a named job. It may never tell the end of the frame whose place that has taken. */
  noteJob(): void {
    if (this.frame) this.noteEnd(this.frame);
  }

  /** Behind its rest the machine goes on with the frame, or is at something else. */
  private endRest(state: string, isFraming: boolean): void {
    if (!this.resting) return;
    // Another phone's job without a name passes for it only until it begins.
    const isBack = isFraming && state === this.resting.stage;
    this.frame = this.resting = isBack ? this.resting : undefined;
  }

  private noteEnd(frame: Frame, state?: string): void {
    frame.isInPlace = false;
    if (!frame.isSeen) return;
    if (frame.ahead > 0) {
      // That was one before it.
      Object.assign(frame, { isSeen: false, ahead: frame.ahead - 1 });
      return;
    }
    if (state === 'IDLE') this.resting = frame;
    this.frame = undefined;
  }

  /** The machine has told the end of the last one, whoever's it was, and was sent no other. */
  get isOver(): boolean {
    return this.hasEnded && !this.isHeld && !this.isFraming();
  }

  /** The machine has not told of it yet. */
  get isDue(): boolean {
    const { frame } = this;
    return frame !== undefined && !frame.isSeen && frame.age.elapsed < TAKEN_UP_MS;
  }

  get isAtWork(): boolean {
    const { frame } = this;
    return frame !== undefined && (frame.isSeen || frame.isInPlace) && this.isFraming();
  }

  /** It was not seen to end. */
  get mayRun(): boolean {
    return this.frame?.isSeen === true || this.frame?.isInPlace === true || this.isDue;
  }
}
