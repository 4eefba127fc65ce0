import { chromium, type Page } from 'playwright';
import { createServer } from 'vite';
import { findChromium } from '../scripts/chromium.mjs';
import type { Result } from './measure';

/** An empty page, with the modules as the development server gives them. */
export async function openBlankPage(): Promise<{ page: Page; close(): Promise<void> }> {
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

export async function measureInBrowser(file: string): Promise<Result> {
  const { page, close } = await openBlankPage();
  try {
    return await page.evaluate(
      async ([runner, benchCase]) => (await import(runner!)).measure((await import(benchCase!)).bench),
      ['/bench/measure.ts', `/bench/${file}`],
    );
  } finally {
    await close();
  }
}
