/*
 * Drives a controller on a fake machine through uploads, cancels, commands and message posts, and
 * checks what the page shows, what lands on the fake disk and what the machine is asked to do. An
 * upload's transfer is a promise that the test settles by hand, so events can be placed before,
 * during or after it. The machine's states reach the controller through `report`, and fake timers
 * replace real waiting where a time limit matters.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { createFakeMachine, type FakeMachineOptions, refusedBy } from './fake-machine';
import type { MachineRequest, UploadOptions } from './processing-ext';

afterEach(() => {
  vi.useRealTimers();
});

const prepared = {
  '/app/task/gcode.txt': 'program',
  '/app/task/border.txt': 'frame',
  '/app/task/preview.png': 'picture',
};

/** A machine whose transfer ends when the test says so. */
function createUpload(options: FakeMachineOptions = {}) {
  // The promise's own resolve and reject are put on `transfer`. It exists before the upload
  // starts, so a test may settle it beforehand, and a second upload gets the same outcome.
  const transfer = {} as { resolve(value: unknown): void; reject(error: unknown): void };
  const sent = new Promise((resolve, reject) => Object.assign(transfer, { resolve, reject }));
  const send = vi.fn(() => sent);
  let progress!: UploadOptions['onProgress'];
  const machine = {
    uploadGCode: (
      onAllowed: (request?: MachineRequest) => Promise<unknown>,
      _: unknown,
      { onProgress, repeated }: UploadOptions,
    ) => {
      progress = onProgress;
      return onAllowed(async () => {
        // The new task id has to exist before anything is sent. `repeated` names the task to copy
        // from and is undefined for a fresh job.
        await fake.ext.genTaskIdApp(repeated);
        return send();
      });
    },
    cancelProcessing: vi.fn((onAllowed: (request?: MachineRequest) => Promise<unknown>) => onAllowed()),
    ...options.machine,
  };
  // `machine` comes last because it already includes the members of `options.machine`, which would
  // otherwise replace the upload built above.
  const fake: ReturnType<typeof createFakeMachine> = createFakeMachine({
    files: prepared,
    ...options,
    machine,
  });
  const calls = { onProgress: vi.fn(), onUploaded: vi.fn(), onCheckResult: vi.fn() };
  const start = () => fake.controller.uploadGCode(calls.onProgress, calls.onUploaded, calls.onCheckResult);
  return { ...fake, ...calls, transfer, send, start, progress: (value: number) => progress(value), machine };
}

