/*
 * Runs `ensureModel` against a faked phone and network, and checks that the downloaded bytes are
 * what gets written.
 */
import { expect, test, vi } from 'vitest';
import { ConsistencyCalibration } from './consistency-calibration';

test('an empty model, as a phone without power leaves it, is fetched anew', async () => {
  const model = new Uint8Array([8, 7]);
  vi.stubGlobal('fetch', async () => new Response(model));
  const writeData = vi.fn();
  // With any other size, `ensureModel` would return the path before it fetches.
  const ofEmpty = { exists: async () => true, statFile: async () => ({ size: 0 }) };
  const fileHelper = { ...ofEmpty, removeSync() {}, rename() {}, writeData };
  const config = { consistencyModelAssetUrl: 'http://cloud/model' };
  const ext = { fileHelper, config, appDataPath: '/App', createLogger: () => console };
  vi.spyOn(console, 'info').mockReturnValue();
  await new ConsistencyCalibration(ext as never, {} as never).ensureModel();
  // The path is left open, because `replaceWhole` hands it to the writer.
  expect(writeData).toHaveBeenCalledWith(expect.anything(), model);
  vi.unstubAllGlobals();
});
