/*
 * Runs print jobs of the film printer app from design to finished, refused or cancelled print,
 * against simulated machines and a phone whose files lie on the local disk. There are two ways to
 * a print: prepare() makes a design ready and startRipProcessForKws() packs it, sends it and
 * orders a task, while openPage() with createPVTask() orders a task for which the phone makes the
 * print data. Both then go through start, pause and cancel on the process manager. The phone and
 * the machines are set up once and shared by all tests, while the app is started anew in every
 * test. A test must therefore undo what it changes on phone or machine and leave no task behind.
 * Faults are brought in by spies, by switches of the machine and by altered answers.
 */
import { readdir, readFile, truncate } from 'node:fs/promises';
import { strFromU8, unzipSync } from 'fflate';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import type { FilmPrinterExt } from '@/exts/film/device/film-printer-ext';
import type { PrinterTasks } from '@/exts/film/task-list/reconcile';
import { type Model, models, printSettings as settings, startFilmPrinters } from './test-app';
import { openDesign } from './test-phone';

/**
 * Awaited at module level, because describe.each and describe bodies below already use the models
 * and machines while the tests are being collected, before a hook could run.
 */
const { phone, machineOf, startApp, closeApp, reconnect, prepare, openPage, jobOf } =
  await startFilmPrinters();

/**
 * Sets how long prints last from now on. By default they outlast any test; a test that waits for the end makes them short.
 */
const printFor = (ms: number) => void Object.assign(machineOf('PV210').times, { job: ms });
/**
 * Two seconds, in milliseconds. Tests that wait for FINISH_PROCESS set it before they start or
 * resume the print.
 */
const SHORT = 2000;
// The duration is stored on a machine that outlives the test, so a short one would otherwise carry
// over and let later prints end while they are still being paused or cancelled.
beforeEach(() => printFor(60_000));

describe.each(Object.keys(models) as Model[])('%s', (model) => {
  test('prints a design, and has it in its history after a new start of the app', async () => {
    const ext = await startApp(model);
    await prepare(ext);
    const start = await ext.processManager.startRipProcessForKws();
    expect(start).toMatchObject({ status: 'WAIT_START', isQueued: false });
    const { taskId } = start!;
    // The order to start fails without reaching the printer. From a timeout the app can't tell
    // whether the print has begun, so it has to say that it may still start instead of calling it
    // failed. After the spy is gone, the same waiting task must still be startable.
    const silent = vi.spyOn(ext.apis!, 'startTask').mockRejectedValue(new Error('wsRequest timeout'));
    await expect(ext.processManager.startProcess()).rejects.toThrow('it may still start');
    silent.mockRestore();
    await ext.processManager.startProcess();
    const stage = () => ext.processManager.getProcessingState();
    await vi.waitFor(() =>
      expect(stage()).toMatchObject({ stage: 'START_PROCESS', taskId, isLocalTask: true }),
    );
    // A paused print neither ends nor moves on while the app is started again, so the new app has
    // a steady state to find.
    await ext.processManager.pauseProcessing();
    await vi.waitFor(() => expect(stage().stage).toBe('PAUSE_PROCESS'));

    const next = await startApp(model);
    const state = () => next.processManager.getProcessingState();
    // The second app has ordered nothing itself. That it arrives at the same taskId in the paused
    // stage shows that it takes up the running print, which it can then resume.
    await vi.waitFor(() => expect(state()).toMatchObject({ stage: 'PAUSE_PROCESS', taskId }));
    printFor(SHORT);
    await next.processManager.startProcess();
    await vi.waitFor(() => expect(state().stage).toBe('FINISH_PROCESS'));
    // Being finished and being listed in the history are separate steps, hence a second wait after
    // the stage has changed.
    await vi.waitFor(() =>
      expect(next.processingTaskBridge.getTaskListSnapshot()).toMatchObject({
        processing: [],
        history: [{ taskId, currentStatus: 'FINISH_PROCESS', name: 'Shirt' }],
      }),
    );
  });

  test('gets all that it needs to print', async () => {
    const ext = await startApp(model);
    // The profiles must be there before prepare(), which gathers the files of the job. Written
    // later, they would be missing from the archive.
    await phone.files.write(`/AppData/${model}/icc/AdobeRGB1998.icc`, 'base');
    await phone.files.write(`/AppData/${model}/icc/720x900.icm`, 'profile');
    await prepare(ext);
    const archive = await readFile(phone.files.onDisk((await ext.processUtils.packageRipInput())!));
    const files = unzipSync(archive);
    const params = JSON.parse(strFromU8(files['prn_param.json']!));
    // File names are sorted because their order in the archive doesn't matter. The time differs
    // from run to run and is blanked; a key that is overwritten after a spread keeps its place, so
    // the comparison as text below still checks the order of all parameters.
    const job = { files: Object.keys(files).sort(), params: { ...params, time: '' } };
    const golden = await readFile(`${import.meta.dirname}/golden/${model}.json`, 'utf8');
    // Older firmware counts on the order of the parameters.
    expect(JSON.stringify(job, null, 1)).toBe(JSON.stringify(JSON.parse(golden), null, 1));
  });

  test('compensates for blocked nozzles as set, whichever phone has set it', async () => {
    const ext = await startApp(model);
    const { configs } = machineOf(model);
    // Changed on the machine and not through the app, as if another phone had done it. The job is
    // right only if the app asks the printer for this setting instead of relying on its own
    // memory.
    configs.isNozzleCompensate = true;
    onTestFinished(() => void Object.assign(configs, { isNozzleCompensate: false }));
    await prepare(ext);
    const { taskId } = (await ext.processManager.startRipProcessForKws())!;
    expect((await jobOf(model, taskId)).params).toMatchObject({ isNozzleCompensate: true });
    // A task left waiting would stay in the queue of the shared machine and get in the way of the
    // next test.
    await ext.processManager.cancel(taskId);
  });

  test('also compensates for nozzles that were found blocked since the last print, if that is printed again', async () => {
    const ext = await startApp(model);
    const { configs } = machineOf(model);
    await prepare(ext);
    onTestFinished(() => void Object.assign(configs, { isNozzleCompensate: false }));
    // The design is prepared just once. Round one sends it with the setting off; round two turns
    // the setting on and repeats the print from the kept archive. That archive was made with
    // false, so the parameter has to be renewed when it is sent again.
    for (const isNozzleCompensate of [false, true]) {
      configs.isNozzleCompensate = isNozzleCompensate;
      const start = { reuseExistingZip: isNozzleCompensate };
      const { taskId } = (await ext.processManager.startRipProcessForKws(start))!;
      expect((await jobOf(model, taskId)).params).toMatchObject({ isNozzleCompensate });
      await ext.processManager.cancel(taskId);
    }
  });

  test('a refused print leaves nothing behind, and says why', async () => {
    const ext = await startApp(model);
    await prepare(ext);
    // Watches without replacing anything. The count is checked at the very end, so it covers all
    // four refusals below.
    const sent = vi.spyOn(ext.apis!, 'uploadFile');
    // If the printer doesn't answer, its last report counts.
    vi.spyOn(ext.apis!, 'runningStatus').mockRejectedValue(new Error('busy'));
    // Two reasons at once: the message is about the cleaning, not about the print. With BUSY_PRINT
    // alone, as in the next step, the printer is just called occupied.
    ext.deviceInfo = { deviceBusyState: { busyDescription: 'BUSY_PRINT,BUSY_CLEAN' } };
    await expect(ext.processManager.startRipProcessForKws()).rejects.toEqual({
      code: 'COMMON_BUSY',
      message: 'device.pv210.cleaning_2',
    });
    ext.deviceInfo = { deviceBusyState: { busyDescription: 'BUSY_PRINT' }, curStatus: 'P_STARTUP' };
    await expect(ext.processManager.startRipProcessForKws()).rejects.toMatchObject({
      message: 'device.pv210.occupied',
    });
    // Idle again, so that a refusal for being busy can't take the place of the one about the film.
    // The film is refused only in combination with a connected roaster.
    ext.deviceInfo = { curStatus: 'P_IDLE', connectedRoaster: true };
    await openDesign(phone, { ...settings, material: 3667 });
    await expect(ext.processManager.startRipProcessForKws()).rejects.toMatchObject({
      message: 'device.pv210.materials_please_confirm',
    });
    // The design on film 3667 is still open, yet the code is now COMMON_CLOUD_ONLY: a missing
    // local link is reported ahead of the film.
    ext.connector = { ...ext.connector!, isLocalConnected: false, isMqttConnected: true };
    await expect(ext.processManager.startRipProcessForKws()).rejects.toMatchObject({
      code: 'COMMON_CLOUD_ONLY',
    });
    expect(sent).not.toHaveBeenCalled();
  });
});

