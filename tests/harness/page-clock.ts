import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright';

declare global {
  /** Timers that are armed and sockets that are open, of the page itself. */
  var pageResources: { timers: { size: number }; sockets: Set<WebSocket> };
  var pageClock: { advance(ms: number): Promise<void>; sleep(ms: number, realMs: number): Promise<void> };
}

/** Real milliseconds between two steps of the page's clock. */
const STEP = 10;
/**
 * A longer pause is a stall, and the page's time stands still for the rest of it: on a busy computer the answers
 * come later, too.
 */
const LONGEST_STEP = 15;
/** After this time a module counts as loaded, as the browser doesn't report the end of every load. */
const LOADING_MS = 10_000;

/**
 * Lets the page's time run up to `speed` times as fast, and counts what timers and sockets leave behind. The
 * clock is driven from here, so it waits for a busy page, for busy machines, which run in this process, and
 * for modules that are on their way: none of them makes the page run out of its patience. To be called before
 * the page opens.
 */
export async function speedUp(page: Page, speed: number, pageUrl: string): Promise<void> {
  await page.addInitScript(installClock);
  const loading = new Map<unknown, number>();
  page.on('request', (request) => {
    const isModule = request.resourceType() === 'script' && request.url().startsWith(pageUrl);
    if (isModule) loading.set(request, performance.now());
  });
  page.on('requestfinished', (request) => loading.delete(request));
  page.on('requestfailed', (request) => loading.delete(request));
  void (async () => {
    let last = performance.now();
    while (!page.isClosed()) {
      await sleep(STEP);
      const now = performance.now();
      const passed = Math.min(now - last, LONGEST_STEP) * speed;
      last = now;
      if ([...loading.values()].some((start) => now - start < LOADING_MS)) continue;
      // A page that is just opening has no clock yet.
      await page.evaluate((ms) => globalThis.pageClock?.advance(ms), passed).catch(() => undefined);
    }
  })();
}

/** Waits until so much time has passed for the page. */
export async function passPageTime(page: Page, ms: number): Promise<void> {
  const end = (await page.evaluate(() => Date.now())) + ms;
  while ((await page.evaluate(() => Date.now())) < end) await sleep(STEP);
}

/**
 * Has the phone sleep for so long by the page's clock. The page stands still for `realMs`, in which the rest of the
 * world goes on; when it wakes, all timers that are due run at once, ahead of the messages that wait.
 */
export function sleepPage(page: Page, ms: number, realMs = 500): Promise<void> {
  return page.evaluate(([time, real]) => pageClock.sleep(time!, real!), [ms, realMs]);
}

/** Runs in the page. */
function installClock(): void {
  interface Timer {
    due: number;
    every?: number;
    run(): void;
  }
  const timers = new Map<number, Timer>();
  const sockets = new Set<WebSocket>();
  globalThis.pageResources = { timers, sockets };
  let now = Date.now();
  let lastId = 0;
  let seenAt = performance.now();
  // Between two steps the clock runs at its normal speed: Vue ignores a tap that isn't later than its button.
  Date.now = () => {
    const real = performance.now();
    now += real - seenAt;
    seenAt = real;
    return Math.floor(now);
  };
  const wait = setTimeout;
  /** The real time that the page has to react after waking, in ms. On a phone it is a whole second. */
  const WAKING_MS = 100;

  const arm =
    (isOnce: boolean) =>
    (run: (...args: unknown[]) => void, ms = 0, ...args: unknown[]) => {
      const wait = Math.max(Number(ms) || 0, isOnce ? 0 : 1);
      timers.set(++lastId, {
        due: Date.now() + wait,
        every: isOnce ? undefined : wait,
        run: () => run(...args),
      });
      return lastId;
    };
  const disarm = (id?: number) => void timers.delete(id!);
  Object.assign(globalThis, {
    setTimeout: arm(true),
    setInterval: arm(false),
    clearTimeout: disarm,
    clearInterval: disarm,
  });

  /** Resolves once the page has handled what was waiting when the phone woke. */
  let awake = Promise.resolve();
  const { port1, port2 } = new MessageChannel();
  /** Lets the work that a timer has started end, and messages arrive, before the next timer fires. */
  const turn = () =>
    new Promise<void>((resolve) => {
      port1.onmessage = () => resolve();
      port2.postMessage(undefined);
    });

  const run = (timer: Timer) => {
    try {
      timer.run();
    } catch (error) {
      reportError(error);
    }
  };

  globalThis.pageClock = {
    async sleep(ms, realMs) {
      const end = performance.now() + realMs;
      while (performance.now() < end);
      now += ms;
      const due = [...timers].filter(([, timer]) => timer.due <= now).sort(([, a], [, b]) => a.due - b.due);
      for (const [id, timer] of due) {
        if (!timers.has(id)) continue;
        if (timer.every === undefined) timers.delete(id);
        else timer.due = now + timer.every;
        run(timer);
        // Lets the work that this timer has started go on, as far as it needs no message.
        for (let steps = 0; steps < 100; steps++) await undefined;
      }
      awake = new Promise((resolve) => void wait(resolve, WAKING_MS));
      await awake;
    },
    async advance(ms) {
      await awake;
      const end = Date.now() + ms;
      for (;;) {
        let next: [number, Timer] | undefined;
        for (const entry of timers) if (!next || entry[1].due < next[1].due) next = entry;
        if (!next || next[1].due > end) break;
        const [id, timer] = next;
        now = Math.max(now, timer.due);
        if (timer.every === undefined) timers.delete(id);
        else timer.due += timer.every;
        run(timer);
        await turn();
      }
      now = Math.max(now, end);
    },
  };

  globalThis.WebSocket = class extends WebSocket {
    constructor(url: string | URL, protocols?: string | string[]) {
      super(url, protocols);
      sockets.add(this);
      this.addEventListener('close', () => sockets.delete(this));
    }
  };
}
