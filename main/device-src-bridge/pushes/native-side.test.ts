/*
 * Checks that tellNative survives a failed load of its push declarations and still delivers in the
 * order of the calls.
 */
import { expect, test, vi } from 'vitest';
import { startTellingNative, tellNative } from './native-side';

test('pushes get out in their order though the code for them could not be loaded at first', async () => {
  const load = vi.fn(() => ({ messagePushes: {}, SILENT_MESSAGES: [] }));
  load.mockImplementationOnce(() => {
    throw new Error('the file can’t be had now');
  });
  // doMock isn't hoisted, so it can use load; it takes effect because native-side imports the
  // module only later.
  vi.doMock('./message-pushes', load);
  const told: string[] = [];
  startTellingNative();
  await Promise.all(['alarm', 'finished'].map((news) => tellNative(() => told.push(news))));
  expect(told).toEqual(['alarm', 'finished']);
  // One failed load and one good one, which both pushes share.
  expect(load).toHaveBeenCalledTimes(2);
});