test('a design that does not say how it is printed is mirrored, on white ink', async () => {
  const ext = await startApp('PV210');
  // null and undefined both count as "not said". The job then gets imagePrinting true, which shows
  // in the picture options as mirrorFlip 'x', and the white layer 'fill'.
  await prepare(ext, { imagePrinting: null, whiteInkLayer: undefined });
  const { taskId } = (await ext.processManager.startRipProcessForKws())!;
  const { options, params } = await jobOf('PV210', taskId);
  expect(params).toMatchObject({ imagePrinting: true, whiteInkLayer: 'fill' });
  expect(options).toMatchObject({ mirrorFlip: 'x', binaryImg: { bitmapAreaType: 'content' } });
  await ext.processManager.cancel(taskId);
});

test('a design whose settings got lost is not printed with other settings', async () => {
  const ext = await startApp('PV210');
  const told = vi.spyOn(phone.kwsProcessingService, 'exportAllDeviceJson').mockResolvedValueOnce('');
  onTestFinished(() => told.mockRestore());
  await expect(prepare(ext)).rejects.toThrow('does not tell');
  // null is how startRipProcessForKws() says that there is no job to send. After a failed
  // prepare() it must be null and not a job with defaults or with the files of an earlier design.
  // Many tests below rely on this same pair of checks.
  expect(await ext.processManager.startRipProcessForKws()).toBeNull();
});

test('a design is printed with the settings with which it was drawn, though the user changes them meanwhile', async () => {
  const ext = await startApp('PV210');
  const { exportPrintImg: draw } = phone.zqm;
  // The settings change after the app has read them and before the phone draws. The options handed
  // to the phone are still the old ones, so the parameters have to be the old ones as well: a
  // mirrored picture with parameters for an unmirrored one would not fit together.
  const drawn = vi.spyOn(phone.zqm, 'exportPrintImg').mockImplementationOnce(async (options) => {
    await openDesign(phone, { ...settings, imagePrinting: false, whiteInkLayer: 'none' });
    return draw!(options);
  });
  onTestFinished(() => drawn.mockRestore());
  await prepare(ext);
  const { taskId } = (await ext.processManager.startRipProcessForKws())!;
  const { options, params } = await jobOf('PV210', taskId);
  expect(options).toMatchObject({ mirrorFlip: 'x' });
  expect(params).toMatchObject({ imagePrinting: true, whiteInkLayer: 'w1' });
  await ext.processManager.cancel(taskId);
});

test('a project that is saved while it is drawn is printed as it was saved, and as its preview shows it', async () => {
  const ext = await startApp('PV210');
  // The content itself in base64 serves as the checksum: it differs exactly when the files differ,
  // and that is all a comparison needs. With it the app can notice that the project was saved
  // during the drawing.
  const calculateMd5 = (path: string) => readFile(phone.files.onDisk(path), 'base64');
  Object.assign(phone.fileHelper, { calculateMd5 });
  const { exportPrintImg: draw } = phone.zqm;
  const drawn = vi.spyOn(phone.zqm, 'exportPrintImg');
  onTestFinished(() => {
    drawn.mockRestore();
    Object.assign(phone.fileHelper, { calculateMd5: undefined });
  });
  // Here the change comes after the first picture is drawn, and only that once. The picture is
  // then out of date and has to be made again with the new settings, unlike in the test before,
  // where the old settings win.
  drawn.mockImplementationOnce(async (options) => {
    const answer = await draw!(options);
    await openDesign(phone, { ...settings, imagePrinting: false });
    return answer;
  });
  await prepare(ext);
  const { taskId } = (await ext.processManager.startRipProcessForKws())!;
  const { options, params } = await jobOf('PV210', taskId);
  expect(options).toMatchObject({ mirrorFlip: '' });
  expect(params).toMatchObject({ imagePrinting: false });
  // One undisturbed prepare() has the phone draw twice, once for the print and once for the
  // preview. Both are made again after the change, which gives 2 × 2 = 4.
  expect(drawn).toHaveBeenCalledTimes(4);
  await ext.processManager.cancel(taskId);
});

// The colour picture is needed in any case, so the job fails without preLook.png even with white
// ink on "none". The white picture is needed only if there is white ink: its loss stops a "fill"
// job but not a "none" job.
test.each([
  ['preLook.png', 'none', false],
  ['whiteLayer.png', 'fill', false],
  ['whiteLayer.png', 'none', true],
])(
  'a design of which the phone has not drawn %s, with white ink on "%s": printed: %s',
  async (name, whiteInkLayer, isPrinted) => {
    const ext = await startApp('PV210');
    // The original is taken before the spy replaces it. Calling it through phone.zqm inside a
    // lasting mock would call the mock again without end.
    const { exportPrintImg: draw } = phone.zqm;
    const drawn = vi.spyOn(phone.zqm, 'exportPrintImg').mockImplementation(async (options) => {
      const answer = await draw!(options);
      await phone.files.remove(`${(options as { outputDir: string }).outputDir}/${name}`);
      return answer;
    });
    onTestFinished(() => drawn.mockRestore());
    const prepared = prepare(ext, { whiteInkLayer });
    // For the case that is printed it is enough that prepare() does not reject.
    if (isPrinted) return void (await prepared);
    await expect(prepared).rejects.toThrow('no picture');
    expect(await ext.processManager.startRipProcessForKws()).toBeNull();
  },
);

test.each([
  ['does not answer about its pictures', undefined],
  ['could not draw all of it', { rawColor: 'preLook.png', width: 50, height: 50, error: 'out of memory' }],
])('a design is not printed without its white ink when the phone %s', async (_, data) => {
  const ext = await startApp('PV210');
  const { exportPrintImg: draw } = phone.zqm;
  const drawn = vi.spyOn(phone.zqm, 'exportPrintImg').mockImplementationOnce(async (options) => {
    await draw!(options);
    // The pictures really are on the disk and the code is 0 in both cases. Neither may be taken
    // for success: the answer must also describe the pictures and carry no error, or a print could
    // go out without its white layer.
    return { code: 0, data: { data } };
  });
  onTestFinished(() => drawn.mockRestore());
  await expect(prepare(ext)).rejects.toThrow('no picture');
});

test('a picture that the phone finishes after its time limit is not printed; only the preview may be missing', async () => {
  const ext = await startApp('PV210');
  const { exportPrintImg: draw } = phone.zqm;
  const folders: string[] = [];
  // Call 1 is the picture of the first prepare(): it times out and its file arrives late, so
  // prepare() fails. Call 2 is the picture of the second prepare(): it succeeds, but meanwhile the
  // late file is written again to the folder of call 1. Call 3 is the preview: it times out too,
  // which is tolerated. If drawings shared a folder, the late file would replace the good picture
  // of call 2.
  const drawn = vi.spyOn(phone.zqm, 'exportPrintImg').mockImplementation(async (options) => {
    folders.push((options as { outputDir: string }).outputDir);
    const isInTime = folders.length === 2;
    const answer = isInTime && (await draw!(options));
    await phone.files.write(`${isInTime ? folders[0] : folders.at(-1)}/preLook.png`, 'late');
    if (!answer) throw new Error('timeout');
    return answer;
  });
  onTestFinished(() => drawn.mockRestore());
  await expect(prepare(ext)).rejects.toThrow('no picture');
  await prepare(ext);
  expect(folders).toHaveLength(3);
  // Looks into the archive itself, since that is what the printer would get. Its picture must be
  // the one of call 2 and not the text "late".
  const archive = await readFile(phone.files.onDisk((await ext.processUtils.packageRipInput())!));
  expect(strFromU8(unzipSync(archive)['preLook.png']!)).not.toBe('late');
});

test('the preview of a print, which the phone draws under the same names, does not replace its picture', async () => {
  const ext = await startApp('PV210');
  await prepare(ext);
  const archive = await readFile(phone.files.onDisk((await ext.processUtils.packageRipInput())!));
  // A PNG has its width as a big-endian number at byte 16, after 8 bytes of signature, 4 of length
  // and 4 of chunk name. 100 mm at 300 dots an inch make 100 / 25.4 × 300 = 1181 dots, while a
  // preview of the same design would be 1000 dots wide.
  const picture = Buffer.from(unzipSync(archive)['preLook.png']!);
  // 100 mm with 300 dots an inch. The preview has 10 dots a millimetre.
  expect(picture.readUInt32BE(16)).toBe(1181);
});

test('a print whose printer has to wake up first has its own design, though the next one is prepared meanwhile', async () => {
  const ext = await startApp('PV210');
  await prepare(ext, { whiteInkLayer: 'spot-W1' });
  machineOf('PV210').setSwitches({ asleep: true } as object);
  // The app has to know that the printer sleeps before the print is ordered. Otherwise it might
  // send the job straight away and leave no gap for the second design.
  await vi.waitFor(() => expect(ext.deviceInfo.curStatus).toBe('P_SLEEP'));
  // Deliberately not awaited: the next prepare() has to run while this print still waits for the
  // printer.
  const started = ext.processManager.startRipProcessForKws();
  await prepare(ext, { whiteInkLayer: 'fill' });
  const { taskId } = (await started)!;
  // 'w1' is what 'spot-W1' of the first design becomes in the parameters. 'fill' here would mean
  // that the second design had replaced the first.
  expect((await jobOf('PV210', taskId)).params).toMatchObject({ whiteInkLayer: 'w1' });
  await ext.processManager.cancel(taskId);
});

