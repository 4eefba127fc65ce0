/*
 * Runs a case inside headless Chromium and hands its result back to Node. A development server of
 * its own serves the modules, so the page can import the runner and the case by path. The clock
 * stays in Node, where it asks the browser how long the page's thread has worked, and the page
 * calls it through an exposed function.
 */
import { chromium, type Page } from 'playwright';
import { createServer } from 'vite';
import { findChromium } from '../scripts/chromium.mjs';
import type { Clock, Result } from './measure';

declare global {
  var processorTime: Clock;
}

/** An empty page, with the modules as the development server gives them. */
export async function openBlankPage(): Promise<{ page: Page; close(): Promise<void> }> {
  // Port 0 takes any free port. Without hot updates and file watching, an edit during a run can't
  // reload the page.
  const server = await createServer({
    server: { port: 0, hmr: false, watch: null },
    logLevel: 'error',
    cacheDir: 'node_modules/.vite/bench',
  });
  await server.listen();
  const browser = await chromium.launch({ executablePath: findChromium() });
  const page = await browser.newPage();
  await page.goto(`${server.resolvedUrls?.local[0]}bench/blank.html`);
  return {
    page,
    async close() {
      await browser.close();
      await server.close();
    },
  };
}

/** Counts how long the page's own thread has worked so far. */
async function countWork(page: Page): Promise<Clock> {
  const tools = await page.context().newCDPSession(page);
  // With thread ticks, time in which the thread waits or is suspended doesn't count.
  await tools.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await tools.send('Performance.getMetrics');
    // The browser reports seconds, a `Clock` counts milliseconds.
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value;
  };
}

export async function measureInBrowser(file: string, times: number): Promise<Result> {
  const { page, close } = await openBlankPage();
  try {
    await page.exposeFunction('processorTime', await countWork(page));
    // Only plain data can cross into the page, so it gets paths and imports the functions itself.
    return await page.evaluate(
      async ([runner, benchCase, times]) => {
        const { measure } = await import(runner);
        const { bench } = await import(benchCase);
        return measure(bench, { processorTime, times });
      },
      ['/bench/measure.ts', `/bench/${file}`, times] as const,
    );
  } finally {
    await close();
  }
}
