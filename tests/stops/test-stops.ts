import { expect, test } from 'vitest';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { Line } from './line';
import { fates, tryStop } from './try-stop';

const { STOPS, STOP_WORKS = '', STOP_ANEW } = process.env;
/** After these stops the machine still has its job, and accepts no other. */
const keepsJob: readonly string[] = ['pause', 'leave'];

/**
 * Tests every stop of every work at each of its requests, for the lines that `npm run stops` names. Otherwise only a few.
 */
export function testStops<E extends DeviceExtBase>(name: string, line: Line<E>): void {
  const isWanted = STOPS?.split('|').includes(name);
  const works = Object.entries(line.works)
    .filter(([work]) => new RegExp(STOP_WORKS, 'i').test(work))
    .slice(0, isWanted ? undefined : 1);
  const rows = works.flatMap(([title, work]) =>
    Object.keys(work.stops).flatMap((stop) =>
      fates
        .slice(0, isWanted ? undefined : 1)
        .filter((fate) => !STOP_ANEW || (fate !== 'stopped late' && !keepsJob.includes(stop)))
        .map((fate) => ({ title, work, stop, fate })),
    ),
  );
  test.skipIf(STOPS && !isWanted).each(rows)(
    `${name}: $title, $stop, $fate`,
    { timeout: 600_000 },
    async ({ work, stop, fate }) => {
      const faults: string[] = [];
      const step = isWanted ? (work.every ?? 1) : 3;
      for (let at = 1; ; at += step) {
        const outcome = await tryStop(line, work, { stop, at, fate });
        const where = outcome.request ? `stopped at ${at}, ${outcome.request}` : 'not stopped';
        faults.push(...outcome.faults.map((fault) => `${where}: ${fault}`));
        if (!outcome.request) break;
      }
      expect(faults).toEqual([]);
    },
  );
}