test('a print whose printer has to wake first is checked for its own film, though another design is opened meanwhile', async () => {
  const ext = await startApp('PV210');
  await vi.waitFor(() => expect(ext.deviceInfo.connectedRoaster).toBe(true));
  await prepare(ext, { material: 3667 });
  machineOf('PV210').setSwitches({ asleep: true } as object);
  await vi.waitFor(() => expect(ext.deviceInfo.curStatus).toBe('P_SLEEP'));
  const read = ext.processUtils.getCurrentModeData.bind(ext.processUtils);
  // The first reading returns the film of the print, 3667, and right after it a design on film
  // 3666 is opened. The check has to use the value already read; reading again after the wake-up
  // would find 3666 and let the print through.
  vi.spyOn(ext.processUtils, 'getCurrentModeData').mockImplementationOnce(async () => {
    const own = await read();
    await openDesign(phone, { ...settings, material: 3666 });
    return own;
  });
  await expect(ext.processManager.startRipProcessForKws()).rejects.toMatchObject({
    message: 'device.pv210.materials_please_confirm',
  });
});

// The film number may come back from storage as a number or as text. Both must lead to the same
// refusal, so a strict comparison with only one of the types would not do.
test.each([3667, '3667'])(
  'a print that was prepared before a new start of the app is checked for its film %j, too',
  async (material) => {
    // The first app only prepares. The second one knows the design from what was kept and has to
    // wait for its own report about the roaster before the film can be judged.
    await prepare(await startApp('PV210'), { material });
    const ext = await startApp('PV210');
    await vi.waitFor(() => expect(ext.deviceInfo.connectedRoaster).toBe(true));
    await expect(ext.processManager.startRipProcessForKws()).rejects.toMatchObject({
      message: 'device.pv210.materials_please_confirm',
    });
  },
);

test('values that a printer does not report are not made up for its job', async () => {
  const ext = await startApp('PV210');
  await vi.waitFor(() => expect(ext.deviceInfo.connectedRoaster).toBe(true));
  // Calibration has two sources, the printer and a copy on the phone. With the request failing and
  // the copy removed none is left, and the job must fail instead of being made without it.
  const config = vi.spyOn(ext.apis!, 'getConfig').mockRejectedValue(new Error('the link is gone'));
  await ext.fileHelper.removeSync(`${ext.calibration.calibCommonPath}/printerCali.json`);
  await expect(prepare(ext)).rejects.toThrow('calibration');
  config.mockRestore();

  await prepare(ext, { material: 3667 });
  // While the app can't learn whether a roaster is connected, the print is refused with
  // COMMON_OPERATION_FAIL and not treated as if there were none. Once the printer answers again,
  // the same prepared job is refused for the real reason, its film.
  const roaster = vi.spyOn(ext.apis!, 'getRoaster').mockRejectedValue(new Error('the link is gone'));
  await ext.updateRoasterInfo();
  await expect(ext.processManager.startRipProcessForKws()).rejects.toMatchObject({
    code: 'COMMON_OPERATION_FAIL',
  });
  roaster.mockRestore();
  await expect(ext.processManager.startRipProcessForKws()).rejects.toMatchObject({
    message: 'device.pv210.materials_please_confirm',
  });
});

/**
 * Switches the roaster on the machine and returns only when the app has heard of it, so that a
 * following step never acts on the old state. The machine is put back to having a roaster when the
 * test ends, also after a failure; that several calls register this several times does no harm.
 */
async function plugRoaster(ext: FilmPrinterExt, roaster: boolean): Promise<void> {
  const plug = (isIn: boolean) => machineOf('PV210').setSwitches({ roaster: isIn } as object);
  onTestFinished(() => plug(true));
  plug(roaster);
  await vi.waitFor(() => expect(ext.deviceInfo.connectedRoaster).toBe(roaster));
}

test("a print on film that the roaster can't process waits while a roaster is connected", async () => {
  const ext = await startApp('PV210');
  const printer = machineOf('PV210');
  await plugRoaster(ext, false);
  await prepare(ext, { material: 3667 });
  const { taskId } = (await ext.processManager.startRipProcessForKws())!;
  await plugRoaster(ext, true);
  // The open design is now on film that the roaster can process. The start must still be refused,
  // as it is the film of the waiting task that counts.
  await openDesign(phone, settings);
  await expect(ext.processManager.start()).rejects.toMatchObject({
    message: 'device.pv210.materials_please_confirm',
  });
  // Back to an app that believes there is no roaster. The switch is then set directly on the
  // machine, so this belief is wrong and only a question to the printer at the start can reveal
  // it.
  await plugRoaster(ext, false);
  // The app gets no report of this.
  printer.ways.switches!.roaster = true;
  await expect(ext.processManager.start()).rejects.toMatchObject({
    message: 'device.pv210.materials_please_confirm',
  });
  await plugRoaster(ext, false);
  // One failed question does not stop the print: the last report, which says that no roaster is
  // connected, decides. Without this an unsteady link would block a print that is fine.
  vi.spyOn(ext.apis!, 'getRoaster').mockRejectedValueOnce(new Error('timeout'));
  await ext.processManager.start();
  await ext.processManager.cancel(taskId);
  await plugRoaster(ext, true);
  // Repeating a print from its kept archive goes through the same check of the film.
  await expect(ext.processManager.startRipProcessForKws({ reuseExistingZip: true })).rejects.toMatchObject({
    message: 'device.pv210.materials_please_confirm',
  });
});

test.each([
  ['a user', 3667, 1],
  ['nobody', 3666, 0],
])('%s is warned when the roaster is switched on during a print on film %i', async (_, material, times) => {
  const ext = await startApp('PV210');
  await plugRoaster(ext, false);
  await prepare(ext, { material });
  const { taskId } = (await ext.processManager.startRipProcessForKws())!;
  await ext.processManager.start();
  await vi.waitFor(() => expect(ext.processManager.getProcessingState().stage).toBe('START_PROCESS'));
  const told = vi.spyOn(ext, 'emitExtMsg');
  await plugRoaster(ext, true);
  // Gives the app one more look at its tasks before the warnings are counted. Where none is
  // expected the count is right at the first check, so a wrong warning needs its chance to appear
  // first; where one is expected, it must not be doubled.
  await ext.taskController.updateTaskData();
  const text = 'device.pv210.materials_please_confirm';
  const warnings = () =>
    told.mock.calls.filter(([, message]) => (message as { text?: string }).text === text);
  await vi.waitFor(() => expect(warnings()).toHaveLength(times));
  await ext.processManager.cancel(taskId);
});

test('two taps order one print, even when it is repeated, but not if it was withdrawn between them', async () => {
  const ext = await startApp('PV210');
  await prepare(ext);
  const { processManager: job } = ext;
  // Ordered and withdrawn without waiting in between. The next taps must not join this print that
  // is already given up, but order a new one; its own result is looked at only at the end.
  const withdrawn = job.startRipProcessForKws();
  job.cancelRipTransfer();
  for (const options of [{}, { reuseExistingZip: true }]) {
    // Both calls are made before either has finished. They have to share one task, which shows in
    // equal results with the same taskId, instead of putting two prints into the queue.
    const taps = [1, 2].map(() => job.startRipProcessForKws(options));
    const [first, second] = await Promise.all(taps);
    expect(first!.status).toBe('WAIT_START');
    expect(second).toEqual(first);
    await job.cancel(first!.taskId);
  }
  expect(await withdrawn).toMatchObject({ cancelled: true });
});

test.each([1, 2])('a design that is cancelled at its picture %i is not made any further', async (last) => {
  const ext = await startApp('PV210');
  const { exportPrintImg: draw } = phone.zqm;
  const drawn = vi.spyOn(phone.zqm, 'exportPrintImg');
  const estimated = vi.spyOn(phone.zqm, 'generatePrnSync');
  onTestFinished(() => {
    for (const spy of [drawn, estimated]) spy.mockRestore();
  });
  drawn.mockImplementation(async (...request) => {
    // The running call is already counted when the mock runs, so with last = 2 the cancel comes
    // during the second picture. The drawing still completes normally: the app itself has to
    // notice the cancel afterwards, draw nothing more and skip the estimate.
    if (drawn.mock.calls.length === last) ext.processManager.cancelRipTransfer();
    return draw!(...request);
  });
  await expect(prepare(ext)).rejects.toThrow('cancelled');
  expect([drawn.mock.calls.length, estimated.mock.calls.length]).toEqual([last, 0]);
  // Nothing of it is printed.
  expect(await ext.processManager.startRipProcessForKws()).toBeNull();
});

test('a print is repeated on its own film, whatever film the open design is for', async () => {
  const ext = await startApp('PV210');
  await vi.waitFor(() => expect(ext.deviceInfo.connectedRoaster).toBe(true));
  await prepare(ext);
  const { taskId } = (await ext.processManager.startRipProcessForKws())!;
  await ext.processManager.cancel(taskId);
  await openDesign(phone, { ...settings, material: 3667 });
  const again = (await ext.processManager.startRipProcessForKws({ reuseExistingZip: true }))!;
  // The status may be any of the waiting ones. What matters is that the print is accepted: the
  // design on 3667, which would be refused with a connected roaster, is merely open and not part
  // of the repeated job.
  expect(again.status).toMatch('WAIT');
  await ext.processManager.cancel(again.taskId);
});

