import { readdir, rename, stat } from 'node:fs/promises';
import type { TestPlatform } from './test-platform';

/** What an extension needs of the host's file service to make and send a job, on the phone's disk. */
export const fileHelperOn = ({ files, fs }: Pick<TestPlatform, 'files' | 'fs'>) => ({
  ...fs,
  statFile: (path: string) => stat(files.onDisk(path)).catch(() => undefined),
  readdirSync: (path: string) => readdir(files.onDisk(path)),
  removeSync: (path: string) => files.remove(path),
  rename: async (path: string, newPath: string) => rename(files.onDisk(path), await files.target(newPath)),
});
