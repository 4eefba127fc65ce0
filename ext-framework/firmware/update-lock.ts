import type { Turns } from '../core/runs/turns';

/**
 * Allows one update at a time for a machine and its accessories: a machine that restarts with new firmware would interrupt
 * the installation of an accessory. Each update takes the lock before it downloads anything.
 */
export class UpdateLock {
  constructor(private readonly turns: Turns) {}

  get isHeld(): boolean {
    return this.turns.isAt('update');
  }

  /**
   * Throws while the machine does something else, but waits until a moving head has stopped. The result releases the lock.
   */
  take(): () => void {
    return this.turns.begin('update', { waits: true }).end;
  }
}