test.each([
  ['prepared', {}],
  ['printed', { reuseExistingZip: true }],
])('a design is not printed when the phone has removed its white picture: %s', async (place, start) => {
  const ext = await startApp('PV210');
  await prepare(ext);
  // Only a print that was sent leaves files to repeat from, so the 'printed' case needs a first
  // print. The 'prepared' case goes without it, and sent is then false.
  const sent = place === 'printed' && (await ext.processManager.startRipProcessForKws());
  const { prepared } = ext.processUtils.folder;
  // The files of the prepared and of the printed job lie in sibling folders, so swapping the last
  // part of the path leads to the other one.
  await phone.files.remove(`${prepared.replace(/prepared$/, place)}/whiteLayer.png`);
  expect(await ext.processManager.startRipProcessForKws(start)).toBeNull();
  if (sent) await ext.processManager.cancel(sent.taskId);
});

test('a design is not printed when a full phone has copied only a part of its white picture', async () => {
  const ext = await startApp('PV210');
  const { copy } = ext.fileHelper;
  const copied = vi.spyOn(ext.fileHelper, 'copy').mockImplementation(async (source, target) => {
    await copy(source, target);
    // The copy claims success and the file exists, but just 100 bytes of it are left. Checking
    // that the file is there is therefore not enough; its content has to be complete.
    if (target.endsWith('whiteLayer.png')) await truncate(phone.files.onDisk(target), 100);
  });
  onTestFinished(() => copied.mockRestore());
  await expect(prepare(ext)).rejects.toThrow('whiteLayer.png is cut off');
  expect(await ext.processManager.startRipProcessForKws()).toBeNull();
});

test('"print again" after a finished print does not repeat another one that was cancelled meanwhile', async () => {
  const ext = await startApp('PV210');
  const print = (options = {}) => ext.processManager.startRipProcessForKws(options);
  await prepare(ext);
  await print();
  await ext.processManager.startProcess();
  // A second design is sent while the first is still printing, and then cancelled. The first is
  // paused, made short and resumed only after that, so it surely finishes after the cancel.
  await prepare(ext);
  const { taskId } = (await print())!;
  await ext.processManager.cancel(taskId);
  await ext.processManager.pauseProcessing();
  printFor(SHORT);
  await ext.processManager.startProcess();
  await vi.waitFor(() => expect(ext.processManager.getProcessingState().stage).toBe('FINISH_PROCESS'));
  // "Print again" refers to the print that has just finished, whose files have since given way to
  // those of the cancelled one. Nothing at all is better here than the wrong design, hence null.
  expect(await print({ reuseExistingZip: true })).toBeNull();
});

test('resuming a paused print fails because of the lost link, and not because none were paused', async () => {
  const ext = await startApp('PV210');
  await prepare(ext);
  const { taskId } = (await ext.processManager.startRipProcessForKws())!;
  await ext.processManager.startProcess();
  await ext.processManager.pauseProcessing();
  // Paused prints may no longer be known once the link is lost. The reason given must still be the
  // link, because "nothing is paused" would mislead the user.
  ext.onDisconnect();
  const refusal = { code: 'COMMON_DISCONNECTED' };
  await expect(ext.processManager.continueProcess()).rejects.toMatchObject(refusal);
  // The link is put back so that the cancel can reach the printer.
  ext.connected = true;
  await ext.processManager.cancel(taskId);
});

test('a lid that was opened while the link was lost is noticed before a start', async () => {
  const ext = await startApp('PV210');
  await prepare(ext);
  const { taskId } = (await ext.processManager.startRipProcessForKws())!;
  // Without the regular updates nobody tells the app about the lid beforehand; start() has to find
  // out by itself.
  ext.taskController.stopTaskLoop();
  onTestFinished(() => machineOf('PV210').setSwitches({ lidOpen: false }));
  ext.deviceInfo = { gapState: [0, 0, 0, 0] };
  ext.onDisconnect();
  // Opened between losing the link and getting it back, so no report of it can arrive. The app
  // comes back with no known reason to be busy, and yet the start must end in COMMON_BUSY.
  machineOf('PV210').setSwitches({ lidOpen: true });
  ext.connected = true;
  ext.deviceInfo = { connected: true, deviceBusyState: undefined };
  await expect(ext.processManager.start(taskId)).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  machineOf('PV210').setSwitches({ lidOpen: false });
  await ext.processManager.cancel(taskId);
});

test('a job without its colour profile or its pictures is not sent', async () => {
  const ext = await startApp('PV230');
  await phone.files.write('/AppData/PV230/icc/720x900.icm', 'profile');
  for (const lost of ['icm', 'preLook.png']) {
    const { copy } = ext.fileHelper;
    const spy = vi.spyOn(ext.fileHelper, 'copy');
    // This copy fails by answering false and not by throwing, so the result has to be checked. The
    // error must name the lost file, and with a colour profile lost just as with a picture no job
    // may remain.
    spy.mockImplementation(async (source, target) => (source.endsWith(lost) ? false : copy(source, target)));
    await expect(prepare(ext)).rejects.toThrow(lost);
    spy.mockRestore();
    expect(await ext.processManager.startRipProcessForKws()).toBeNull();
  }
});

test('a job is not made without its colour profile while the phone does not say whether that is there', async () => {
  const ext = await startApp('PV230');
  await phone.files.write('/AppData/PV230/icc/720x900.icm', 'profile');
  const { exists } = ext.fileHelper;
  const spy = vi.spyOn(ext.fileHelper, 'exists').mockImplementation(async (path) => {
    // A question that fails is not the answer "no". Taking it for one would quietly leave the
    // profile out of the job; instead prepare() has to fail and can be repeated when the phone
    // answers.
    if (path.endsWith('icc/720x900.icm')) throw new Error('timeout');
    return exists(path);
  });
  await expect(prepare(ext)).rejects.toThrow('timeout');
  spy.mockRestore();
  await prepare(ext);
  const archive = await readFile(phone.files.onDisk((await ext.processUtils.packageRipInput())!));
  expect(Object.keys(unzipSync(archive))).toContain('720x900.icm');
});

test.each([
  ['copy', 'prepared/whiteLayer.png'],
  ['copy', 'prepared/prn_param.json'],
  ['writeJSON', 'preview/prn_param.json'],
  ['writeJSON', 'preview/printerCali.json'],
] as const)('a phone that is full at its %s of %s sends no half of a job', async (method, lost) => {
  const ext = await startApp('PV210');
  const files = ext.fileHelper as unknown as Record<string, (...params: unknown[]) => Promise<unknown>>;
  const { [method]: write } = files;
  const spy = vi.spyOn(files, method).mockImplementation(async (...params) => {
    // copy has its target as the second parameter and writeJSON as the first. For the chosen file
    // a broken beginning is left on the disk before the error, so a later check for mere existence
    // would be deceived.
    const target = String(params[method === 'copy' ? 1 : 0]);
    if (!target.endsWith(lost)) return write!(...params);
    await phone.files.write(target, '{"half');
    throw new Error('no space left');
  });
  await expect(prepare(ext)).rejects.toThrow('no space left');
  spy.mockRestore();
  expect(await ext.processManager.startRipProcessForKws()).toBeNull();
  // The refused start is itself recorded: lastError names the method, so the reason for the null
  // can be found.
  expect(ext.processManager.getProcessingState().lastError).toContain('startRipProcessForKws');
});

test('a print that gets through at the second try no longer tells why the first has failed', async () => {
  const ext = await startApp('PV210');
  const { processManager: manager } = ext;
  await prepare(ext);
  vi.spyOn(ext.apis!, 'uploadFile').mockRejectedValueOnce(new Error('too slow'));
  // A failed upload gives null instead of a rejection and leaves its reason in lastError. The
  // prepared files stay usable, so the second try needs no new prepare(), and its success must
  // clear the old reason.
  expect(await manager.startRipProcessForKws()).toBeNull();
  expect(manager.getProcessingState().lastError).toContain('too slow');
  expect(await manager.startRipProcessForKws()).toMatchObject({ status: 'WAIT_START' });
  expect(manager.getProcessingState().lastError).toBeNull();
  await manager.cancel();
});

test('files that the phone can not remove are not printed in place of the next design', async () => {
  const ext = await startApp('PV210');
  await prepare(ext);
  const spy = vi.spyOn(ext.fileHelper, 'removeSync').mockRejectedValue(new Error('locked'));
  // The files of the first design are complete and still there. As they can't be removed, the
  // second prepare() has to fail, and the old files may not pass for the new design either.
  await expect(prepare(ext)).rejects.toThrow('locked');
  spy.mockRestore();
  expect(await ext.processManager.startRipProcessForKws()).toBeNull();
});

