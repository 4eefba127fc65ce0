/*
 * Runs two simulated printers on one phone and checks that nothing of one ends up at the other:
 * files, designs, film checks, calibrations and cancels. Both apps share the phone's folder and
 * its native methods, which is where they could get in each other's way. Typically a test prepares
 * a print for each, starts them with startRipProcessForKws and reads with jobOf what a printer was
 * given. The prints differ in a number or a name, so a mix-up shows in the value.
 */
import { readFile } from 'node:fs/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { Ext } from '@/ext-framework/contract/ext';
import type { FileHelper } from '@/ext-framework/contract/file-service';
import { removePrepared } from '@/ext-framework/contract/prepared-files';
import { setExtGetter, setExtsGetter } from '@/main/device-src-bridge/core/device-access';
import { dispatch } from '@/main/device-src-bridge/core/dispatch';
import { registerPmEndpoints, registerPrinterEndpoints } from '@/main/device-src-bridge/groups/families';
import { startFilmPrinters } from './test-app';

const FIRST = 'PV230SIM0031';
const SECOND = 'PV230SIM1031';
const { phone, machineOf, startApp, prepare, openPage, jobOf } = await startFilmPrinters({ twins: [FIRST] });
// The tests that call dispatch need these endpoints, which are registered once for the whole run.
registerPrinterEndpoints();
registerPmEndpoints();

test('the phone goes on making the data of a print when that of another printer is cancelled', async () => {
  const [first, second] = [await startApp(FIRST), await startApp(SECOND)];
  await prepare(first);
  await first.processManager.startRipProcessForKws();
  await openPage(second);
  // Kept from before the spy takes its place; calling phone.zqm.generatePrnSync inside the mock
  // would call the mock again.
  const estimate = phone.zqm.generatePrnSync!;
  const making = new Promise<void>((begin) => {
    vi.spyOn(phone.zqm, 'generatePrnSync').mockImplementation((work) => {
      // Work outside a task folder, such as an estimate for the page, runs as usual. The data of a
      // print is held up.
      if (!(work as { inputPath: string }).inputPath.includes('/task/')) return estimate(work);
      begin();
      // This promise stays open, so the second printer's data is certainly still being made when
      // the first print is cancelled.
      return new Promise(() => undefined);
    });
  });
  // This call names neither printer nor task, so it can't spare the work of the other printer. It
  // may be made just when the cancelled print is the one being worked on.
  const end = vi.spyOn(phone.zqm, 'terminatePVFileProcess');
  await second.processManager.createPVTask();
  await making;
  await first.processManager.cancel();
  expect(end).not.toHaveBeenCalled();
  await second.processManager.cancel();
  expect(end).toHaveBeenCalledOnce();
});

test('each of two printers prints the page’s design that was shown for it', async () => {
  const [first, second] = [await startApp(FIRST), await startApp(SECOND)];
  await openPage(first, 'star');
  // Not awaited, so that the page shows the moon while the star's task is still being made.
  const printing = first.processManager.createPVTask();
  await openPage(second, 'moon');
  await Promise.all([printing, second.processManager.createPVTask()]);
  // Reads the preview file that the printer's own task refers to, whose content is the name of the
  // design.
  const printed = async ({ taskController, fileHelper }: typeof first) => {
    const [task] = (await taskController.getLocalTasks()).processingTasks;
    return fileHelper.read2String!(taskController.getTaskById(task!.id)!.preLook);
  };
  expect([await printed(first), await printed(second)]).toEqual(['star', 'moon']);
  // The moon lies in the star's place by now.
  await first.processManager.createPVTask(false);
  // The call with false must not add a second task to the one that is there.
  expect((await first.taskController.getLocalTasks()).processingTasks).toHaveLength(1);
  await Promise.all([first.processManager.cancel(), second.processManager.cancel()]);
});

