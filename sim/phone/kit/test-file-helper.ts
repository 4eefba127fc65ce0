import { createHash } from 'node:crypto';
import { readdir, readFile, stat } from 'node:fs/promises';
import type { TestPlatform } from './test-platform';

/** What an extension needs of the host's file service to make and send a job, on the phone's disk. */
export const fileHelperOn = ({ files, fs }: Pick<TestPlatform, 'files' | 'fs'>) => ({
  ...fs,
  statFile: (path: string) => stat(files.onDisk(path)).catch(() => undefined),
  readdirSync: (path: string) => readdir(files.onDisk(path)),
  removeSync: (path: string) => files.remove(path),
  calculateMd5: async (path: string) =>
    createHash('md5')
      .update(await readFile(files.onDisk(path)))
      .digest('hex'),
});
