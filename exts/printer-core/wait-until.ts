import { startLimit } from '@/common/timing';

const POLL_MS = 100;

/** Answers whether the condition is met in time. What the printer reports while the phone sleeps still counts. */
export function waitUntil(isSo: () => boolean, ms: number): Promise<boolean> {
  return new Promise((resolve) => {
    const end = () => {
      clearInterval(timer);
      stopLimit();
      resolve(isSo());
    };
    const timer = setInterval(() => isSo() && end(), POLL_MS);
    const stopLimit = startLimit(ms, end);
    if (isSo()) end();
  });
}
