/** The lasting alarms, by their codes. Each report contains all of them. */
export class Alarms {
  private readonly lasting = new Map<number, { timestamp: number; message: string }>();

  constructor(private readonly tell: (alarms: readonly object[]) => void) {}

  /** Without a message, the alarm has ended. */
  set(code: number, message?: string): void {
    if ((message !== undefined) === this.lasting.has(code)) return;
    if (message === undefined) this.lasting.delete(code);
    else this.lasting.set(code, { timestamp: Date.now(), message });
    this.report();
  }

  /** Reports the lasting alarms again, for an app that has just connected. */
  repeat(): void {
    if (this.lasting.size) this.report();
  }

  get codes(): number[] {
    return [...this.lasting.keys()];
  }

  private report(): void {
    this.tell(
      [...this.lasting].map(([code, { timestamp, message }]) => ({ timestamp, info: { code, message } })),
    );
  }
}
