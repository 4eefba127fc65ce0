import { sleep, startLimit } from '@/common/timing';
import { NotOrderedError } from '../../core/errors/order-failures';
import type { UploadAttempt } from './upload-attempt';

/** How long the phone may take to break a transfer off. */
const BREAK_OFF_MS = 3000;
/**
 * For this long the answer to a complete job is waited for, even if nobody wants the job any more. If the phone has lost the
 * answer, no other job could begin.
 */
const ANSWER_MS = 12_000;

const LEFT = 'left';

/** Has the phone end its transfer, even if all of it has been sent. */
export const leaveAnswer = (signal: AbortSignal): boolean => signal.dispatchEvent(new Event(LEFT));

/** Nobody waits for the transfer any more, whether it was cancelled or not: not even its last bytes are wanted. */
export function leaveTransfer(upload: UploadAttempt, cause: unknown): void {
  leaveAnswer(upload.signal);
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
  private stopWaiting?: () => void;
  private onBrokenOff!: () => void;
  private readonly brokenOff = new Promise<void>((resolve) => {
    this.onBrokenOff = resolve;
  });

  constructor(
    private readonly signal: AbortSignal,
    private readonly onWhole: () => void,
  ) {
    signal.addEventListener('abort', () => this.breakOff(), { once: true });
    signal.addEventListener(LEFT, this.leave, { once: true });
  }

  private readonly leave = (): void => {
    this.isLeft = true;
    this.breakOff();
  };

  /** Takes the function that ends the phone's transfer. */
  readonly onCancel = (cancel: () => void): void => {
    this.cancel = cancel;
    this.breakOff();
  };

  /** Takes the share that has been sent, from 0 to 1. */
  follow(share: number): void {
    this.isWhole = share >= 1;
    if (this.isWhole) this.onWhole();
    this.breakOff();
  }

  async settle<T>(sending: Promise<T>): Promise<T> {
    const end = () => {
      this.cancel = undefined;
      this.stopWaiting?.();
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
    if (!this.signal.aborted || !this.cancel) return;
    if (this.isWhole && !this.isLeft) {
      this.stopWaiting ??= startLimit(ANSWER_MS, this.leave);
      return;
    }
    this.cancel();
    this.onBrokenOff();
  }
}
