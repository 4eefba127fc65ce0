import { sleep } from '@/common/timing';
import { NotOrderedError } from '../../core/errors/order-failures';
import type { UploadAttempt } from './upload-attempt';

/** How long the phone may take to end what it was told to. */
const BREAK_OFF_MS = 3000;

const LEFT = 'left';

/** Nobody waits any more for what becomes of a transfer, cancelled or not: even its last bytes are not wanted. */
export function leaveTransfer(upload: UploadAttempt, cause: unknown): void {
  upload.signal.dispatchEvent(new Event(LEFT));
  upload.cancel(new Error('nobody waits for the transfer', { cause }));
}

/**
 * A job that the phone sends, with the order in its address. Up to the last byte a cancel breaks it off; from then
 * on the machine has the order, and its answer is waited for.
 */
export class PhoneTransfer {
  private isWhole = false;
  private isLeft = false;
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
    const leave = () => {
      this.isLeft = true;
      this.breakOff();
    };
    signal.addEventListener(LEFT, leave, { once: true });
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
    const end = () => {
      this.cancel = undefined;
    };
    sending.then(end, end);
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
    const isTooLate = this.isWhole && !this.isLeft;
    if (!this.signal.aborted || isTooLate || !this.cancel) return;
    this.cancel();
    this.onBrokenOff();
  }
}