test('a design of the page is printed from data that the phone makes', async () => {
  const ext = await startApp('PV210');
  await openPage(ext);
  const sent = vi.spyOn(ext.apis!, 'uploadPD');
  const { read2Buffer } = ext.fileHelper;
  let isAwake = false;
  // The first reading of one data file fails, as if the phone had slept; later readings work. The
  // flag is set before the throw so that this happens just once. The transfer has to try again and
  // not give up or skip the file.
  vi.spyOn(ext.fileHelper, 'read2Buffer').mockImplementation(async (path) => {
    if (isAwake || !path.endsWith('passdata_1.pd')) return read2Buffer(path);
    isAwake = true;
    throw new Error('the phone was asleep');
  });
  await ext.processManager.createPVTask();
  const [task] = (await ext.taskController.getLocalTasks()).processingTasks;
  expect(task).toMatchObject({ currentStatus: 'WAIT_START', totalPdFileNum: 2, estimateTime: 12 });
  await vi.waitFor(async () =>
    expect(await ext.taskController.getTaskDetail(task!.id)).toMatchObject({ transformProgress: 100 }),
  );
  // The order matters: first the head, then the passes with rising index, counted from 1. None is
  // missing or doubled in spite of the failed reading. The head is not counted in totalPdFileNum,
  // which is 2.
  expect(sent.mock.calls.map(([request]) => request?.params)).toMatchObject([
    { dataType: 'head', pass_index: 1 },
    { dataType: 'pass_data', pass_index: 1 },
    { dataType: 'pass_data', pass_index: 2 },
  ]);
  printFor(SHORT);
  await ext.processManager.startProcess();
  await vi.waitFor(() => expect(ext.processManager.getProcessingState().stage).toBe('FINISH_PROCESS'));
  const files = ext.taskController.getTaskById(task!.id)!;
  // The files of a task are removed from the phone once it has finished, some time after the stage
  // has changed.
  await vi.waitFor(async () => expect(await ext.fileHelper.exists(files.gcodeRootPath)).toBe(false));
});

test.each([
  ['write', '1/preLook.png'],
  ['writeJSON', '1/prn_param.json'],
  ['writeJSON', 'projectInfo'],
  ['generatePrnSync', '1/workDes.json'],
  ['zipFiles', '1/preTask.zip'],
  ['copy', 'whiteLayer.png'],
] as const)(
  'a full phone that only claims to have done its %s of %s prints neither the last design nor a part of this one',
  async (method, lost) => {
    const ext = await startApp('PV210');
    await openPage(ext);
    // A complete print comes first and is cancelled, so that files of an earlier design may be
    // lying around. If a step only claims to have written its file, such an old one must not be
    // taken for the new.
    await ext.processManager.createPVTask();
    await ext.processManager.cancel();
    const calls = (method === 'generatePrnSync' ? phone.zqm : ext.fileHelper) as typeof phone.zqm;
    const { [method]: write } = calls;
    const spy = vi.spyOn(calls, method).mockImplementation(async (...params) => {
      // The parameters are paths or objects with paths in them, so they are searched as JSON text.
      // JSON.stringify gives undefined for an undefined parameter, hence the optional call.
      const isLost = params.some((param) => JSON.stringify(param)?.includes(lost));
      return isLost ? { code: 0 } : write!(...params);
    });
    onTestFinished(() => void spy.mockRestore());
    await expect(ext.processManager.createPVTask()).rejects.toThrow('not written');
    expect((await ext.taskController.getDeviceTasks()).printTasks).toEqual([]);
  },
);

test('a design of the page is printed as it was drawn, and drawn again when its settings differ from those of its preview', async () => {
  const ext = await startApp('PV210');
  await openPage(ext);
  const draw = vi.spyOn(ext.getCanvas() as unknown as { exportPrintImg(): unknown }, 'exportPrintImg');
  const choose = (change: object) => {
    const changed = { ...settings, ...change };
    ext.dataSource = { currentDeviceModeData: changed, currentModeData: changed } as never;
  };
  await ext.processor.preWorkForPrint();
  // Both pictures are drawn in rounds one and two. Round three has the same settings as round two
  // and draws nothing, as the pictures still fit, although other settings were chosen in between.
  for (const [chosen, drawings] of [
    [{ frameNum: 1 }, 2],
    [{ frameNum: 3, imagePrinting: false }, 2],
    [{ frameNum: 3, imagePrinting: false }, 0],
  ] as const) {
    choose(chosen);
    draw.mockClear();
    const { generatePrnSync: estimate } = phone.zqm;
    // While the print is being estimated the user picks frameNum 9. The job must keep what was
    // chosen when it was ordered: in round two it has imagePrinting false and printNum 3, not 9.
    const estimated = vi.spyOn(phone.zqm, 'generatePrnSync').mockImplementationOnce((work) => {
      choose({ frameNum: 9 });
      return estimate!(work);
    });
    await ext.processManager.createPVTask(false);
    estimated.mockRestore();
    expect(draw).toHaveBeenCalledTimes(drawings);
    const [task] = (await ext.taskController.getLocalTasks()).processingTasks;
    const { prnParamPath } = ext.taskController.getTaskById(task!.id)!;
    // Splits off frameNum, which the job has under process.printNum. imagePrinting is expected to
    // be true unless the round says otherwise.
    const { frameNum: printNum, ...params } = { imagePrinting: true, ...chosen };
    expect(await ext.fileHelper.read2JSON(prnParamPath)).toMatchObject({ ...params, process: { printNum } });
    await ext.processManager.cancel(task!.id);
  }
});

test.each([
  ['', 'powder_powder_bin'],
  ['BUSY_BAKING_FILM', 'task_baking_please'],
])(
  'film that is in the way of a print is cleared off an oven that is not at work: "%s"',
  async (busy, text) => {
    const { ways } = machineOf('PV210');
    const { status } = ways;
    const told = { filmBufferSta: 1, deviceBusyState: { busyDescription: busy } };
    // Put in place before the app starts, so that already its first look at the printer shows the
    // film. The genuine status is kept and only these two values are laid over it. With no busy
    // reason the user is told one thing, during baking another.
    const telling = vi
      .spyOn(ways, 'status')
      .mockImplementation(() => ({ ...(status!() as object), ...told }));
    onTestFinished(() => void telling.mockRestore());
    const ext = await startApp('PV210');
    await openPage(ext);
    const toasts = vi.spyOn(ext, 'showToast');
    await ext.processManager.createPVTask();
    expect(toasts).toHaveBeenLastCalledWith('warning', `device.pv210.${text}`);
  },
);

test('a design of the page is not ordered through the cloud alone: the printer would wait for its data', async () => {
  const ext = await startApp('PV210');
  await openPage(ext);
  const ordered = vi.spyOn(ext.apis!, 'createTask');
  ext.connector = { ...ext.connector!, isLocalConnected: false, isMqttConnected: true };
  await expect(ext.processManager.createPVTask()).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
  expect(ordered).not.toHaveBeenCalled();
});

test('a design of the page is not printed with a calibration that another phone has replaced', async () => {
  const ext = await startApp('PV210');
  const { configs } = machineOf('PV210');
  await openPage(ext);
  const { printerCali } = configs;
  onTestFinished(() => void Object.assign(configs, { printerCali }));
  // The page is already open when the calibration changes. The copy on the phone must therefore be
  // fetched again when the task is made, and not just when the app or the page starts.
  configs.printerCali = { version: 2 };
  await ext.processManager.createPVTask();
  const file = `${ext.calibration.calibCommonPath}/printerCali.json`;
  expect(await ext.fileHelper.read2JSON(file)).toEqual({ version: 2 });
  await ext.processManager.cancel();
});

test('a print of the page finds its calibration, though an update has moved the folder of the app', async () => {
  const before = await startApp('PV210');
  await openPage(before);
  await before.processManager.createPVTask();
  const [task] = (await before.taskController.getLocalTasks()).processingTasks;
  const { prnParamPath } = before.taskController.getTaskById(task!.id)!;
  // The first app is closed before its stored parameters are rewritten, so that it can't go on
  // working with the task or write over the change.
  closeApp(before);
  const params = await before.fileHelper.read2String!(prnParamPath);
  await phone.files.write(prnParamPath, params.replaceAll('/AppData/', '/Application/OLD/'));

  const ext = await startApp('PV210');
  await ext.calibration.updateCalibFile();
  // The copy is removed again, so the path in the old parameters leads nowhere and there is no
  // file at the new place either. Serving the task has to bring back the calibration and correct
  // the path.
  await ext.fileHelper.removeSync(`${ext.calibration.calibCommonPath}/printerCali.json`);
  const make = vi.spyOn(phone.zqm, 'generatePrnSync');
  // Not awaited, as the test needs only the moment when the phone starts to make the data. By then
  // the parameters must already name a calibration file that exists.
  void ext.processor.phonePrint.serveTask(task!.id);
  await vi.waitFor(() => expect(make).toHaveBeenCalled());
  const { calibrationFilePath } = await ext.fileHelper.read2JSON!<Record<string, string>>(prnParamPath);
  expect(await ext.fileHelper.exists(calibrationFilePath!)).toBe(true);
  await ext.processManager.cancel();
});

