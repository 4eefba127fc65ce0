import { startLimit } from '@/common/timing';
import type { DeviceExtBase } from '../../core/base/device-ext-base';

/** A machine within reach answers a stop or a pause in less time. */
const ANSWER_MS = 3000;

type HeardExt = Pick<DeviceExtBase, 'on' | 'off'>;

/**
 * Calls back when a stop or a pause gets no answer for too long. After its answer the machine may still need a while to
 * stop. Returns the function that ends the watch.
 */
export function watchForAnswer(ext: HeardExt, onSilent: () => void): () => void {
  const endLimit = startLimit(ANSWER_MS, onSilent);
  ext.on('HALT_ANSWERED', endLimit);
  return () => {
    endLimit();
    ext.off('HALT_ANSWERED', endLimit);
  };
}

/** Settles as the stop or pause does, or fails with "Timed out" when that gets no answer. The request itself goes on. */
export async function whileAnswered<T>(ext: HeardExt, halt: () => Promise<T>): Promise<T> {
  let endWatch = () => {};
  const silence = new Promise<never>((_, reject) => {
    endWatch = watchForAnswer(ext, () => reject(new Error('Timed out')));
  });
  try {
    return await Promise.race([halt(), silence]);
  } finally {
    endWatch();
  }
}
