/*
 * Runs the calibration write against an in-memory map of files while the printer's read fails,
 * with target and cache being one path.
 */
import { expect, test } from 'vitest';
import { createTaggedLogger } from '@/common/log';
import type { FileHelper } from '@/ext-framework/contract/file-service';
import { writePrinterCalibration } from './calibration-file';

test('a kept calibration that a job uses in place is not deleted when the printer does not answer', async () => {
  const files = new Map<string, unknown>([['/kept.json', { version: 2 }]]);
  const fileHelper = {
    exists: async (path: string) => files.has(path),
    read2JSON: async (path: string) => files.get(path),
    removeSync: async (path: string) => files.delete(path),
    // Like a real copy, this gives nothing once the source is gone, so removing the target before
    // copying it onto itself would lose the calibration.
    copy: async (from: string, to: string) => files.has(from) && files.set(to, files.get(from)),
  };
  await writePrinterCalibration({
    ext: { fileHelper: fileHelper as unknown as FileHelper },
    logger: createTaggedLogger('[test]'),
    read: () => Promise.reject(new Error('timeout')),
    target: '/kept.json',
    cache: '/kept.json',
    fallback: {},
  });
  expect(files.get('/kept.json')).toEqual({ version: 2 });
});
