/*
 * Samples the memory of a page while it uploads a file, and reports the peak above the starting
 * level for two file sizes. The page and both ends of the upload come from `openUploadPage`.
 */
import type { SizeBench } from './measure';
import { openUploadPage } from './upload-roads';

const SAMPLE_MS = 50;

/** The most that the page holds at a time during the upload, beyond what it held before. Garbage is not held. */
async function weighUpload(fileSize: number): Promise<number> {
  const { page, close } = await openUploadPage(fileSize);
  const tools = await page.context().newCDPSession(page);
  const readMemory = async () => {
    await tools.send('HeapProfiler.collectGarbage');
    const { usedSize, backingStorageSize } = await tools.send('Runtime.getHeapUsage');
    // The bytes of array buffers lie in backing stores outside the heap's used size, so both are
    // added.
    return usedSize + backingStorageSize;
  };
  const before = await readMemory();
  let peak = before;
  let isOver = false;
  // Not awaited yet, as the loop below has to sample meanwhile. `finally` ends that loop after a
  // failure, too, and the later `await` then throws the error.
  const upload = page
    .evaluate(async () => void (await contest.subject()))
    .finally(() => {
      isOver = true;
    });
  while (!isOver) {
    peak = Math.max(peak, await readMemory());
    await page.waitForTimeout(SAMPLE_MS);
  }
  await upload;
  await close();
  return peak - before;
}

export const bench: SizeBench = {
  title: 'memory that a file on its way to a machine takes, small and large',
  limit: 33_000,
  async weigh() {
    return { '50 MB': await weighUpload(50_000_000), '250 MB': await weighUpload(250_000_000) };
  },
};