test('each of two printers prints what was prepared for it, also once more', async () => {
  const [first, second] = [await startApp(FIRST), await startApp(SECOND)];
  // Both are prepared before either starts. If they shared a place on the phone, both jobs would
  // have 3 copies.
  await prepare(first, { frameNum: 2 });
  await prepare(second, { frameNum: 3 });
  const copiesOf = async (sn: string, start: Promise<{ taskId: string } | null>) =>
    (await jobOf(sn, (await start)!.taskId)).params.process.printNum;
  expect(await copiesOf(FIRST, first.processManager.startRipProcessForKws())).toBe(2);
  expect(await copiesOf(SECOND, second.processManager.startRipProcessForKws())).toBe(3);
  // By now the second printer's print was packed last, so a zip shared by the two would give 3
  // here instead of 2.
  const again = first.processManager.startRipProcessForKws({ reuseExistingZip: true });
  expect(await copiesOf(FIRST, again)).toBe(2);
});

test('a printer never prints what the phone saves for another one while its own design is drawn', async () => {
  // The content itself serves as the checksum: it differs whenever the files differ, which is all
  // that a comparison needs.
  const calculateMd5 = (path: string) => readFile(phone.files.onDisk(path), 'base64');
  Object.assign(phone.fileHelper, { calculateMd5 });
  // The test phone has no such method of its own, so the other tests have to find it undefined
  // again.
  onTestFinished(() => void Object.assign(phone.fileHelper, { calculateMd5: undefined }));
  const [first, second] = [await startApp(FIRST), await startApp(SECOND)];
  const { exportPrintImg: draw } = phone.zqm;
  let next: Promise<void> | undefined;
  // Replaces one drawing, the first printer's. The second printer's drawing, which starts inside
  // this one, goes to the real method.
  vi.spyOn(phone.zqm, 'exportPrintImg').mockImplementationOnce(async (options) => {
    second.onActive();
    await sleep(20);
    // Started but not awaited: the second printer saves its design of 3 copies while the first
    // one's drawing is held up, and then the drawing goes on.
    next = prepare(second, { frameNum: 3 });
    await sleep(20);
    return draw!(options);
  });
  await expect(prepare(first, { frameNum: 2 })).rejects.toThrow();
  // The failed preparation must leave nothing to print. Anything else than null could be the
  // second printer's design.
  expect(await first.processManager.startRipProcessForKws()).toBeNull();
  await next;
  const { taskId } = (await second.processManager.startRipProcessForKws())!;
  expect((await jobOf(SECOND, taskId)).params.process.printNum).toBe(3);
});

test('the film of each of two printers is checked for its own print', async () => {
  const [first, second] = [await startApp(FIRST), await startApp(SECOND)];
  for (const ext of [first, second]) {
    await vi.waitFor(() => expect(ext.deviceInfo.connectedRoaster).toBe(true));
    // The two designs differ in material, and just the first printer is expected to refuse its
    // own.
    await prepare(ext, { material: ext === first ? 3667 : 3666 });
  }
  const refusal = { message: 'device.pv210.materials_please_confirm' };
  await expect(first.processManager.startRipProcessForKws()).rejects.toMatchObject(refusal);
  // Prepares the refused material once more, right before the second printer starts. If the check
  // went by the design prepared last, the second print would be refused too.
  await prepare(first, { material: 3667 });
  expect(await second.processManager.startRipProcessForKws()).toMatchObject({ taskId: expect.any(String) });
});

test.each(['PV210SIM0030', FIRST])('the next user of %s prints nothing of the last one', async (sn) => {
  const last = await startApp(sn);
  await prepare(last);
  // Shows that there is a prepared print to remove; without it the nulls at the end would prove
  // nothing.
  expect(await last.processManager.startRipProcessForKws()).toMatchObject({
    status: expect.stringContaining('WAIT'),
  });
  // The user has not connected the printer since the app was restarted.
  await removePrepared(phone.fileHelper as FileHelper, {
    appDataPath: '/AppData',
    models: ['PV210', 'PV230'],
  });
  const { processManager } = await startApp(sn);
  const print = (options = {}) => processManager.startRipProcessForKws(options);
  // Neither the prepared files nor the zip of the last print may be left, so both ways of starting
  // are tried.
  expect([await print(), await print({ reuseExistingZip: true })]).toEqual([null, null]);
});

