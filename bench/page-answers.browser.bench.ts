/*
 * Checks that reading a large drawing leaves the page free. In the browser the clock counts only
 * the page's own thread, so what remains of the call is handing over the file and receiving the
 * answer.
 */
import { largeDrawing } from '@/main/hotfix/workers/dxf/dxf-samples';
import { dxfWorker } from '@/main/hotfix/workers/index';
import type { Bench } from './measure';
import { plainScript } from './plain-script';

const LONGEST = 8;

export const bench: Bench = {
  title: `work of the page while a worker reads a DXF drawing of 10 MB, against ${LONGEST} ms of plain script`,
  limit: 1,
  rounds: 5,
  prepare() {
    const text = new File([largeDrawing(10_000_000)], 'drawing.dxf');
    return {
      baseline: plainScript(LONGEST),
      subject: () =>
        dxfWorker.call('preprocess', { text, options: { isFrameOnly: true } }, { timeoutMs: 60_000 }),
      // The worker outlives the single calls, so it is stopped here.
      end: () => dxfWorker.stop(),
    };
  },
};
