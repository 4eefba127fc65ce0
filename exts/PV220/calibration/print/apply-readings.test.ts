/*
 * Covers how a new calibration is made from the printer's file, files left on the phone and the
 * user's readings, and which results must not reach the printer. `givePhone` puts an in-memory
 * file store and a kit that does plain addition behind a fake printer, so expected results can be
 * worked out by hand. Its spies keep handing out the same two objects, so a test makes a write or
 * the kit misbehave by replacing one function on them. Lost answers are simulated on the printer's
 * side, in `updatePrinterCaliFile`.
 */
import { expect, test, vi } from 'vitest';
import { createFakeUvPrinter } from '../../fake-printer';
import { applyReadings, seedCalibrationBase } from './apply-readings';
import { PrintCaliErrorCode } from './print-errors';

type Ext = ReturnType<typeof createFakeUvPrinter>['ext'];

/** A phone whose kit adds the user's readings to the calibration that it finds. */
function givePhone(ext: Ext) {
  const stored = new Map<string, string>();
  const files = {
    exists: async (path: string) => stored.has(path),
    remove: async (path: string) => stored.delete(path),
    writeJson: async (path: string, value: unknown) => !!stored.set(path, JSON.stringify(value)),
    read2Buffer: async (path: string) => new TextEncoder().encode(stored.get(path)),
    writeData: vi.fn(),
  };
  vi.spyOn(ext, 'fileHelper', 'get').mockReturnValue(files as never);
  // Like the kit that `applyReadings` expects, this one finds the base at the output path and
  // overwrites it with the result. A base of 2 and an x of 3 leave 5 there. Without a base
  // `JSON.parse` throws, so tests that use this kit unchanged need a printer that has a file.
  const kit = {
    async genCalibrationFileSync({ inputPath, outputPath }: Record<'inputPath' | 'outputPath', string>) {
      const [{ x }, { headOffset }] = [inputPath, outputPath].map((path) => JSON.parse(stored.get(path)!));
      stored.set(outputPath, JSON.stringify({ headOffset: headOffset + x }));
      return { code: 0 };
    },
  };
  vi.spyOn(ext, 'zqm', 'get').mockReturnValue(kit as never);
  return { stored, files, kit };
}

// With no base to write over it, a leftover file has to be deleted, or the kit would add the
// readings to it. The rows make `remove` or already `exists` fail, and both must end the seeding
// with an error.
test.each([
  ['can not be deleted', async () => true],
  ['may be there', () => Promise.reject(new Error('timeout'))],
])('a calibration file of another printer that %s is not used as the base', async (_, exists) => {
  const { ext } = createFakeUvPrinter({ getPrinterCaliFile: () => undefined });
  const remove = async () => {
    throw new Error('locked');
  };
  const read2Buffer = async () => new ArrayBuffer(0);
  vi.spyOn(ext, 'fileHelper', 'get').mockReturnValue({ exists, read2Buffer, remove } as never);
  await expect(seedCalibrationBase(ext, `${ext.cisScanResPath}/printerCali.json`)).rejects.toMatchObject({
    code: PrintCaliErrorCode.FILE_GENERATE_FAILED,
  });
});

test('half a calibration, as a full phone writes it, is never sent to the printer', async () => {
  const updatePrinterCaliFile = vi.fn();
  const { ext } = createFakeUvPrinter({ getPrinterCaliFile: () => undefined, updatePrinterCaliFile });
  const { files, kit, stored } = givePhone(ext);
  // The kit answers with code 0, so the damage shows only when `applyReadings` parses the output.
  // That happens before it stores or sends anything, hence no call to either writer.
  kit.genCalibrationFileSync = async ({ outputPath }) => {
    stored.set(outputPath, '{"headOffset":{"X":1');
    return { code: 0 };
  };
  const applied = applyReadings(ext, new AbortController().signal, { x: 1, y: 0 });
  await expect(applied).rejects.toMatchObject({ code: PrintCaliErrorCode.FILE_READ_FAILED });
  expect([files.writeData, updatePrinterCaliFile].map(({ mock }) => mock.calls)).toEqual([[], []]);
});

test('readings that are applied again after a lost answer count only once', async () => {
  let own = '{"headOffset":2}';
  const write = async ({ data }: { data: Blob }) => {
    own = await data.text();
  };
  const lose = () => Promise.reject(new Error('timeout'));
  // The first order reaches the printer but its answer is lost, the second is lost before it
  // arrives, and later ones succeed. To the caller the first two look the same.
  const updatePrinterCaliFile = vi
    .fn(write)
    .mockImplementationOnce((file) => write(file).then(lose))
    .mockImplementationOnce(lose);
  const getPrinterCaliFile = () => new Blob([own]);
  const { ext } = createFakeUvPrinter({ getPrinterCaliFile, updatePrinterCaliFile });
  givePhone(ext);
  // Shared by the three calls, as they must know what was sent before. The first sends 2 + 3 = 5.
  // The second is told 5, finds it in `sent`, goes back to the base of 2 and sends 6, which is
  // lost. The third is again told 5 and again starts from 2, so it ends at 5 and not at 8.
  const tries = { sent: [] };
  const apply = (x: number) => applyReadings(ext, new AbortController().signal, { x, y: 0 }, tries);
  for (const x of [3, 4])
    await expect(apply(x)).rejects.toMatchObject({ code: PrintCaliErrorCode.FIRMWARE_SAVE_FAILED });
  await apply(3);
  expect(own).toBe('{"headOffset":5}');
});

test.each(['printCaliValue.json', 'printerCali.json'])(
  'another printer’s %s is not used when a full phone only reports the new one as written',
  async (name) => {
    const updatePrinterCaliFile = vi.fn();
    const getPrinterCaliFile = () => new Blob(['{"headOffset":20}']);
    const { ext } = createFakeUvPrinter({ getPrinterCaliFile, updatePrinterCaliFile });
    const { files } = givePhone(ext);
    const { writeJson } = files;
    await writeJson(`${ext.cisScanResPath}/printCaliValue.json`, { x: 7 });
    await writeJson(`${ext.cisScanResPath}/printerCali.json`, { headOffset: 900 });
    // Must come after the two old files are stored, as from here on the named file is reported as
    // written but keeps its old content. If that went unnoticed, the printer would get 20 + 7 = 27
    // or 900 + 1 = 901 instead of 21.
    files.writeJson = async (path, value) => path.endsWith(name) || writeJson(path, value);
    await expect(applyReadings(ext, new AbortController().signal, { x: 1, y: 0 })).rejects.toThrow(name);
    expect(updatePrinterCaliFile).not.toHaveBeenCalled();
  },
);

test('a calibration that the kit has only reported as made is no success', async () => {
  const updatePrinterCaliFile = vi.fn();
  const getPrinterCaliFile = () => new Blob(['{"headOffset": 20}']);
  const { ext } = createFakeUvPrinter({ getPrinterCaliFile, updatePrinterCaliFile });
  // Leaves the base of 20 untouched in the output file, which is an error for an x of 1 but the
  // right result when both readings are 0.
  givePhone(ext).kit.genCalibrationFileSync = async () => ({ code: 0 });
  const apply = (x: number) => applyReadings(ext, new AbortController().signal, { x, y: 0 });
  await expect(apply(1)).rejects.toMatchObject({ code: PrintCaliErrorCode.FILE_GENERATE_FAILED });
  expect(updatePrinterCaliFile).not.toHaveBeenCalled();
  // The heads print together already.
  await apply(0);
  expect(updatePrinterCaliFile).toHaveBeenCalledOnce();
});
