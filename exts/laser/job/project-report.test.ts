import { beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { SabloMaxExt } from '../device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '../fake-laser';

useFakePage();
beforeEach(() => void vi.spyOn(console, 'error').mockReturnValue());

test('what goes along with a report never takes the place of the next job', async () => {
  /** On the machine, all packages have the same name. */
  let received = '';
  let burnt = '';
  let endReport = () => {};
  const ext = createFakeLaser(SabloMaxExt, {
    deviceContext: {
      fileHelper: {
        exists: async () => true,
        writeData: async () => undefined,
        readBlob: async (path: string) => new Blob([path.split('/').at(-2)!]),
      },
    },
    apis: {
      async uploadGcode({ data, signal }: { data: Blob; signal?: AbortSignal }) {
        const job = await data.text();
        if (job === 'reported') {
          await new Promise<void>((resolve, reject) => {
            endReport = resolve;
            signal?.addEventListener('abort', () => reject(signal.reason));
          });
        }
        received = job;
        endReport();
        await sleep(0);
      },
      uploadGcodeConfig: () => {
        burnt = received;
      },
    },
  });
  Object.assign(ext, { useNewProtocol: true, againProcess: true });
  ext.programs.sent = { folder: 'reported/' };
  const reporting = ext.processor.uploadProjectPackage({ includeXf: true });
  await sleep(10);
  ext.programs.sent = { folder: 'next/' };
  await ext.processor.uploadGCodeCore({ hasTaskId: false });
  expect(burnt).toBe('next');
  expect(await reporting).toMatchObject({ ok: false, uploaded: ['reportData.json'] });
});

test('a job on its way does not begin once the user aligns the lights: it would miss their offsets', async () => {
  const apis = {
    async uploadGcode({ signal }: { signal: AbortSignal }) {
      ext.redBlueCalibration.resetToReady().catch(() => undefined);
      await sleep(20);
      signal.throwIfAborted();
    },
    uploadGcodeConfig: vi.fn(),
  };
  const ext = createFakeLaser(SabloMaxExt, {
    apis,
    deviceContext: { fileHelper: { exists: async () => true, readBlob: async () => new Blob(['job']) } },
  });
  Object.assign(ext, { useNewProtocol: true, againProcess: true });
  ext.programs.sent = { folder: 'next/' };
  await expect(ext.processor.uploadGCodeCore({ hasTaskId: false })).rejects.toBe(false);
  expect(apis.uploadGcodeConfig).not.toHaveBeenCalled();
});
