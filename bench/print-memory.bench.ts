import { execFileSync } from 'node:child_process';
import { openBlankPage } from './in-browser';
import type { SizeBench } from './measure';

const SAMPLE_MS = 20;
/** 300 x 400 mm at 300 dpi, four bytes a pixel. */
const PICTURE_KB = (4 * Math.ceil((300 / 25.4) * 300) * Math.ceil((400 / 25.4) * 300)) / 1000;

/** The most that the page's process holds at a time while it prints, beyond what it held before. Garbage is not held. */
async function weighPrint(): Promise<number> {
  const { page, close } = await openBlankPage();
  const browserTools = await page.context().browser()!.newBrowserCDPSession();
  const pageTools = await page.context().newCDPSession(page);
  const { processInfo } = await browserTools.send('SystemInfo.getProcessInfo');
  const processes = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id);
  // Pictures lie outside of the heap that the page itself could weigh.
  const readMemory = async () => {
    await pageTools.send('HeapProfiler.collectGarbage');
    const sizes = execFileSync('ps', ['-o', 'rss=', '-p', processes.join()], { encoding: 'utf8' });
    return sizes.split('\n').reduce((sum, kibibytes) => sum + 1024 * Number(kibibytes), 0);
  };
  await page.evaluate(async (path) => {
    const { preparePrint } = await import(path);
    Object.assign(globalThis, { print: await preparePrint() });
  }, '/bench/print-design.ts');

  const before = await readMemory();
  let peak = before;
  let isOver = false;
  const printing = page
    .evaluate(() => (globalThis as unknown as { print(): Promise<void> }).print())
    .finally(() => {
      isOver = true;
    });
  while (!isOver) {
    peak = Math.max(peak, await readMemory());
    await page.waitForTimeout(SAMPLE_MS);
  }
  await printing;
  peak = Math.max(peak, await readMemory());
  await close();
  return peak - before;
}

export const bench: SizeBench = {
  title: 'memory that a print picture of 300 x 400 mm at 300 dpi takes, mirrored and with bars',
  // The picture and its copy, and what the page needs beside them.
  limit: Math.round(2.4 * PICTURE_KB),
  async weigh() {
    return { picture: await weighPrint() };
  },
};
