/** The printer passes through some states on its way to others: these count only when they last. */
const CONFIRM_MS = 1500;

type Confirmation = 'pause' | 'idle';

/** What is not settled yet about a printer's state. */
export class ModeWatch {
  /** While a height is measured, the head also stands still. */
  isRanging = false;
  /** Its rests didn't count meanwhile, so that it has to tell once more what it is at. */
  hasRanged = false;
  private readonly timers = new Map<Confirmation, ReturnType<typeof setTimeout>>();

  isPending(name: Confirmation): boolean {
    return this.timers.has(name);
  }

  confirm(name: Confirmation, onConfirmed: () => void): void {
    this.cancel(name);
    const timer = setTimeout(() => {
      this.timers.delete(name);
      onConfirmed();
    }, CONFIRM_MS);
    this.timers.set(name, timer);
  }

  cancel(name: Confirmation): void {
    clearTimeout(this.timers.get(name));
    this.timers.delete(name);
  }

  /** Nothing that was underway is settled any more. */
  reset(): void {
    this.isRanging = false;
    this.cancel('pause');
    this.cancel('idle');
  }
}
