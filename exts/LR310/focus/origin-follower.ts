import type { Logger } from '@/common/log';
import type { HomingEnd } from './focus-coordinator';

/** After its first stage, a homing may begin to raise the head within this time, in ms. */
const PROBE_MS = 1500;
const RISE_MS = 60_000;

export interface OriginFollowerOptions {
  onSettled(end: HomingEnd): void;
  /** Returns the function that stops the timer. */
  startTimer(run: () => void, ms: number): () => void;
  logger: Pick<Logger, 'log'>;
}

/** Follows a homing that was started elsewhere, at the machine's panel for example. */
export class Lr310OriginFollower {
  private state: 'idle' | 'probing' | 'awaitingSecondStage' = 'idle';
  private stopTimer?: () => void;

  constructor(private readonly options: OriginFollowerOptions) {}

  get isFollowing(): boolean {
    return this.state !== 'idle';
  }

  noteFirstStageFinished(): void {
    this.enter('probing');
    this.stopTimer = this.options.startTimer(() => this.settle('atPlane'), PROBE_MS);
  }

  /** Whether the report belongs to the homing that is followed. */
  noteSecondStageStarted(): boolean {
    if (this.state !== 'probing') return false;
    this.enter('awaitingSecondStage');
    this.stopTimer = this.options.startTimer(() => this.settle('atPlane'), RISE_MS);
    return true;
  }

  noteSecondStageDone(outcome: 'finished' | 'stopped'): boolean {
    if (this.state !== 'awaitingSecondStage') return false;
    this.settle(outcome === 'finished' ? 'atPlane' : 'elsewhere');
    return true;
  }

  reset(): void {
    if (!this.isFollowing && !this.stopTimer) return;
    this.options.logger.log('[focus] origin follower reset', this.state);
    this.enter('idle');
  }

  private settle(end: HomingEnd): void {
    this.enter('idle');
    this.options.onSettled(end);
  }

  private enter(state: typeof this.state): void {
    this.stopTimer?.();
    this.stopTimer = undefined;
    this.state = state;
  }
}
