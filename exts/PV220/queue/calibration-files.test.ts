import { expect, test } from 'vitest';
import { createTaggedLogger } from '@/common/log';
import type { UvPrinter } from '../uv-printer';
import { ensureWaveFile } from './calibration-files';

test('a printer that does not answer prints by its own wave, not by that of another one', async () => {
  const files = new Map<string, unknown>();
  const fileHelper = {
    exists: async (path: string) => files.has(path),
    write: async (path: string, content: Blob) => files.set(path, await content.text()),
    copy: async (from: string, to: string) => files.set(to, files.get(from)),
  };
  const ensure = (snCode: string, wave?: string) => {
    const getWaveFile = async () => (wave ? new Blob([wave]) : Promise.reject(new Error('timeout')));
    const printer = {
      id: 'PV220',
      basePath: '/app',
      deviceInfo: { snCode },
      fileHelper,
      apis: { getWaveFile },
    };
    return ensureWaveFile(printer as unknown as UvPrinter, createTaggedLogger('[test]'));
  };
  const used = () => files.get('/app/PV220/calibration/wave.txt');
  await ensure('A', 'wave of A');
  await ensure('B', 'wave of B');
  await ensure('A');
  expect(used()).toBe('wave of A');
});
