/**
 * For tests with a fake clock: lets the phone sleep. When it wakes up, each timer that is due runs once, before any waiting
 * answers.
 */
export function sleepPhone(seconds: number): void {
  const { clock } = setTimeout as unknown as { clock: { jump(ms: number): void } };
  clock.jump(seconds * 1000);
}
