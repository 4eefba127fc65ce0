import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[PassLoop]');

/** The pause between two scans. */
const SCAN_INTERVAL = 3000;

type Pass = (signal: AbortSignal) => Promise<unknown>;

/** Runs a pass again and again, with a pause after each. */
export class PassLoop {
  private running: AbortController | undefined;
  private timer: ReturnType<typeof setTimeout> | undefined;

  /** The signal tells a pass that its loop was stopped and its result is no longer needed. */
  constructor(
    private readonly pass: Pass,
    private readonly intervalMs = SCAN_INTERVAL,
  ) {}

  /** Starts anew: with a pass at once, or after a pause if `delayed`. */
  start({ delayed = false } = {}): void {
    this.stop();
    this.running = new AbortController();
    const { signal } = this.running;
    if (delayed) this.arm(signal);
    else void this.run(signal);
  }

  stop(): void {
    clearTimeout(this.timer);
    this.running?.abort();
    this.running = undefined;
  }

  private arm(signal: AbortSignal): void {
    this.timer = setTimeout(() => void this.run(signal), this.intervalMs);
  }

  private async run(signal: AbortSignal): Promise<void> {
    try {
      await this.pass(signal);
    } catch (error) {
      logger.error('a pass failed, the next one follows', error);
    }
    if (!signal.aborted) this.arm(signal);
  }
}
