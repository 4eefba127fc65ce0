import type { Turns } from '../core/runs/turns';

/**
 * Of a machine and what hangs on it, one is updated at a time: a machine that restarts with its new firmware would
 * cut off what an accessory burns. Each update takes the lock before it downloads anything.
 */
export class UpdateLock {
  constructor(private readonly turns: Turns) {}

  get isHeld(): boolean {
    return this.turns.isAt('update');
  }

  /** Fails while the machine is at something else. A head on its way comes to rest first. The result gives the lock back. */
  take(): () => void {
    return this.turns.begin('update', { waits: true }).end;
  }
}
