import { expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { CommonCalibration } from './common-calibration';

test('of two printers that tell their calibration at once, neither is later taken for the other', async () => {
  const files = new Map<string, Uint8Array>();
  const connect = (snCode: string, noteMs: number) => {
    const fileHelper = {
      exists: async (path: string) => files.has(path),
      read2Buffer: async (path: string) => files.get(path),
      read2String: async (path: string) => new TextDecoder().decode(files.get(path)),
      removeSync: async (path: string) => files.delete(path),
      async writeData(path: string, content: Uint8Array) {
        if (path.endsWith('.owner')) await sleep(noteMs);
        files.set(path, content);
      },
      async rename(from: string, to: string) {
        files.set(to, files.get(from)!);
        return files.delete(from);
      },
    };
    const getComCaliFile = vi.fn(async () => new Blob([JSON.stringify({ of: snCode })]));
    const log = { logInfo() {}, logWarn() {}, logError() {} };
    const ext = { ...log, fileHelper, deviceInfo: { snCode }, apis: { getComCaliFile } };
    return { documents: new CommonCalibration(ext as never, '/scans'), getComCaliFile };
  };
  const printers = [connect('A', 20), connect('B', 0)] as const;
  await Promise.all(printers.map(({ documents }) => documents.ensureComDoc()));
  for (const { getComCaliFile } of printers) getComCaliFile.mockRejectedValue(new Error('no answer'));
  const kept = await Promise.all(printers.map(({ documents }) => documents.ensureComDoc()));
  expect(kept).toEqual([null, { of: 'B' }]);

  const [first, second] = printers;
  first.getComCaliFile.mockResolvedValueOnce(new Blob(['{"of":"A"}']));
  const told = first.documents.ensureComDoc();
  await sleep(5);
  expect(await second.documents.ensureComDoc()).toBeNull();
  await told;
});
