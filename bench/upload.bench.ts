/*
 * Times both ways of uploading a file of 50 MB inside a browser page, driven from Node.
 */
import type { Bench } from './measure';
import { openUploadPage } from './upload-roads';

export const bench: Bench = {
  title: 'a 50 MB file to a machine against the same bytes through a bare WebSocket with the same window',
  limit: 1.6,
  // Real time, as the machine's share counts, too.
  clock: () => performance.now(),
  async prepare() {
    const { page, close } = await openUploadPage(50_000_000);
    return {
      // `void` keeps the result in the page, so nothing has to be serialised for the way back.
      baseline: () => page.evaluate(async () => void (await contest.baseline())),
      subject: () => page.evaluate(async () => void (await contest.subject())),
      end: close,
    };
  },
};