describe('an upload', () => {
  it('makes the job a task with its own files and follows the machine', async () => {
    const { ext, controller, disk, transfer, send, start, ...calls } = createUpload();
    const uploading = start();
    await vi.waitFor(() => expect(send).toHaveBeenCalled());
    expect([controller.stepName.value, controller.triggerMonitoring]).toEqual(['UPLOAD', true]);
    calls.progress(0.5);
    transfer.resolve(true);
    await uploading;
    expect(calls.onProgress).toHaveBeenCalledWith(0.5);
    expect(calls.onCheckResult).toHaveBeenCalledWith('success');
    expect(calls.onUploaded).toHaveBeenCalledOnce();
    expect([controller.taskId, ext.deviceInfo.taskId, ext.hasUploadGcode]).toEqual(['T1', 'T1', true]);
    for (const name of ['gcode.txt', 'border.txt', 'preview.png']) {
      expect(disk.get(`/app/task/T1/${name}`)).toBe(disk.get(`/app/task/${name}`));
    }
  });

  it('repeats a job from its task, whatever was prepared since', async () => {
    const { controller, disk, transfer, start } = createUpload();
    transfer.resolve(true);
    await start();
    // This file exists in T1 alone, so a repeat must take over what the task's folder holds. The
    // changed files in the shared folder must have no effect: T2 gets 'program', not 'other'.
    disk.set('/app/task/T1/orvel.xf', 'package');
    disk.set('/app/task/gcode.txt', 'other').set('/app/task/border.txt', 'other');
    await controller.repeatProcess();
    await start();
    expect(controller.taskId).toBe('T2');
    expect(disk.get('/app/task/T2/gcode.txt')).toBe('program');
    expect(disk.get('/app/task/T2/border.txt')).toBe('frame');
    expect(disk.get('/app/task/T2/orvel.xf')).toBe('package');
  });

  // Three ways to fail at the same point: the promise rejects, the disconnect event wins the race
  // in whileConnected, or the transfer answers false because a newer upload replaced it.
  it.each([
    ['the transfer fails', (upload: ReturnType<typeof createUpload>) => upload.transfer.reject('broken')],
    ['the machine is lost', ({ ext }: ReturnType<typeof createUpload>) => ext.emit('disconnect')],
    ['a newer one took over', (upload: ReturnType<typeof createUpload>) => upload.transfer.resolve(false)],
  ])('fails when %s', async (_, happen) => {
    const upload = createUpload();
    const { ext, controller, send, start, transfer, onUploaded } = upload;
    const uploading = start();
    await vi.waitFor(() => expect(send).toHaveBeenCalled());
    happen(upload);
    await expect(uploading).rejects.toThrow('uploadGCodeError');
    // After a lost connection the transfer is still open, and here it ends well, but too late to
    // count. In the other two cases the promise is already settled and the call does nothing.
    transfer.resolve(true);
    // One turn of the timer queue lets pending promise callbacks run, since the next check is
    // about something not happening.
    await new Promise((resolve) => setTimeout(resolve));
    expect(onUploaded).not.toHaveBeenCalled();
    expect([controller.stepName.value, controller.triggerMonitoring]).toEqual(['PREVIEW', false]);
    expect(ext.hasUploadGcode).toBe(false);
  });

  it('is not sent once its page was left, unless it needs no page', async () => {
    const { controller, onCheckResult, onProgress, onUploaded, send, start, transfer } = createUpload();
    controller.setRouterBack(true);
    // With the page left, transferJob returns after the checks without an error, so this resolves
    // although nothing was sent.
    await start();
    expect(send).not.toHaveBeenCalled();
    transfer.resolve(true);
    await controller.uploadGCode(onProgress, onUploaded, onCheckResult, { hasNoPage: true });
    expect(onUploaded).toHaveBeenCalledOnce();
    controller.destroy();
  });

  it('is followed although the job before it ends meanwhile', async () => {
    const { controller, report, send, start, transfer } = createUpload();
    const uploading = start();
    await vi.waitFor(() => expect(send).toHaveBeenCalled());
    // The end of the job before switches monitoring off. After the transfer, followNewJob has to
    // switch it on again, or the START_PROCESS below would go unnoticed.
    for (const state of ['BEFORE_START', 'CANCEL_PROCESS', 'IDLE']) report(state);
    transfer.resolve(true);
    await uploading;
    report('START_PROCESS');
    expect(controller.currentProcessStatus.value).toBe('START_PROCESS');
    controller.destroy();
  });

  it('goes on when a check refuses the next one', async () => {
    const { ext, controller, onUploaded, send, start, transfer } = createUpload();
    const uploading = start();
    await vi.waitFor(() => expect(send).toHaveBeenCalled());
    // A refusal comes before onAllowed, so no second attempt begins and the first one remains the
    // newest.
    ext.uploadGCode = refusedBy('gapClose');
    await start();
    transfer.resolve(true);
    await uploading;
    expect(onUploaded).toHaveBeenCalledOnce();
    controller.destroy();
  });

  it('that a check refuses names the check and sends nothing', async () => {
    const { onCheckResult, onUploaded, send, start } = createUpload({
      machine: { uploadGCode: refusedBy('flammability') },
    });
    await start();
    expect(onCheckResult.mock.calls).toEqual([['flammability']]);
    expect(onUploaded).not.toHaveBeenCalled();
    expect(send).not.toHaveBeenCalled();
  });
});