test('a printer that has lost its calibration prints with the last one', async () => {
  const ext = await startApp('PV210');
  const { configs } = machineOf('PV210');
  const { printerCali } = configs;
  onTestFinished(() => void Object.assign(configs, { printerCali }));
  await prepare(ext);
  // An empty calibration is an answer, but no usable one. It must not overwrite the good copy of
  // the first prepare(), neither for a prepared design nor for one of the page; both folders are
  // compared for this reason.
  configs.printerCali = {};
  await prepare(ext);
  await openPage(ext);
  await ext.processManager.createPVTask();
  for (const folder of [ext.ripPreviewPath, ext.calibration.calibCommonPath])
    expect(await ext.fileHelper.read2JSON(`${folder}/printerCali.json`)).toEqual(printerCali);
  await ext.processManager.cancel();
});

test('a print of the page that is cancelled before its start leaves no record', async () => {
  const ext = await startApp('PV210');
  await openPage(ext);
  await ext.processManager.createPVTask();
  const { taskId } = ext.processManager.state;
  const record = () => BaseProcessManager.getTaskStore().get(taskId);
  expect(await record()).toBeDefined();
  await ext.processManager.cancel();
  // The record may be removed a little after the cancel has returned, so this waits for it.
  await vi.waitFor(async () => expect(await record()).toBeUndefined());
});

test("a print of the page does not begin on film that the roaster can't process, whatever film was chosen since", async () => {
  const ext = await startApp('PV210');
  await plugRoaster(ext, false);
  await openPage(ext);
  const choose = (material: number) => {
    const chosen = { ...settings, material };
    ext.dataSource = { currentDeviceModeData: chosen, currentModeData: chosen } as never;
  };
  choose(3667);
  await ext.processManager.createPVTask();
  // The task was made for film 3667. Choosing 3666 on the page afterwards changes nothing about
  // the waiting print, so with the roaster connected it must still be refused.
  choose(3666);
  await plugRoaster(ext, true);
  await expect(ext.processManager.start()).rejects.toMatchObject({
    message: 'device.pv210.materials_please_confirm',
  });
  await ext.processManager.cancel();
});

test('a page prints nothing while neither the printer nor the phone answers with the calibration', async () => {
  let isSilent = true;
  const ext = await startApp('PV210', {
    async pass(_, request, send) {
      // Only requests that mention the calibration fail. The printer is reachable otherwise, so
      // the refusal can't come from a lost link.
      if (isSilent && JSON.stringify(request).includes('printerCali')) throw new Error('busy');
      return send();
    },
  });
  const file = `${ext.calibration.calibCommonPath}/printerCali.json`;
  await ext.fileHelper.removeSync(file);
  await openPage(ext);
  await expect(ext.processManager.createPVTask()).rejects.toThrow('calibration');
  // The app was closed while it wrote the file.
  await phone.files.write(file, '{"version":');
  // A file that breaks off in the middle counts as none. As soon as the printer answers, the third
  // attempt succeeds without further help.
  await expect(ext.processManager.createPVTask()).rejects.toThrow('calibration');
  isSilent = false;
  await ext.processManager.createPVTask();
  await ext.processManager.cancel();
});

/**
 * The answer of a printer that can't carry out a cancel just now. The tests let it come once only,
 * so a cancel that reaches its goal must have been tried again.
 */
const BUSY = { code: 503, msg: 'busy' };

test.each(['uploadFile', 'createTask'] as const)(
  'a design of the page that is cancelled during its "%s" is gone',
  async (step) => {
    const ext = await startApp('PV210');
    await openPage(ext);
    const run = ext.apis![step] as () => Promise<unknown>;
    let cancelled: Promise<unknown> | undefined;
    vi.spyOn(ext.apis!, step).mockImplementationOnce((...request: []) => {
      // The cancel starts just before the real call goes out and is awaited only after
      // createPVTask(), so both really overlap. Afterwards the task may be listed neither by the
      // app nor by the printer.
      cancelled = ext.processManager.cancel();
      return run(...request);
    });
    vi.spyOn(ext.apis!, 'cancelTask').mockRejectedValueOnce(BUSY);
    await ext.processManager.createPVTask();
    await cancelled;
    const { processingTasks } = await ext.taskController.getLocalTasks();
    expect([processingTasks, (await ext.taskController.getDeviceTasks()).printTasks]).toEqual([[], []]);
  },
);

test('a cancelled print of the page whose file the printer never answers does not keep the next one waiting', async () => {
  const ext = await startApp('PV210');
  await openPage(ext);
  const sent = vi
    .spyOn(ext.apis!, 'uploadFile')
    .mockImplementationOnce(
      ({ signal } = {}) =>
        new Promise((_, reject) => (signal as AbortSignal | undefined)?.addEventListener('abort', reject)),
    );
  const made = ext.processManager.createPVTask();
  await vi.waitFor(() => expect(sent).toHaveBeenCalled());
  await ext.processManager.cancel();
  await made;
});

test('a print that the printer begins without an answer is reported as begun, and goes on', async () => {
  const ext = await startApp('PV210');
  await prepare(ext);
  const { taskId } = (await ext.processManager.startRipProcessForKws())!;
  const { startTask } = ext.apis!;
  // The printer has begun, only its answer got lost. In the first test of the file the order never
  // arrived and the start was reported as uncertain; here the app can find the print running, so
  // startProcess() must succeed and nothing may pause it.
  vi.spyOn(ext.apis!, 'startTask').mockImplementationOnce(async () => {
    await startTask();
    throw new Error('wsRequest timeout');
  });
  printFor(SHORT);
  await ext.processManager.startProcess();
  const pause = vi.spyOn(ext.apis!, 'pausePrint');
  await vi.waitFor(async () =>
    expect(await ext.taskController.getTaskDetail(taskId)).toMatchObject({ currentStatus: 'FINISH_PROCESS' }),
  );
  expect(pause).not.toHaveBeenCalled();
});

/**
 * Brings a new design up to its ordered start and returns its id. It does not wait for the stage
 * START_PROCESS; a test that depends on it has to wait by itself.
 */
async function print(ext: FilmPrinterExt): Promise<string> {
  await prepare(ext);
  const { taskId } = (await ext.processManager.startRipProcessForKws())!;
  await ext.processManager.startProcess();
  return taskId;
}

test.each([
  ['FILM_VALUE_LOW', 'device.pv210.FILM_VALUE_LOW.title'],
  ['lidOpen', 'device.pv210.please_close_lid：device.pv210.top_lid'],
])('%s pauses a print until the user has dealt with it', async (trouble, message) => {
  const ext = await startApp('PV210');
  const machine = machineOf('PV210');
  const stage = () => ext.processManager.getProcessingState().stage;
  await print(ext);
  machine.setSwitches({ [trouble]: true } as object);
  onTestFinished(() => machine.setSwitches({ [trouble]: false } as object));
  await vi.waitFor(() => expect(stage()).toBe('PAUSE_PROCESS'));
  // The printer has paused already. Another pause by the user must go through without an error,
  // and the resume is still refused until the trouble is gone.
  await ext.processManager.pauseProcessing();
  await expect(ext.processManager.startProcess()).rejects.toMatchObject({ code: 'COMMON_BUSY', message });
  machine.setSwitches({ [trouble]: false } as object);
  printFor(SHORT);
  await ext.processManager.startProcess();
  await vi.waitFor(() => expect(stage()).toBe('FINISH_PROCESS'));
});

test('the user is told once why a print was paused while the link was lost, when the link is back', async () => {
  const ext = await startApp('PV210');
  const run = (isLow: boolean) => machineOf('PV210').setSwitches({ FILM_VALUE_LOW: isLow } as object);
  onTestFinished(() => run(false));
  const taskId = await print(ext);
  const raise = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
  // Three losses of the link: without trouble nothing is raised; then the film runs low while the
  // link is gone, which is raised on return; then the trouble merely persists and must not be
  // raised again. That makes exactly one message.
  await reconnect(ext);
  expect(raise).not.toHaveBeenCalled();
  await reconnect(ext, async () => run(true));
  await reconnect(ext);
  expect(raise.mock.calls).toMatchObject([[{ msg: 'device.pv210.FILM_VALUE_LOW' }]]);
  await ext.processManager.cancel(taskId);
});

test('a failed fan is reported after the print, even if the link was lost during it', async () => {
  const ext = await startApp('PV210');
  const run = (isOn: boolean) => machineOf('PV210').setSwitches({ SMOKE_FAN_FIND_EXCEPTION: isOn } as object);
  onTestFinished(() => run(false));
  const taskId = await print(ext);
  const raise = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
  const heard = vi.spyOn(ext.socketHandler, 'showNotifyMsg');
  run(true);
  // The app must have heard of the fan before the link goes. It keeps the message back during the
  // print, and losing the link must neither raise it early nor make the app forget it.
  await vi.waitFor(() => expect(heard).toHaveBeenCalled());
  await reconnect(ext);
  expect(raise).not.toHaveBeenCalled();
  await ext.processManager.cancel(taskId);
  await vi.waitFor(() =>
    expect(raise.mock.calls).toMatchObject([[{ msg: 'device.pv210.SMOKE_FAN_FIND_EXCEPTION' }]]),
  );
});

