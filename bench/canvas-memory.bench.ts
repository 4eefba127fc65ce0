import { openBlankPage } from './in-browser';
import type { SizeBench } from './measure';

const CANVASES = 20;

/** Measures what destroyed canvases leave in memory, as a page opens one editor after the other. */
async function weighLeftovers(): Promise<number> {
  const { page, close } = await openBlankPage();
  const tools = await page.context().newCDPSession(page);
  const readMemory = async () => {
    await tools.send('HeapProfiler.collectGarbage');
    const { usedSize, backingStorageSize } = await tools.send('Runtime.getHeapUsage');
    return usedSize + backingStorageSize;
  };
  const openAndDestroy = (count: number) =>
    page.evaluate(async ([path, times]) => (await import(path as string)).openAndDestroy(times), [
      '/bench/canvas-lives.ts',
      count,
    ] as const);
  // The first canvases load code, tables and pools that stay in memory, so they don't count.
  await openAndDestroy(10);
  const before = await readMemory();
  await openAndDestroy(CANVASES);
  const after = await readMemory();
  await close();
  return Math.max(0, after - before);
}

export const bench: SizeBench = {
  title: `memory that ${CANVASES} destroyed canvases with 500 shapes each leave behind`,
  limit: 550,
  async weigh() {
    return { leftovers: await weighLeftovers() };
  },
};
