import { chromium } from 'playwright';
import { createServer } from 'vite';
import { findChromium } from '../scripts/chromium.mjs';
import type { Result } from './measure';

/** Runs a case in a page, with the modules as the development server gives them. */
export async function measureInBrowser(file: string): Promise<Result> {
  const server = await createServer({
    server: { port: 0, hmr: false, watch: null },
    logLevel: 'error',
    cacheDir: 'node_modules/.vite/bench',
  });
  await server.listen();
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    const page = await browser.newPage();
    await page.goto(`${server.resolvedUrls?.local[0]}bench/blank.html`);
    return await page.evaluate(
      async ([runner, benchCase]) => (await import(runner!)).measure((await import(benchCase!)).bench),
      ['/bench/measure.ts', `/bench/${file}`],
    );
  } finally {
    await browser.close();
    await server.close();
  }
}
