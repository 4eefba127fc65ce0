/*
 * Checks the order of copying in copyFilesIfPresent with a stub that records which copies overlap.
 */
import { expect, test } from 'vitest';
import { sleep } from '@/common/timing';
import { copyFilesIfPresent } from './task-files';

test('a slow phone copies the files together once their folder is there, and after a failure no copy goes on', async () => {
  const running = new Set<string>();
  const seen: string[] = [];
  const files = {
    exists: async () => true,
    removeSync: async () => undefined,
    getFileSize: async () => 1,
    async copy(path: string) {
      running.add(path);
      seen.push([...running].join());
      // The failing copy ends first, while preview still needs its 10 ms.
      await sleep(path === 'frame' ? 0 : 10);
      running.delete(path);
      return path !== 'frame';
    },
  };
  const names = ['program', 'frame', 'preview'];
  await expect(copyFilesIfPresent(files, names, '', 'job/')).rejects.toThrow();
  expect(seen).toEqual(['program', 'frame', 'frame,preview']);
  // The rejection must wait for preview; if it came at once, preview would still be in the set.
  expect(running.size).toBe(0);
});
