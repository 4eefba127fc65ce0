/*
 * Checks that two printers with one folder don't get each other's calibration, neither when their
 * copies overlap nor when the app ends in the middle of one. connect puts a simulated printer on a
 * shared map of files. The tests first let copies be written, then make the requests fail, so that
 * ensureComDoc has to answer from what lies in the map.
 */
import { expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { CommonCalibration } from './common-calibration';

type Files = Map<string, Uint8Array>;

/** A printer beside a phone whose app ends after so many changes to its files. */
function connect(files: Files, snCode: string, { noteMs = 0, changes = Number.POSITIVE_INFINITY } = {}) {
  let left = changes;
  // Once the changes are used up, the promise never settles, which halts the caller there as if
  // the app had ended. With 2 changes, the third one hangs. Reads aren't counted.
  const change = async (apply: () => unknown) => (left-- > 0 ? apply() : new Promise(() => undefined));
  const fileHelper = {
    exists: async (path: string) => files.has(path),
    read2Buffer: async (path: string) => files.get(path),
    read2String: async (path: string) => new TextDecoder().decode(files.get(path)),
    read2JSON: async (path: string) => JSON.parse(new TextDecoder().decode(files.get(path))),
    removeSync: (path: string) => change(() => files.delete(path)),
    async writeData(path: string, content: Uint8Array) {
      // Widens the gap between a copy and the note of its owner, where a mix-up could happen.
      if (path.endsWith('.owner')) await sleep(noteMs);
      await change(() => files.set(path, content));
    },
    rename: (from: string, to: string) =>
      change(() => {
        files.set(to, files.get(from)!);
        return files.delete(from);
      }),
  };
  const getComCaliFile = vi.fn(async () => new Blob([JSON.stringify({ of: snCode })]));
  const log = { logInfo() {}, logWarn() {}, logError() {} };
  const ext = { ...log, fileHelper, deviceInfo: { snCode }, apis: { getComCaliFile } };
  return { documentsIn: (folder: string) => new CommonCalibration(ext as never, folder), getComCaliFile };
}

test('the calibrations of two printers that answer at the same time are not mixed up', async () => {
  const files: Files = new Map();
  const printers = [connect(files, 'A', { noteMs: 20 }), connect(files, 'B')] as const;
  const ensureAll = () =>
    Promise.all(printers.map((printer) => printer.documentsIn('/scans').ensureComDoc()));
  await ensureAll();
  for (const { getComCaliFile } of printers) getComCaliFile.mockRejectedValue(new Error('no answer'));
  // Both printers wrote to the same path and the copy left is that of B, so A must get null
  // instead of B's document.
  expect(await ensureAll()).toEqual([null, { of: 'B' }]);

  const [first, second] = printers;
  first.getComCaliFile.mockResolvedValueOnce(new Blob(['{"of":"A"}']));
  const told = first.documentsIn('/scans').ensureComDoc();
  // A's notes take 20 ms each, so after 5 ms its copy is still being written when B begins to
  // read.
  await sleep(5);
  expect(await second.documentsIn('/scans').ensureComDoc()).toBeNull();
  await told;
});

test.each([0, 1, 2, 3, 4, 5])(
  'the calibrations of two printers are not mixed up when the app ends after change %i of the copy',
  async (changes) => {
    const files: Files = new Map();
    const ended = `/ended${changes}`;
    await connect(files, 'A').documentsIn(ended).ensureComDoc();
    // Not awaited, since it may hang for good.
    void connect(files, 'B', { changes }).documentsIn(ended).ensureComDoc();
    await sleep(5);
    // The next start must not wait for anything of this one.
    const begun = `/begun${changes}`;
    // The halted copy still holds the turn for its note, and a read at the same path would wait
    // for it forever.
    const kept = new Map([...files].map(([path, content]) => [path.replace(ended, begun), content]));
    for (const snCode of ['A', 'B']) {
      const { documentsIn, getComCaliFile } = connect(kept, snCode);
      getComCaliFile.mockRejectedValue(new Error('no answer'));
      // Losing the copy is acceptable, but getting the other printer's document isn't.
      expect([null, { of: snCode }]).toContainEqual(await documentsIn(begun).ensureComDoc());
    }
  },
);
