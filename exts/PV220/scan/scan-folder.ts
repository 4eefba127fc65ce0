import { hasPassed, timeLeft, withTimeout } from '@/common/timing';
import { CalibrationFailure, OTHER_SCANNED_KEY } from '../calibration/failures';

/**
 * By then, the scan of a printer that the user has left is over. Later, nobody would expect the waiting printer to move any
 * more.
 */
const LONGEST_WAIT_MS = 30_000;

interface Stay {
  readonly printer: object;
  uses: number;
  readonly over: Promise<void>;
  end(): void;
}

let stay: Stay | undefined;

function enter(printer: object): Stay {
  let end = () => {};
  const over = new Promise<void>((resolve) => {
    end = resolve;
  });
  return { printer, uses: 0, over, end };
}

/**
 * All UV printers share the folder for scans, so the phone's kit could read the parameters or pictures of another one. Work
 * for the same printer may run side by side. The next printer waits until that has ended, and fails when it takes too long.
 */
export async function inScanFolder<T>(
  printer: object,
  work: () => Promise<T>,
  signal?: AbortSignal,
): Promise<T> {
  const aborted = new Promise<void>((resolve) =>
    signal?.addEventListener('abort', () => resolve(), { once: true }),
  );
  signal?.throwIfAborted();
  const askedAt = Date.now();
  const refusal = new CalibrationFailure(OTHER_SCANNED_KEY, 'another printer is being scanned');
  while (stay && stay.printer !== printer) {
    await withTimeout(Promise.race([stay.over, aborted]), timeLeft(LONGEST_WAIT_MS, askedAt), refusal);
    signal?.throwIfAborted();
    // The phone may have slept meanwhile.
    if (hasPassed(LONGEST_WAIT_MS, askedAt)) throw refusal;
  }
  stay ??= enter(printer);
  const own = stay;
  own.uses++;
  try {
    return await work();
  } finally {
    if (--own.uses === 0) {
      stay = undefined;
      own.end();
    }
  }
}
