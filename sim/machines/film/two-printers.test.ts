import { expect, test, vi } from 'vitest';
import { startFilmPrinters } from './test-app';

const FIRST = 'PV230SIM0031';
const SECOND = 'PV230SIM1031';
const { machineOf, startApp, prepare, jobOf } = await startFilmPrinters({ twins: [FIRST] });

test('each of two printers prints what was prepared for it, also once more', async () => {
  const [first, second] = [await startApp(FIRST), await startApp(SECOND)];
  await prepare(first, { frameNum: 2 });
  await prepare(second, { frameNum: 3 });
  const copiesOf = async (sn: string, start: Promise<{ taskId: string } | null>) =>
    (await jobOf(sn, (await start)!.taskId)).params.process.printNum;
  expect(await copiesOf(FIRST, first.processManager.startRipProcessForKws())).toBe(2);
  expect(await copiesOf(SECOND, second.processManager.startRipProcessForKws())).toBe(3);
  const again = first.processManager.startRipProcessForKws({ reuseExistingZip: true });
  expect(await copiesOf(FIRST, again)).toBe(2);
});

test('the next user prints neither what the last one has prepared nor his last print', async () => {
  const ext = await startApp(FIRST);
  await prepare(ext);
  const { processManager } = ext;
  const print = (options = {}) => processManager.startRipProcessForKws(options);
  expect(await print()).toMatchObject({ status: expect.stringContaining('WAIT') });
  processManager.forget();
  expect([await print(), await print({ reuseExistingZip: true })]).toEqual([null, null]);
});

test('a printer that does not tell its calibration gets its own last one', async () => {
  for (const sn of [FIRST, SECOND]) machineOf(sn).configs.printerCali = { version: 2, name: sn };
  const [first, second] = [await startApp(FIRST), await startApp(SECOND)];
  await prepare(first);
  await prepare(second);
  vi.spyOn(first.apis!, 'getConfig').mockRejectedValue(new Error('busy'));
  await prepare(first);
  const { taskId } = (await first.processManager.startRipProcessForKws())!;
  expect((await jobOf(FIRST, taskId)).calibration).toMatchObject({ name: FIRST });
});

test('a printer that was calibrated since prints by that, also once more', async () => {
  const { configs } = machineOf(FIRST);
  const calibrate = (name: string) => Object.assign(configs, { printerCali: { version: 2, name } });
  calibrate('before');
  const ext = await startApp(FIRST);
  await prepare(ext);
  for (const reuseExistingZip of [false, true, true]) {
    const name = `calibrated at ${Date.now()}`;
    calibrate(name);
    const { taskId } = (await ext.processManager.startRipProcessForKws({ reuseExistingZip }))!;
    expect((await jobOf(FIRST, taskId)).calibration).toMatchObject({ name });
  }
});
