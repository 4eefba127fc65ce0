/** A limit to one wait at a time. */
export class Deadline {
  private timer: ReturnType<typeof setTimeout> | undefined;

  /** Takes the place of the limit before. */
  start(ms: number, onEnd: () => void): void {
    this.stop();
    this.timer = setTimeout(onEnd, ms);
  }

  stop(): void {
    clearTimeout(this.timer);
  }
}
