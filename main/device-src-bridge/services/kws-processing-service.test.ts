/*
 * Runs the service against a fake extension whose machine calls are mocks, and checks what reaches
 * the machine and how each call ends. The `Orders` object is real, because cancelling works
 * through it: the service begins an order, a fake cancel withdraws it, and the signal that the
 * service holds aborts. All tests share one service, one extension and one device holder. The hook
 * puts the device back and clears the recorded calls, but a property assigned on `ext` stays for
 * the tests that follow.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { Orders } from '@/ext-framework/contract/orders';
import { KwsProcessingService, type ProcessingServiceParts } from './kws-processing-service';

/**
 * Names just the three callbacks that the fakes play. The service passes a fourth argument with
 * options, which they ignore.
 */
type UploadGCode = (
  onProgress: (fraction: number) => void,
  onDone: () => void,
  onCheck: (status: string) => void,
) => Promise<unknown>;

const orders = new Orders();
/**
 * The fake cancels withdraw orders as a side effect. `cancelProcess` ends both kinds, a job and a
 * frame, while the other two end one kind each.
 */
const processing = {
  estimatedTime: async () => 90,
  updateTotalTime: vi.fn(),
  uploadGCode: vi.fn<UploadGCode>(),
  cancelUploadGCode: vi.fn(async () => orders.withdraw('job')),
  cancelProcess: vi.fn(async () => orders.withdraw('job', 'frame')),
  startWalkBorder: vi.fn(),
  stopWalkBorder: vi.fn(async () => orders.withdraw('frame')),
  restartProcess: vi.fn(),
};
/**
 * `generatePrograms` simply runs `make`. Its first argument is recorded, to tell a frame from a
 * job.
 */
const ext = {
  orders,
  deviceInfo: { power: 20 },
  processing,
  generatePrograms: vi.fn((_isFrameOnly: boolean, make: () => Promise<unknown>) => make()),
  getAccessoriesGcode: undefined as unknown,
  // Knows a code for one check only, so that other keys show what happens without one.
  resolveCheckCode: (key: string) => (key === 'isWorking' ? 'COMMON_BUSY' : undefined),
};
const generateGcodeByVyx = vi.fn(async () => ({ code: 0, border: 'task/border.txt' }));

const device = {
  ext: { value: ext as typeof ext | undefined },
  extId: { value: 'SabloMax' },
};
const disownProgram = vi.fn(async () => undefined);
const service = new KwsProcessingService({
  device,
  loadGenerator: async () => ({ generateGcodeByVyx }),
  getAppDataPath: () => '/app',
  disownProgram,
} as unknown as ProcessingServiceParts);

beforeEach(() => {
  // The last test takes the device away, and a test put after it would otherwise start without
  // one.
  device.ext.value = ext;
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // Vitest runs the returned function after each test. It removes spies such as those on the
  // console and on `estimatedTime`, and sets the call counts back to zero.
  return () => {
    vi.restoreAllMocks();
    vi.clearAllMocks();
  };
});

test('a job gets the program parts of the accessories, a frame does not', async () => {
  ext.getAccessoriesGcode = async () => ({ head: 'M9039 C2', tail: 'M9039 C0' });
  // Without a path the service takes its default project in the app's data folder, hence
  // '/app/vyxFile.vyx' below.
  await service.generateGcodeByVyx();
  expect(generateGcodeByVyx).toHaveBeenLastCalledWith('/app/vyxFile.vyx', {
    deviceType: 'SabloMax',
    type: 'all',
    ordered: expect.any(AbortSignal),
    processingOptions: {
      deviceInfo: { power: 20, accessoriesGcode: { head: 'M9039 C2', tail: 'M9039 C0' } },
    },
  });
  await service.walkBorder('/app/a.vyx');
  expect(generateGcodeByVyx).toHaveBeenLastCalledWith('/app/a.vyx', {
    deviceType: 'SabloMax',
    type: 'walkBorder',
    ordered: expect.any(AbortSignal),
    processingOptions: { deviceInfo: { power: 20 } },
  });
  expect(processing.startWalkBorder).toHaveBeenCalledExactlyOnceWith('task/border.txt');
  expect(ext.generatePrograms.mock.calls.map(([isFrameOnly]) => isFrameOnly)).toEqual([false, true]);
});

test('a program that is cancelled while the phone stores it does not count as made', async () => {
  // The order is withdrawn after the program is made, so the generator can't notice it. Only the
  // service's last look at the signal does.
  ext.generatePrograms.mockImplementationOnce(async (_, make) => {
    const made = await make();
    orders.withdraw('job');
    return made;
  });
  await expect(service.generateGcodeByVyx()).rejects.toThrow('was cancelled');
});

test('an upload is done when the job is on the device', async () => {
  processing.uploadGCode.mockImplementation(async (_, onDone, onCheck) => {
    onCheck('success');
    onDone();
  });
  await service.uploadGcode();
  expect(processing.updateTotalTime).toHaveBeenCalledExactlyOnceWith(90);
});