describe('a cancelled upload', () => {
  it.each(['cancelUploadGCode', 'cancelProcess'] as const)(
    'that is still being prepared is never sent: %s',
    async (cancel) => {
      const { controller, onCheckResult, send, start } = createUpload();
      // transferJob awaits onCheckResult('success') when the attempt exists but the transfer has
      // not begun. Cancelling from inside it hits that gap, where throwIfCancelled has to stop the
      // upload.
      onCheckResult.mockImplementation(() => controller[cancel]());
      await expect(start()).rejects.toThrow('uploadGCodeError');
      expect(send).not.toHaveBeenCalled();
    },
  );

  it('is sent to the machine again once the transfer has begun', async () => {
    const { ext, controller, onProgress, progress, send, start, transfer } = createUpload();
    const uploading = start();
    await vi.waitFor(() => expect(send).toHaveBeenCalled());
    await controller.cancelUploadGCode();
    // The cancel above made the first call. At 0.1 the stored percentage is still 0 and the cancel
    // flag is set, so showProgress cancels again and clears the flag. At 0.2 neither condition
    // holds, and the count stays at 2.
    progress(0.1);
    progress(0.2);
    expect(ext.cancelUploadGCode).toHaveBeenCalledTimes(2);
    expect(onProgress).toHaveBeenCalledTimes(2);
    transfer.reject('aborted');
    await expect(uploading).rejects.toThrow('uploadGCodeError');
  });

  it('whose transfer ends all the same is cancelled on the machine', async () => {
    const { ext, controller, onUploaded, send, start, transfer } = createUpload();
    const uploading = start();
    await vi.waitFor(() => expect(send).toHaveBeenCalled());
    await controller.cancelUploadGCode();
    // The machine has the complete job despite the cancel, so transferJob cancels once more and
    // throws the reason instead of calling onUploaded.
    transfer.resolve(true);
    await expect(uploading).rejects.toThrow('uploadGCodeError');
    expect(ext.cancelUploadGCode).toHaveBeenCalledTimes(2);
    expect(onUploaded).not.toHaveBeenCalled();
  });

  it('that the machine does not give up has failed', async () => {
    const cancelUploadGCode = () => Promise.reject(new Error('no answer'));
    const { controller } = createFakeMachine({ machine: { cancelUploadGCode } });
    await expect(controller.cancelUploadGCode()).rejects.toThrow('no answer');
    expect(controller.stepName.value).toBe('PREVIEW');
  });

  it('stays on the page when the machine has begun the job and keeps it', async () => {
    const cancelUploadGCode = () => Promise.reject(new Error('refused'));
    const { controller, report } = createFakeMachine({ machine: { cancelUploadGCode } });
    report('START_PROCESS');
    // With the job started and its page open, a failed cancel must leave the step at PROCESSING.
    // Going back to the preview would hide a job that still runs.
    controller.callProcessPage('T1');
    await expect(controller.cancelUploadGCode()).rejects.toThrow('refused');
    expect(controller.stepName.value).toBe('PROCESSING');
  });
});

// The last two ids name a model, so the last row is turned down by its id although the parts check
// passes. T0 names none, and there the parts check decides.
it.each([
  ['with its own head', 'T0', undefined, 'earlier program'],
  ['with another head', 'T0', new Error('another head'), undefined],
  ['on its own model', 'SabloMax_A1_1700000000000', undefined, 'earlier program'],
  ['on another model', 'LR330_B1_1700000000000', undefined, undefined],
])(
  'an earlier job can be repeated only on the same model with the same head: %s',
  async (_, taskId, refusal, sent) => {
    const assertSameParts = async () => {
      if (refusal) throw refusal;
    };
    const files = { ...prepared, [`/app/task/${taskId}/gcode.txt`]: 'earlier program' };
    const { ext, controller, disk } = createFakeMachine({ files, machine: { assertSameParts } });
    expect(await controller.copyProcessSource(taskId)).toBe(sent && taskId);
    // In the refused rows the shared folder still holds 'program', which must not end up in T1 in
    // place of the earlier job. The call may reject there, so the disk is what gets checked.
    await ext.genTaskIdApp().catch(() => undefined);
    expect(disk.get('/app/task/T1/gcode.txt')).toBe(sent);
  },
);

