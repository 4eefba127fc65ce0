/*
 * Feeds OnlineHysteresis samples at given times and checks what it shows, how it judges them and
 * what it forgets. The time is passed in as `now`, so no fake clock is needed.
 */
import { expect, it } from 'vitest';
import { OnlineHysteresis } from './online-hysteresis';

/** Each sample is the time in milliseconds, and whether the machine has answered. */
type Samples = [at: number, online: boolean][];

// In the last case the miss at 999 is too early and doesn't move the time of the last sample, so
// the one at 1000 counts as the first. Those at 1200 and 2999 are skipped likewise, 2000 is the
// second and 3000 the third.
it.each<[string, Samples, boolean[]]>([
  ['shows the first sample as it is', [[0, false]], [false]],
  [
    'hides two misses',
    [
      [0, true],
      [3000, false],
      [6000, false],
      [9000, true],
      [12000, false],
      [15000, false],
    ],
    [true, true, true, true, true, true],
  ],
  [
    'shows the third miss, and one answer at once',
    [
      [0, true],
      [1000, false],
      [2000, false],
      [3000, false],
      [3001, true],
    ],
    [true, true, true, false, true],
  ],
  [
    'counts on after the clock was set back',
    [
      [9_000_000, true],
      [0, false],
      [3000, false],
      [6000, false],
    ],
    [true, true, true, false],
  ],
  [
    'counts misses once that come together',
    [
      [0, true],
      [999, false],
      [1000, false],
      [1200, false],
      [2000, false],
      [2999, false],
      [3000, false],
    ],
    [true, true, true, true, true, true, false],
  ],
])('%s', (_, samples, shown) => {
  const hysteresis = new OnlineHysteresis();
  expect(samples.map(([at, online]) => hysteresis.push('a', online, at).value)).toEqual(shown);
});

it('tells how it judged, and keeps totals', () => {
  const hysteresis = new OnlineHysteresis({ confirmCount: 2 });
  // Only the sample at 0 is an answer. With a count of 2, the miss at 1000 is held back, 1100
  // comes too soon, 2000 flips, and 3000 finds the machine offline already.
  const judged = [0, 1000, 1100, 2000, 3000].map((at) => hysteresis.push('a', at === 0, at));
  expect(judged).toEqual([
    { value: true, suppressed: false, flipped: false, deduped: false, missCount: 0 },
    { value: true, suppressed: true, flipped: false, deduped: false, missCount: 1 },
    { value: true, suppressed: false, flipped: false, deduped: true, missCount: 1 },
    { value: false, suppressed: false, flipped: true, deduped: false, missCount: 2 },
    { value: false, suppressed: false, flipped: false, deduped: false, missCount: 0 },
  ]);
  expect(hysteresis.stats).toEqual({ suppressed: 1, flips: 1, deduped: 1 });
});

it('forgets machines that are no longer listed', () => {
  const hysteresis = new OnlineHysteresis();
  hysteresis.push('a', true, 0);
  hysteresis.push('b', true, 0);
  hysteresis.retain(['b']);
  // The miss is a first sample for `a` and shows at once, but only a first miss for `b`.
  expect(['a', 'b'].map((key) => hysteresis.push(key, false, 5000).value)).toEqual([false, true]);
});