test('a job is sent as it was ordered, whatever the native side writes while its time is estimated', async () => {
  let program = 'ordered';
  // The estimate overwrites the program after 1 ms. If the upload waited for the estimate, it
  // would send "another machine's".
  vi.spyOn(processing, 'estimatedTime').mockImplementation(async () => {
    await sleep(1);
    program = "another machine's";
    return 90;
  });
  const sent: string[] = [];
  processing.uploadGCode.mockImplementation(async (_, onDone) => {
    sent.push(program);
    onDone();
  });
  await service.uploadGcode();
  expect(sent).toEqual(['ordered']);
  // The upload resolves before the estimate is ready, so the total time has to be waited for.
  await vi.waitFor(() => expect(processing.updateTotalTime).toHaveBeenCalledExactlyOnceWith(90));
});

test('a job is sent though the phone can’t estimate its time', async () => {
  // The service logs this failure and treats the time as unknown, which is passed on as -1.
  vi.spyOn(processing, 'estimatedTime').mockRejectedValue(new Error('timeout'));
  processing.uploadGCode.mockImplementation(async (_, onDone) => onDone());
  await service.uploadGcode();
  expect(processing.updateTotalTime).toHaveBeenCalledExactlyOnceWith(-1);
});

test.each<[string, UploadGCode, object]>([
  [
    'a lost device',
    async () => {
      throw new Error('lost');
    },
    { message: 'lost' },
  ],
  [
    'a cancel in the middle of it',
    async () => {
      // Withdrawn before the throw, so the caller gets the cancellation instead of 'broken off'.
      orders.withdraw('job');
      throw new Error('broken off');
    },
    { name: 'OrderWithdrawn' },
  ],
  ['a refusing check', async (_, _done, onCheck) => onCheck('isWorking'), { code: 'COMMON_BUSY' }],
  ['a page that was left', async () => {}, { message: expect.stringContaining('before the job') }],
])('%s fails the upload', async (_, upload, failure) => {
  processing.uploadGCode.mockImplementation(upload);
  await expect(service.uploadGcode()).rejects.toMatchObject(failure);
});

test.each([
  ['walkBorder', 'stopWalkBorder', 'startWalkBorder'],
  ['walkBorder', 'cancelProcess', 'startWalkBorder'],
  ['uploadGcode', 'cancelUploadGCode', 'uploadGCode'],
  ['uploadGcode', 'cancelProcess', 'uploadGCode'],
] as const)('%s does not start when %s comes before the machine has it', async (order, cancel, start) => {
  // Not awaited, so that the cancel arrives while the order is still at its first asynchronous
  // step.
  const ordered = service[order]('/app/a.vyx');
  await service[cancel]();
  await expect(ordered).rejects.toThrow('was cancelled');
  expect(processing[start]).not.toHaveBeenCalled();
  expect(processing[cancel]).toHaveBeenCalledOnce();
});

test.each([
  ['walkBorder', 'frame', 'startWalkBorder'],
  ['uploadGcode', 'job', 'uploadGCode'],
] as const)('%s does not start when a page of the extension cancels the %s', async (order, kind, start) => {
  const ordered = service[order]('/app/a.vyx');
  // Goes straight to the orders, without any cancel method of the service.
  ext.orders.withdraw(kind);
  await expect(ordered).rejects.toThrow('was cancelled');
  expect(processing[start]).not.toHaveBeenCalled();
});

test('a cancel that the upload has overtaken reaches the machine again', async () => {
  processing.uploadGCode.mockImplementation(async (_, onDone) => {
    // The cancel comes during the upload, which still reports success. The service then cancels
    // once more, which makes two calls.
    await service.cancelProcess();
    onDone();
  });
  await expect(service.uploadGcode()).rejects.toThrow('was cancelled');
  expect(processing.cancelProcess).toHaveBeenCalledTimes(2);
});

test('a refusal to go on has the code of its check, or else the text of the machine', async () => {
  const refuse = (key: string) =>
    processing.restartProcess.mockRejectedValueOnce({ code: -1, message: 'busy', key });
  refuse('isWorking');
  await expect(service.continueProcess()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  // This key has no code, so the machine's own error comes through unchanged.
  refuse('ownCheck');
  await expect(service.continueProcess()).rejects.toMatchObject({ key: 'ownCheck', message: 'busy' });
});

test('without a device no command counts as done', async () => {
  device.ext.value = undefined;
  const commands = [
    'walkBorder',
    'stopWalkBorder',
    'uploadGcode',
    'cancelUploadGCode',
    'pauseProcess',
    'continueProcess',
    'cancelProcess',
  ] as const;
  for (const command of commands) {
    // The second argument of `expect` names the command in a failure message.
    await expect(service[command]('/app/a.vyx'), command).rejects.toMatchObject({ code: 'NO_ACTIVE_DEVICE' });
  }
  expect(await service.estimatedTime()).toBeUndefined();
  // Generating works without a device, but the program has to be marked as made for none.
  await service.generateGcodeByVyx();
  expect(disownProgram).toHaveBeenCalledOnce();
});
