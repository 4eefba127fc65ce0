/**
 * For tests with a fake clock: the phone sleeps. When it wakes, all timers that are due run at once, each of them once,
 * ahead of the answers that wait.
 */
export function sleepPhone(seconds: number): void {
  const { clock } = setTimeout as unknown as { clock: { jump(ms: number): void } };
  clock.jump(seconds * 1000);
}
