import type { Page } from 'playwright';

declare global {
  /** Timers that are armed and sockets that are open, of the page itself. */
  var pageResources: { timers: Set<unknown>; sockets: Set<WebSocket> };
}

/**
 * Lets the page's time run `speed` times as fast, and counts what they and the sockets leave behind. To be
 * called before the page opens.
 */
export async function speedUp(page: Page, speed: number): Promise<void> {
  await page.addInitScript((factor) => {
    const timers = new Set<unknown>();
    const sockets = new Set<WebSocket>();
    globalThis.pageResources = { timers, sockets };

    const now = Date.now.bind(Date);
    const start = now();
    Date.now = () => start + (now() - start) * factor;

    const { setTimeout, setInterval, clearTimeout, clearInterval } = globalThis;
    const arm = (real: typeof setTimeout, isOnce: boolean) =>
      ((run: (...args: unknown[]) => void, ms = 0, ...args: unknown[]) => {
        const fire = () => {
          if (isOnce) timers.delete(timer);
          run(...args);
        };
        const timer: unknown = real(fire, ms / factor);
        timers.add(timer);
        return timer;
      }) as unknown as typeof setTimeout;
    const disarm = (real: typeof clearTimeout) => (timer?: number) => {
      timers.delete(timer);
      real(timer);
    };
    Object.assign(globalThis, {
      setTimeout: arm(setTimeout, true),
      setInterval: arm(setInterval as never, false),
      clearTimeout: disarm(clearTimeout),
      clearInterval: disarm(clearInterval),
    });

    globalThis.WebSocket = class extends WebSocket {
      constructor(url: string | URL, protocols?: string | string[]) {
        super(url, protocols);
        sockets.add(this);
        this.addEventListener('close', () => sockets.delete(this));
      }
    };
  }, speed);
}
