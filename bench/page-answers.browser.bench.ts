import { largeDrawing } from '@/main/hotfix/workers/dxf/dxf-samples';
import { dxfWorker } from '@/main/hotfix/workers/index';
import type { Bench } from './measure';

const LONGEST = 50;

/** The longest that a tap would have waited while the work went on. */
async function longestWait(work: () => Promise<unknown>): Promise<number> {
  const { port1, port2 } = new MessageChannel();
  let longest = 0;
  let last = performance.now();
  port1.onmessage = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    port2.postMessage(undefined);
  };
  port2.postMessage(undefined);
  await work();
  await new Promise((resolve) => setTimeout(resolve));
  port1.close();
  return longest;
}

export const bench: Bench = {
  title: `a tap on the page while a DXF drawing of 20 MB is read, against ${LONGEST} ms`,
  limit: 1,
  rounds: 3,
  prepare() {
    const text = new File([largeDrawing(20_000_000)], 'drawing.dxf');
    return {
      baseline: () => ({ ms: LONGEST }),
      subject: async () => ({
        ms: await longestWait(() =>
          dxfWorker.call('preprocess', { text, options: { isFrameOnly: true } }, { timeoutMs: 60_000 }),
        ),
      }),
      end: () => dxfWorker.stop(),
    };
  },
};