test('a print that waits begins also when the printer has gone to sleep meanwhile', async () => {
  const ext = await startApp('PV210');
  await prepare(ext);
  await ext.processManager.startRipProcessForKws();
  machineOf('PV210').setSwitches({ asleep: true } as object);
  await vi.waitFor(() => expect(ext.deviceInfo.curStatus).toBe('P_SLEEP'));
  await ext.processManager.start();
  await vi.waitFor(() => expect(ext.processManager.getProcessingState().stage).toBe('START_PROCESS'));
  await ext.processManager.cancel();
});

test('a pause goes to the printer whatever the printer is busy with', async () => {
  const ext = await startApp('PV210');
  await print(ext);
  ext.updateDeviceInfo({ deviceBusyState: { busyDescription: 'BUSY_PRINT,BUSY_FILM_INSUFFICIENT' } });
  await ext.processManager.pauseProcessing();
  await vi.waitFor(() => expect(ext.processManager.getProcessingState().stage).toBe('PAUSE_PROCESS'));
  await ext.processManager.cancelProcessing();
});

test.each([false, true])(
  "a waiting print can't be started while its printer is disconnected; of the page: %s",
  async (isOfPage) => {
    const ext = await startApp('PV210');
    const stage = () => ext.processManager.getProcessingState().stage;
    await (isOfPage ? openPage(ext) : prepare(ext));
    const { createTask } = ext.apis!;
    let back: Promise<void> | undefined;
    vi.spyOn(ext.apis!, 'createTask').mockImplementation(async (request) => {
      const answer = await createTask(request);
      // The task exists on the printer, but the link goes before the app is done with it. sent is
      // declared further down; that works because this callback runs only after an await, when
      // sent has been assigned. While the link is gone the stage may not invite a start, and after
      // its return it has to.
      back = reconnect(ext, async () => {
        await sent;
        expect(stage()).not.toBe('WAIT_START');
      });
      return answer as never;
    });
    const { processManager } = ext;
    const sent = isOfPage ? processManager.createPVTask() : processManager.startRipProcessForKws();
    if (isOfPage) await sent;
    else expect(await sent).toMatchObject({ status: 'WAIT_START' });
    await back;
    await vi.waitFor(() => expect(stage()).toBe('WAIT_START'));
    await processManager.cancel();
  },
);

test("a print that was lost in a power cut is reported as cancelled, and can't be started", async () => {
  const ext = await startApp('PV210');
  const machine = machineOf('PV210');
  const taskId = await print(ext);
  const told = vi.spyOn(ext.message, 'warning');
  // The printer goes off and on within the loss of the link, so the app never sees it happen. It
  // can only conclude it from the print that is no longer there.
  await reconnect(ext, async () => {
    machine.setSwitches({ power: false });
    machine.setSwitches({ power: true });
  });
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith('device.pv210.cancel_3'));
  expect(await ext.taskController.getTaskDetail(taskId)).toMatchObject({ currentStatus: 'CANCEL_PROCESS' });
  await expect(ext.processManager.startProcess()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  // The machine is shared, so the test ends only when the app no longer sees it starting up.
  await vi.waitFor(() => expect(ext.isDeviceStartup).toBe(false));
});

test("a print that the printer gives up is reported as cancelled, with the reason, and can't be resumed", async () => {
  const ext = await startApp('PV210');
  const raise = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
  await prepare(ext);
  await ext.processManager.startRipProcessForKws();
  await ext.processManager.startProcess();
  const fail = (isBroken: boolean) =>
    machineOf('PV210').setSwitches({ RIP_PROCESS_FILE: isBroken } as object);
  onTestFinished(() => fail(false));
  fail(true);
  await vi.waitFor(() => expect(ext.processManager.getProcessingState().stage).toBe('CANCEL_PROCESS'));
  expect(raise.mock.calls).toMatchObject([[{ msg: 'device.pv210.RIP_PROCESS_FILE' }]]);
  await expect(ext.processManager.start()).rejects.toThrow('no print to start');
});

test("a print that is missing from the printer's queue once goes on, and can be cancelled at that moment", async () => {
  const ext = await startApp('PV210');
  const machine = machineOf('PV210');
  onTestFinished(() => void Object.assign(machine, { distort: undefined }));
  await print(ext);
  const told = vi.spyOn(ext.message, 'warning');
  const leaveOut = () =>
    new Promise<void>((resolve) => {
      // Falsifies a single answer: at the first request for the list it takes itself away,
      // resolves the promise and leaves the tasks out. The next answer is genuine again.
      machine.distort = (name, answer) => {
        if (name !== 'GET /task/list') return answer;
        machine.distort = undefined;
        resolve();
        return { ...(answer as object), printTasks: [] };
      };
    });
  await leaveOut();
  await ext.taskController.updateTaskData();
  expect(told).not.toHaveBeenCalled();
  expect(ext.processManager.getProcessingState().stage).toBe('START_PROCESS');
  // Not awaited, because the list is requested only in the course of what follows. The cancel must
  // stop the print although it is absent from that list; the phase of the machine itself is the
  // proof.
  void leaveOut();
  await ext.processManager.cancel();
  expect(machine.ways.phase!()).toBe('idle');
});

describe('a print that the printer lists without its id', () => {
  const machine = machineOf('PV210');
  afterEach(() => void Object.assign(machine, { distort: undefined }));

  // Takes the id from every listed task and leaves the clientId as the only hint of whose print it
  // is. The history is emptied too, so the print can't be found there.
  function listWithoutId(clientId: string) {
    machine.distort = (name, answer) => {
      if (name !== 'GET /task/list') return answer;
      const { printTasks } = answer as { printTasks: object[] };
      return { printTasks: printTasks.map((task) => ({ ...task, id: null, clientId })), historyTasks: [] };
    };
  }

  test('can be paused and cancelled', async () => {
    const ext = await startApp('PV210');
    await print(ext);
    listWithoutId(ext.clientId);
    await ext.taskController.updateTaskData();
    expect(ext.processManager.getProcessingState().stage).toBe('START_PROCESS');
    await ext.processManager.pause();
    expect(machine.ways.phase!()).toBe('paused');
    await ext.processManager.cancel();
    expect(machine.ways.phase!()).toBe('idle');
  });

  test('is not cancelled in place of a lost one if another phone has sent it', async () => {
    const ext = await startApp('PV210');
    await print(ext);
    // Now the app's own print seems gone and a print of somebody else is running. Cancelling by
    // mere position in the queue would stop the wrong one, so the machine has to go on printing.
    listWithoutId('another phone');
    await ext.processManager.cancel();
    expect(machine.ways.phase!()).toBe('printing');
    await ext.apis!.cancelPrint();
  });
});

