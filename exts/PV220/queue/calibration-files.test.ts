import { expect, test } from 'vitest';
import { createTaggedLogger } from '@/common/log';
import type { UvPrinter } from '../uv-printer';
import { ensureCalibrationFiles } from './calibration-files';

test('a printer that does not answer prints by its own calibration, not by that of another one', async () => {
  const files = new Map<string, unknown>();
  const fileHelper = {
    exists: async (path: string) => files.has(path),
    write: async (path: string, content: Blob) => files.set(path, await content.text()),
    writeJSON: async (path: string, content: unknown) => files.set(path, JSON.stringify(content)),
    copy: async (from: string, to: string) => files.set(to, files.get(from)),
    removeSync: async (path: string) => files.delete(path),
  };
  const ensure = (snCode: string, content?: string) => {
    const tell = async () =>
      content ? new Blob([JSON.stringify(content)]) : Promise.reject(new Error('timeout'));
    const printer = {
      id: 'PV220',
      basePath: '/app',
      deviceInfo: { snCode },
      fileHelper,
      apis: { getWaveFile: tell, getPrinterCaliFile: tell },
    };
    return ensureCalibrationFiles(printer as unknown as UvPrinter, createTaggedLogger('[test]'));
  };
  const used = () =>
    ['wave.txt', 'printerCali.json'].map((name) => files.get(`/app/PV220/calibration/${name}`));
  await ensure('A', 'of A');
  await ensure('B', 'of B');
  await ensure('A');
  expect(used()).toEqual(['"of A"', '"of A"']);
  await ensure('C');
  expect(used()).toEqual([undefined, undefined]);
});
