/*
 * Checks how `isAtRest` tells a pause between two steps of another phone's run from real idleness.
 * The tests push modes into a fake printer and advance fake time by hand, so the order of pushes
 * and time steps matters.
 */
import { expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { createFakeUvPrinter } from '../fake-printer';
import { isAtRest } from './checks';

test.each([
  ["moves on is at another phone's run", 'Motion', true, false],
  ["cleans on is at another phone's cleaning", 'Clean', true, false],
  ['stays idle is free', 'Motion', false, true],
])('a printer that has just moved without an order of this phone and %s', async (_, mode, goesOn, isFree) => {
  vi.useFakeTimers();
  const { ext, push } = createFakeUvPrinter();
  const tell = (mode: string) => push('DEVICE_STATE', { mode });
  const step = () => {
    tell(mode);
    tell('Idle');
  };
  step();
  // A step every 2000 ms falls within the 5000 ms that `isAtRest` watches after a change, so a
  // continuing run shows itself.
  const steps = goesOn ? setInterval(step, 2000) : undefined;
  const answer = isAtRest(ext);
  await vi.advanceTimersByTimeAsync(15_000);
  clearInterval(steps);
  expect(await answer).toBe(isFree);
  vi.useRealTimers();
});

test('an idle printer is free at once, also when the clock was set back meanwhile', async () => {
  vi.useFakeTimers();
  const { ext, push } = createFakeUvPrinter();
  for (const mode of ['Motion', 'Idle']) push('DEVICE_STATE', { mode });
  await vi.advanceTimersByTimeAsync(60_000);
  vi.setSystemTime(Date.now() - 3_600_000);
  // The sleep wins if `isAtRest` waits longer than 1000 ms.
  const answer = Promise.race([isAtRest(ext), sleep(1000)]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await answer).toBe(true);
  vi.useRealTimers();
});