describe('a command', () => {
  const never = () => new Promise<never>(() => undefined);
  const failing = () => Promise.reject(new Error('no answer'));

  // A refusal resolves and merely names its check, while a failure rejects. The command has to
  // reject in both cases, or the caller would take a refusal for success.
  it.each([
    ['cancelProcess', 'cancelProcessing', refusedBy('cloudOnlyBlocked')],
    ['cancelProcess', 'cancelProcessing', failing],
    ['pauseProcess', 'pauseProcessing', refusedBy('connect')],
    ['pauseProcess', 'pauseProcessing', failing],
    ['restartProcess', 'restartProcessing', refusedBy('gapClose')],
    ['restartProcess', 'restartProcessing', failing],
  ] as const)('%s that is refused or fails does not count as done', async (command, request, answer) => {
    const { controller, report } = createFakeMachine({ machine: { [request]: answer } });
    controller.triggerMonitoring = true;
    report('START_PROCESS');
    await expect(controller[command]()).rejects.toBeDefined();
    expect(controller).toMatchObject({
      triggerMonitoring: true,
      currentProcessStatus: { value: 'START_PROCESS' },
      isProcessingCanceled: { value: false },
      isProcessingPaused: { value: false },
      showReadyPop: { value: false },
      cancelProcessingLoading: { value: false },
      pauseProcessingLoading: { value: false },
    });
    controller.destroy();
  });

  // Without an answer the job's fate is open, so the cancel rejects but the page goes on
  // listening. START_PROCESS then means that the job still runs, and CANCEL_PROCESS ends it as a
  // confirmed cancel would.
  it.each([
    ['START_PROCESS', false, true],
    ['CANCEL_PROCESS', true, false],
  ])('to cancel without an answer waits for the next report: %s', async (state, isCanceled, isFollowed) => {
    vi.useFakeTimers();
    const { ext, controller, report } = createFakeMachine({ machine: { cancelProcessing: never } });
    ext.initDeviceInfo = never;
    controller.triggerMonitoring = true;
    report('START_PROCESS');
    // The expectation is attached before the clock moves, or the rejection during the advance
    // would count as unhandled.
    const cancelling = expect(controller.cancelProcess()).rejects.toThrow('Timed out');
    await vi.advanceTimersByTimeAsync(3000);
    await cancelling;
    expect(controller.triggerMonitoring).toBe(true);
    report(state);
    expect(controller.currentProcessStatus.value).toBe(state);
    expect(controller.isProcessingCanceled.value).toBe(isCanceled);
    expect(controller.triggerMonitoring).toBe(isFollowed);
    controller.destroy();
  });

  it.each([
    ['cancelProcess', 'cancelProcessing'],
    ['pauseProcess', 'pauseProcessing'],
  ] as const)(
    '%s waits for a machine that has answered and still burns its line',
    async (command, request) => {
      vi.useFakeTimers();
      const { ext, controller, report } = createFakeMachine({
        machine: {
          async [request]() {
            // This early answer shows that the machine is alive, so the limit that ends a silent
            // command within 3 seconds must not apply to the 8 seconds of work.
            ext.emit('HALT_ANSWERED');
            await sleep(8000);
          },
        },
      });
      report('START_PROCESS');
      // Date.now follows the fake clock. A difference of 8000 means that the command neither gave
      // up early nor ended with the first answer.
      const ended = controller[command]().then(() => Date.now());
      const start = Date.now();
      await vi.advanceTimersByTimeAsync(4000);
      expect(ext.job!.isMachineSilent.value).toBe(false);
      await vi.advanceTimersByTimeAsync(4000);
      expect((await ended) - start).toBe(8000);
    },
  );

  it('to cancel ends the job once the machine has done it', async () => {
    const { controller, report } = createFakeMachine();
    controller.triggerMonitoring = true;
    report('START_PROCESS');
    await controller.cancelProcess();
    expect(controller.isProcessingCanceled.value).toBe(true);
    expect(controller.triggerMonitoring).toBe(false);
  });
});

it('an upload to a printer, which takes no programs, fails as not available', async () => {
  // partOf looks for the member ahead of the try block, so the error keeps its own code instead of
  // being wrapped as 'uploadGCodeError'.
  const { controller } = createFakeMachine({ machine: { uploadGCode: undefined } });
  const upload = controller.uploadGCode(vi.fn(), vi.fn(), vi.fn());
  await expect(upload).rejects.toMatchObject({ code: 'METHOD_NOT_AVAILABLE' });
});

// A message needs both a state from the table and the app's own task: PAUSE_PROCESS fails the
// first condition, the foreign task id the second.
it.each([
  ['FINISH_PROCESS', 'T1', 'device.message.task_finish_title'],
  ['DISCONNECT', 'T1', 'device.message.device_disconnect_title'],
  ['PAUSE_PROCESS', 'T1', undefined],
  ['FINISH_PROCESS', 'of another app', undefined],
])('tells the message center of %s for task %s', (state, taskId, title) => {
  const { ext, controller, taskManager } = createFakeMachine();
  const post = vi.spyOn(ext, 'postMessageToMain');
  taskManager.createTask();
  ext.deviceInfo = { taskId, name: 'Mine' };
  controller.pushProcessingStatusToMessageCenter(state);
  expect(post.mock.calls.map(([, message]) => (message as { title: string }).title)).toEqual(
    title ? [`Mine ${title}  `] : [],
  );
});
