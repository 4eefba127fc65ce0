import { expect, it, vi } from 'vitest';
import { createFakeExt, fakeLink } from '../fake-ext';
import { createImageExporter } from './canvas-export';

const task = { id: 'T1' };

function uploadedJob(postMessageToMain: (name: string, payload?: unknown) => Promise<unknown>) {
  const taskManager = { getTask: () => task };
  const utils = { storage: () => ({ get() {}, set() {} }), taskManager };
  const ext = createFakeExt({ appContext: { utils }, deviceContext: { postMessageToMain } });
  ext.hasUploadGcode = true;
  ext.deviceInfo = { taskId: task.id, snCode: 'A1' };
  return ext;
}

it('reports a job to the history, the first start with its details', async () => {
  const post = vi.fn(async (name: string) => (name === 'GetTabInfo' ? { url: 'job.vyx' } : undefined));
  const ext = uploadedJob(post);
  for (const status of ['START_PROCESS', 'START_PROCESS', 'IDLE', 'SLEEP'])
    await ext.generateProcessingTask(status);
  expect(post.mock.calls.map(([name]) => name)).toEqual([
    'GetTabInfo',
    'GetProcessTaskInfo',
    'GetProcessTaskInfo',
    'GetProcessTaskInfo',
  ]);
  const reports = (post.mock.calls as unknown as [string, object][]).slice(1).map(([, report]) => report);
  expect(reports[0]).toMatchObject({ id: 'T1', filePath: 'job.vyx', hasLaserElement: true, snCode: 'A1' });
  expect(reports[1]).not.toHaveProperty('filePath');
  expect(reports[2]).toMatchObject({ id: 'T1', currentStatus: 'FINISH_PROCESS' });
});

it.each<[string, { taskId?: string; hasUploadGcode?: boolean }]>([
  ['another job of the device', { taskId: 'T2' }],
  ['a job of another phone', { hasUploadGcode: false }],
])('keeps %s out of the history', async (_, { taskId, hasUploadGcode = true }) => {
  const post = vi.fn();
  const ext = uploadedJob(post);
  ext.hasUploadGcode = hasUploadGcode;
  if (taskId) ext.deviceInfo = { taskId };
  await ext.generateProcessingTask('START_PROCESS');
  expect(post).not.toHaveBeenCalled();
});

it('names the device log after the archive of the device', async () => {
  const exportLog = vi.fn(async (request?: { onDownloadProgress?(event: object): void }) => {
    for (const progress of [0.5, undefined]) request?.onDownloadProgress?.({ progress });
    return new Uint8Array(3);
  });
  const ext = createFakeExt();
  await ext.init(fakeLink({ exportLog, log: async () => ({ filename: '/tmp/x.gz' }) }), 'WIFI');
  expect(await ext.getDeviceLog()).toMatchObject({ name: 'orvel_firmware_log.gz', size: 3 });
  ext.useNewProtocol = true;
  const onProgress = vi.fn();
  expect(await ext.getDeviceLog(onProgress)).toMatchObject({ name: 'x.gz', type: 'application/gzip' });
  expect(onProgress.mock.calls).toEqual([[0.5]]);
  expect(exportLog.mock.lastCall).toMatchObject([{ params: { filename: '/tmp/x.gz' } }]);
  exportLog.mockResolvedValue(new Uint8Array());
  await expect(ext.getDeviceLog()).rejects.toThrow('is empty');
});

it('chooses the components of the process page by status', () => {
  const bar = { name: 'bar' };
  const layers = (argument: unknown) => ({ argument }) as never;
  const process = {
    rightSideBar: { IDLE: bar },
    layerOrderRightSideBar: { IDLE: layers },
    inProcessingHeader: (status: string, _: object, isBatch: boolean) => ({ status, isBatch }) as never,
  };
  let isScreenPrint = false;
  const segmentedProcess = {
    get isScreenPrint() {
      return isScreenPrint;
    },
  };
  const ext = createFakeExt({
    definition: { process },
    parts: { segmentedProcess: () => segmentedProcess as never },
  });
  expect(ext.queryProcessingRightSideBarCom('IDLE')).toBe(bar);
  isScreenPrint = true;
  expect(ext.queryProcessingRightSideBarCom('IDLE', 1)).toEqual({ argument: 1 });
  expect(ext.queryProcessingHeaderCom('IDLE')).toEqual({ status: 'IDLE', isBatch: false });
  expect(ext.queryProcessingContentCom('IDLE')).toBeUndefined();
  expect(ext.queryUploadRightSiderCom('IDLE')).toBe('');
});

it('fails for a picture of which a full phone has kept only a part', async () => {
  const saveFileWithFetch = async () => ({ result: false, filePath: '/part' });
  const fileHelper = { deleteDictory: async () => true, saveFileWithFetch };
  const machine = { id: 'LR360', deviceInfo: {}, fileHelper } as never;
  await expect(createImageExporter(machine)(new Uint8ClampedArray(4))).rejects.toThrow('not written');
});

it('keeps the pictures of a job that is still made while those of another machine are drawn', async () => {
  const stored: string[] = [];
  const fileHelper = {
    deleteDictory: async (_: string, folder: string) => {
      stored.splice(0, stored.length, ...stored.filter((path) => !path.startsWith(folder)));
    },
    saveFileWithFetch: async (_: string, filePath: string) => ({
      result: stored.push(filePath) > 0,
      filePath,
    }),
  };
  const draw = (snCode: string) =>
    createImageExporter({ id: 'LR360', deviceInfo: { snCode }, fileHelper } as never)(
      new Uint8ClampedArray(4),
    );
  const paths = [await draw('A1'), await draw('A2'), await draw('A2')];
  expect(stored).toEqual([paths[0], paths[2]]);
});
