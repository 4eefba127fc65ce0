import { expect, test, vi } from 'vitest';
import { downloadConsistencyFromCloud } from './camera-correction-cloud';

test('a newer correction is not the older one that the web view has kept, and an empty one is none', async () => {
  let stored = '{"shift":1}';
  let kept: string | undefined;
  vi.stubGlobal('localStorage', { getItem: () => null });
  vi.stubGlobal('fetch', async (address: string, { cache }: RequestInit = {}) => {
    if (address.includes('/query')) {
      return Response.json({ code: 0, data: { calibrationFile: 'http://store/SN.json', fileHash: stored } });
    }
    if (cache === 'no-store') return new Response(stored);
    kept ??= stored;
    return new Response(kept);
  });
  const files = new Map<string, string>();
  const fileHelper = {
    exists: async (path: string) => files.has(path),
    readString: async (path: string) => files.get(path),
    writeData: async (path: string, data: string | Uint8Array<ArrayBuffer>) =>
      void files.set(path, await new Response(data).text()),
    removeSync: async (path: string) => files.delete(path) || true,
    rename: async (from: string, to: string) => void files.set(to, files.get(from)!),
  };
  const ext = {
    ...{ fileHelper, appDataPath: '/App', deviceInfo: { snCode: 'SN' }, logInfo() {}, logError() {} },
    snResourcePath: { consistencyJsonPath: 'correction.json', consistencyHashPath: 'hash.txt' },
  } as never;
  await downloadConsistencyFromCloud(ext);
  stored = '{"shift":2}';
  await downloadConsistencyFromCloud(ext);
  const correction = stored;
  for (stored of ['null', '{}']) await downloadConsistencyFromCloud(ext);
  expect(files.get('/App/correction.json')).toBe(correction);

  // The user has corrected it since. The phone doesn't tell whether the mark of that is there, nor what it says.
  stored = '{"shift":3}';
  Object.assign(fileHelper, {
    exists: async (path: string) => (path === 'hash.txt' ? null : files.has(path)),
    readString: async () => Promise.reject(new Error('busy')),
  });
  await downloadConsistencyFromCloud(ext);
  expect(files.get('/App/correction.json')).toBe(correction);
  vi.unstubAllGlobals();
});
