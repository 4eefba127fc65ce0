import { sleep } from '@/common/timing';
import { NotOrderedError } from './job-requests';

/** How long the phone may take to end what it was told to. */
const BREAK_OFF_MS = 3000;

/** Nobody waits any more for what becomes of a transfer: even its last bytes are not wanted. */
export class TransferLeft extends Error {
  override readonly name = 'TransferLeft';

  constructor(cause: unknown) {
    super('nobody waits for the transfer', { cause });
  }
}

/**
 * A job that the phone sends, with the order in its address. Up to the last byte a cancel breaks it off; from then
 * on the machine has the order, and its answer is waited for.
 */
export class PhoneTransfer {
  private isWhole = false;
  private cancel?: () => void;
  private onBrokenOff!: () => void;
  private readonly brokenOff = new Promise<void>((resolve) => {
    this.onBrokenOff = resolve;
  });

  constructor(
    private readonly signal: AbortSignal,
    private readonly onWhole: () => void,
  ) {
    signal.addEventListener('abort', () => this.breakOff(), { once: true });
  }

  /** Takes the function that ends the phone's transfer. */
  readonly onCancel = (cancel: () => void): void => {
    this.cancel = cancel;
    this.breakOff();
  };

  /** Some phones tell percent and others a fraction: a 1 may be either. */
  follow(progress: number): void {
    this.isWhole = progress === 1 || progress >= 100;
    if (this.isWhole) this.onWhole();
    this.breakOff();
  }

  async settle<T>(sending: Promise<T>): Promise<T> {
    const tooLate = this.brokenOff
      .then(() => sleep(BREAK_OFF_MS))
      .then(() => Promise.reject<T>(new Error('canceled')));
    try {
      return await Promise.race([sending, tooLate]);
    } catch (error) {
      if (this.isWhole) throw error;
      throw new NotOrderedError('The transfer was broken off.', { cause: error });
    }
  }

  private breakOff(): void {
    const { aborted, reason } = this.signal;
    const isTooLate = this.isWhole && !(reason instanceof TransferLeft);
    if (!aborted || isTooLate || !this.cancel) return;
    this.cancel();
    this.onBrokenOff();
  }
}