test('a print that a full phone can’t pack does not take the place of the last one', async () => {
  const ext = await startApp(FIRST);
  const print = (options = {}) => ext.processManager.startRipProcessForKws(options);
  await prepare(ext, { frameNum: 2 });
  // Packs a zip with 2 copies, the one that has to survive the failure below.
  await print();
  await prepare(ext, { frameNum: 3 });
  const packing = vi.spyOn(phone.kwsProcessingService, 'packageRipInputZip').mockRejectedValue('no space');
  expect(await print()).toBeNull();
  packing.mockRestore();
  // The design with 3 copies was prepared but not packed, so a repeat still has to print 2.
  const { taskId } = (await print({ reuseExistingZip: true }))!;
  expect((await jobOf(FIRST, taskId)).params.process.printNum).toBe(2);
});

test('a printer that does not answer with its calibration gets its own last one', async () => {
  // Each calibration bears the serial number of its printer, so the job tells whose it was given.
  for (const sn of [FIRST, SECOND]) machineOf(sn).configs.printerCali = { version: 2, name: sn };
  const [first, second] = [await startApp(FIRST), await startApp(SECOND)];
  await prepare(first);
  await prepare(second);
  // Both printers have answered once, the second one last. With the first now failing, a
  // calibration kept in one common place would be the second printer's.
  vi.spyOn(first.apis!, 'getConfig').mockRejectedValue(new Error('busy'));
  await prepare(first);
  const { taskId } = (await first.processManager.startRipProcessForKws())!;
  expect((await jobOf(FIRST, taskId)).calibration).toMatchObject({ name: FIRST });
});

test('a printer that was calibrated since prints with the new calibration, even when a print is repeated', async () => {
  const { configs } = machineOf(FIRST);
  const calibrate = (name: string) => Object.assign(configs, { printerCali: { version: 2, name } });
  calibrate('before');
  const ext = await startApp(FIRST);
  await prepare(ext);
  // The first round packs a zip and the other two reuse it, so the zip's own calibration is out of
  // date in those.
  for (const reuseExistingZip of [false, true, true]) {
    const name = `calibrated at ${Date.now()}`;
    // Changed before every start, so a job with the calibration of an earlier round does not
    // match.
    calibrate(name);
    const { taskId } = (await ext.processManager.startRipProcessForKws({ reuseExistingZip }))!;
    expect((await jobOf(FIRST, taskId)).calibration).toMatchObject({ name });
  }
});

test('a calibration is cancelled on the printer that has it, whichever is the active one', async () => {
  const [first, second] = [await startApp(FIRST), await startApp(SECOND)];
  setExtsGetter(() => [first, second] as Ext[]);
  const isCalibrated = () => [first, second].map(({ runs }) => runs.isUnderWay('calibration'));
  setExtGetter(() => first as Ext);
  await dispatch('pv/startAutoCalibration');
  expect(isCalibrated()).toEqual([true, false]);
  // From here the second printer is the active one, while the calibration still runs on the first.
  setExtGetter(() => second as Ext);
  expect(JSON.parse(await dispatch('pv/cancelCalibration'))).toMatchObject({ code: 'SUCCESS' });
  expect(isCalibrated()).toEqual([false, false]);
});

test('a print is cancelled on the printer that has it, whichever is the active one', async () => {
  const [first, second] = [await startApp(FIRST), await startApp(SECOND)];
  setExtsGetter(() => [first, second] as Ext[]);
  setExtGetter(() => second as Ext);
  const print = async (ext: typeof first) => {
    await prepare(ext);
    return (await ext.processManager.startRipProcessForKws())!.taskId;
  };
  // The prints are sent one after another. The last one is to be cancelled while the first printer
  // has another task, so finding the right printer is not enough.
  const [kept, , taskId] = [await print(second), await print(first), await print(first)];
  // The request holds just the task's id, and the active printer doesn't have that task.
  expect(JSON.parse(await dispatch('pm/cancelProcessing', { taskId }))).toMatchObject({ code: 'SUCCESS' });
  const idsOf = async (ext: typeof first) =>
    (await ext.taskController.getDeviceAllTasks()).tasks.map(({ id }) => id);
  expect(await idsOf(first)).not.toContain(taskId);
  expect(await idsOf(second)).toContain(kept);
});