describe('a cancel wins', () => {
  /** Cancels the print while the named call is running, or right after it. */
  function cancelDuring<T extends object>(owner: T, call: keyof T, ext: FilmPrinterExt, isAfter = false) {
    const before = owner[call] as (...args: unknown[]) => Promise<unknown>;
    const spy = vi.spyOn(owner as Record<string, () => unknown>, call as string);
    onTestFinished(() => spy.mockRestore());
    // The genuine call is always carried out with its owner as this; only the moment of the cancel
    // varies. Thus the printer may really have received the file or made a task, which the app
    // then has to clear away.
    spy.mockImplementation(async (...args: unknown[]) => {
      if (!isAfter) ext.processManager.cancelRipTransfer();
      const answer = await before.apply(owner, args);
      if (isAfter) ext.processManager.cancelRipTransfer();
      return answer;
    });
  }

  test.each([
    [
      'while the job is packed',
      (ext: FilmPrinterExt) => cancelDuring(phone.kwsProcessingService, 'packageRipInputZip', ext),
    ],
    ['on its way', (ext: FilmPrinterExt) => cancelDuring(ext.apis!, 'uploadFile', ext)],
    ['when it has arrived', (ext: FilmPrinterExt) => cancelDuring(ext.apis!, 'uploadFile', ext, true)],
    [
      'while the printer makes a task of it',
      (ext: FilmPrinterExt) => cancelDuring(ext.apis!, 'createTask', ext),
    ],
    [
      'while the printer makes a task of it, with which it is busy for a moment longer',
      (ext: FilmPrinterExt) => {
        cancelDuring(ext.apis!, 'createTask', ext);
        vi.spyOn(ext.apis!, 'cancelTask').mockRejectedValueOnce(BUSY);
      },
    ],
  ])('%s', async (_moment, cancelThen) => {
    const ext = await startApp('PV210');
    await prepare(ext);
    cancelThen(ext);
    // A cancelled start resolves with a mark of its own, unlike the null of a missing job and
    // unlike an error. The list of the printer must be empty even if the task had already been
    // made.
    expect(await ext.processManager.startRipProcessForKws()).toMatchObject({ cancelled: true });
    expect((await ext.taskController.getDeviceTasks()).tasks).toEqual([]);
  });

  test('while the task waits, and while it is printed', async () => {
    const ext = await startApp('PV210');
    const { taskController, processManager } = ext;
    for (const isStarted of [false, true]) {
      await prepare(ext);
      const { taskId } = (await processManager.startRipProcessForKws())!;
      if (isStarted) {
        await processManager.startProcess();
        await vi.waitFor(() => expect(processManager.getProcessingState().stage).toBe('START_PROCESS'));
      }
      await processManager.cancelProcessing();
      expect((await taskController.getDeviceTasks()).tasks).toEqual([]);
      expect(await taskController.getTaskDetail(taskId)).toMatchObject({ currentStatus: 'CANCEL_PROCESS' });
      expect(processManager.getProcessingState().stage).toBe('CANCEL_PROCESS');
    }
  });

  test('and a second cancel leaves the next print alone', async () => {
    const ext = await startApp('PV210');
    const cancelled = await print(ext);
    await ext.processManager.cancelProcessing(cancelled);
    const next = await print(ext);
    // Some printers list a cancelled print until its film is out.
    const { getDeviceTasks } = ext.apis!;
    // Puts the cancelled print at the head of the list, as if it were still there. An app that
    // only looks whether the id is listed would send cancelPrint, which names no print here and
    // would hit the one that is running.
    vi.spyOn(ext.apis!, 'getDeviceTasks').mockImplementation(async (request) => {
      const told = await getDeviceTasks<PrinterTasks>(request);
      const old = { id: cancelled, clientId: ext.clientId, currentStatus: 'CANCEL_PROCESS' };
      return { ...told, tasks: [old, ...told.tasks] } as never;
    });
    const stop = vi.spyOn(ext.apis!, 'cancelPrint');
    await ext.processManager.cancelProcessing(cancelled);
    expect(stop).not.toHaveBeenCalled();
    await ext.processManager.cancelProcessing(next);
    expect(stop).toHaveBeenCalledOnce();
  });

  test('and a second tap, which names no print, leaves the next one that waits alone', async () => {
    const ext = await startApp('PV210');
    await print(ext);
    await prepare(ext);
    const { taskId } = (await ext.processManager.startRipProcessForKws())!;
    await ext.processManager.cancel();
    // The first cancel ends the running print. The second comes from the same button and must not
    // move on to the waiting print, which is cancelled only when named by its id.
    await ext.processManager.cancel();
    expect((await ext.taskController.getDeviceTasks()).tasks).toMatchObject([{ id: taskId }]);
    await ext.processManager.cancel(taskId);
  });

  test.each([
    ['leaves the next one that waits alone', false],
    ['ends the next one that is being started', true],
  ])('and a cancel that comes just as a print has ended %s', async (_, isStarted) => {
    const ext = await startApp('PV210');
    printFor(SHORT);
    await print(ext);
    await prepare(ext);
    const { taskId } = (await ext.processManager.startRipProcessForKws())!;
    // Checked every 10 ms to get as close as possible to the end of the print, where a cancel
    // meant for it could hit its successor.
    await vi.waitFor(() => expect(ext.processManager.state.stage).toBe('FINISH_PROCESS'), { interval: 10 });
    // Left running while the cancel is given. Its error is swallowed, since being cancelled may
    // make it fail. If the next print is already being started, the cancel is meant for that one;
    // if it only waits, it stays.
    const starting = isStarted && ext.processManager.start(taskId).catch(() => undefined);
    await ext.processManager.cancel();
    await starting;
    expect((await ext.taskController.getDeviceTasks()).tasks).toMatchObject(
      isStarted ? [] : [{ id: taskId }],
    );
    await ext.processManager.cancel(taskId);
  });

  test('also while the printer still lists the print that it has finished before', async () => {
    const machine = machineOf('PV210');
    machine.setSwitches({ keepsEnded: true } as object);
    onTestFinished(() => machine.setSwitches({ keepsEnded: false } as object));
    const ext = await startApp('PV210');
    const { processManager } = ext;
    // Round one leaves a finished print in the list of the printer. Round two starts a long one
    // next to it, and a cancel without an id has to choose the one that runs.
    for (const [ms, stage] of [
      [SHORT, 'FINISH_PROCESS'],
      [60_000, 'START_PROCESS'],
    ] as const) {
      printFor(ms);
      await print(ext);
      await vi.waitFor(() => expect(processManager.state.stage).toBe(stage));
    }
    // By then the printer has listed its queue again.
    await ext.taskController.updateTaskData();
    await processManager.cancel();
    expect(machine.ways.phase!()).toBe('idle');
  });

  test('but not if the printer refuses it', async () => {
    const ext = await startApp('PV210');
    await prepare(ext);
    const { taskId } = (await ext.processManager.startRipProcessForKws())!;
    // Unlike the passing 503 above, this refusal is not tried again. It reaches the caller as the
    // very same object, and the task stays WAIT_START because it still exists on the printer.
    const refusal = { code: 409, msg: 'not now' };
    vi.spyOn(ext.apis!, 'cancelTask').mockRejectedValueOnce(refusal);
    await expect(ext.processManager.cancelProcessing(taskId)).rejects.toBe(refusal);
    expect(await ext.taskController.getTaskDetail(taskId)).toMatchObject({ currentStatus: 'WAIT_START' });
    await ext.processManager.cancelProcessing(taskId);
  });
});

test('the print of another phone goes on, whatever is done here', async () => {
  const ext = await startApp('PV230');
  const order = { name: 'Theirs', type: 'RIP_PROCESSING', clientId: 'another phone' };
  await ext.apis!.createTask({ params: order });
  const theirs = (await ext.taskController.getDeviceAllTasks()).tasks[0]!;
  await prepare(ext);
  const start = await ext.processManager.startRipProcessForKws();
  // The queue already holds the print of the other phone, so this one has to wait behind it.
  // Neither start nor pause may be passed on, as they would act on that other print.
  expect(start).toMatchObject({ status: 'WAIT_PRINT', isQueued: true });
  await vi.waitFor(() =>
    expect(ext.processingTaskBridge.getTaskListSnapshot().processing).toMatchObject([
      { taskId: start!.taskId, currentStatus: 'WAIT_PRINT' },
    ]),
  );
  const commands = vi.spyOn(ext.apis!, 'startTask');
  await expect(ext.processor.startProcessing(start!.taskId, 'WAIT_PRINT')).rejects.toMatchObject({
    code: 'COMMON_BUSY',
  });
  await expect(ext.processor.pauseProcessing(start!.taskId)).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(commands).not.toHaveBeenCalled();
  await ext.processManager.cancelProcessing(start!.taskId);
  expect((await ext.taskController.getDeviceAllTasks()).tasks).toMatchObject([{ id: theirs.id }]);
  await ext.apis!.cancelTask({ params: { taskId: theirs.id } });
});

test('after many prints and a new start the phone has the files of those that are still listed', async () => {
  const print = async (app: FilmPrinterExt) => {
    await prepare(app);
    const { taskId } = (await app.processManager.startRipProcessForKws())!;
    await app.processManager.cancel(taskId);
  };
  const folder = phone.files.onDisk('/AppData');
  const otherFiles = async () =>
    (await readdir(folder, { recursive: true })).filter((path) => !path.includes('task-preview/')).sort();
  const before = await startApp('PV210');
  await print(before);
  const others = await otherFiles();
  // Counts from 1 to 21, which with the one before makes 22 prints. The history keeps 20, so the
  // files of two must have gone, and the folders that are left must be exactly those of the listed
  // tasks.
  for (let count = 1; count < 22; count++) await print(before);

  const ext = await startApp('PV210');
  await vi.waitFor(async () => {
    const { history } = ext.processingTaskBridge.getTaskListSnapshot();
    expect(history).toHaveLength(20);
    const kept = await readdir(`${folder}/PV210/task-preview`);
    expect(kept.sort()).toEqual(history.map(({ taskId }) => taskId).sort());
  });
  const pictures = await readdir(`${folder}/PV210/task-preview`, { recursive: true });
  expect(pictures.filter((path) => path.endsWith('.zip'))).toEqual([]);
  expect(await otherFiles()).toEqual(others);
});

test('a print that is cancelled right after the notice that its film lies askew stays cancelled', async () => {
  const ext = await startApp('PV210');
  await prepare(ext);
  const { taskId } = (await ext.processManager.startRipProcessForKws())!;
  const told = vi.spyOn(ext.taskController, 'updateCurrentTaskStatus');
  // The notice makes the app work on this task, and the cancel follows before that is done. Its
  // late result must not set the cancelled task back to WAIT_START.
  machineOf('PV210').notice('FILM', 'FILM_POS_ABNORMAL', taskId);
  await ext.processManager.cancel(taskId);
  // Something that must not happen can't be waited for, so the test gives it a full second to
  // happen before it looks.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect(told).not.toHaveBeenCalledWith(taskId, 'WAIT_START');
  expect(ext.processManager.getProcessingState().stage).toBe('CANCEL_PROCESS');
});
