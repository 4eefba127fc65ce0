/*
 * Links the app's extensions for two film printers to simulated machines and checks both
 * directions: what a machine reports must reach the extension, and what the app orders must change
 * the machine or be refused. The machines start once for all the tests, so a switch stays on until
 * something turns it off. Each test gets a new extension from connect, which also registers the
 * clean-up. Tests then turn switches or stretch times.job, and often wait with vi.waitFor, as a
 * report arrives later than the change behind it.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { addLogSink } from '@/common/log';
import { sleep } from '@/common/timing';
import { createFakeStorage } from '@/ext-framework/contract/fake-storage';
import type { Platform } from '@/ext-framework/contract/platform';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import type { FilmPrinterExt } from '@/exts/film/device/film-printer-ext';
import { wakeFromSleep } from '@/exts/film/device/standby';
import { Ext as PV210 } from '@/exts/PV210';
import { Ext as PV230 } from '@/exts/PV230';
import { freeAddress } from '@/tests/harness/free-address';
import { startMachines } from '..';
import { keepCertificate } from '../certificate';
import { startFastClock } from '../fast-clock';
import { joinExtension, loseWork } from '../join-extension';
import { SimulatedMachine } from '../simulated-machine';

const folder = await mkdtemp(join(tmpdir(), 'printers-'));
const JOB_MS = 1000;
/**
 * Tests lengthen job on this very object while the machines run, so they must put JOB_MS back when
 * they end.
 */
const times = { job: JOB_MS, frame: 1000, done: 20 };
const machines = await startMachines({ address: await freeAddress(), dataFolder: folder, times });
afterAll(async () => {
  await machines.stop();
  await rm(folder, { recursive: true });
});
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => 'true', setItem: () => undefined });
  for (const level of ['log', 'debug'] as const) vi.spyOn(console, level).mockImplementation(() => undefined);
  return () => {
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  };
});

const machineOf = (code: string) =>
  machines.list.find(({ model }) => model.deviceCode === code) as SimulatedMachine;

/**
 * Joins a new extension to the given machine, or else to the one whose device code is the
 * extension's id. It must be called inside a running test, because it registers its clean-up with
 * onTestFinished.
 */
async function connect(Model: typeof PV210 | typeof PV230, given?: SimulatedMachine) {
  const storage = createFakeStorage();
  const taskManager = { tempTask: {}, getTask: () => ({ id: '' }), getTaskById: () => undefined };
  const utils = { storage: () => storage, gtmDeviceException() {}, taskManager };
  const fileHelper = { write: async () => true, writeData: async () => true };
  const contexts = fakeContexts({ appContext: { utils }, deviceContext: { fileHelper } });
  const ext = new Model(contexts, 'Mobile' as Platform) as FilmPrinterExt;
  const machine = given ?? machineOf(ext.id);
  // Both spies are set before the link is made, so that they also record what the extension says
  // while it joins.
  const told = vi.spyOn(ext, 'emitExtMsg');
  const toasts = vi.spyOn(ext, 'showToast').mockReturnValue(undefined);
  const leave = await joinExtension(ext, machine);
  Object.assign(contexts.appContext, { instanceId: ext.instanceId });
  onTestFinished(async () => {
    ext.onDisconnect();
    ext.dispose();
    leave();
    // Only these two switches are reset here; a test that turns on another one has to turn it off
    // itself.
    machine.setSwitches({ lidOpen: false, usb: false });
    // The machines are shared, so the next test must not begin while this link still counts as a
    // connection.
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  return { ext, machine, told, toasts };
}

/** Starts a printer whose firmware is older than the new protocol. */
async function startOldPrinter(): Promise<SimulatedMachine> {
  const { model, address } = machineOf('PV210');
  // The model is the same as that of the PV210 already running, so this printer needs an address
  // of its own: the digits at the end become 200. It has its own folder and certificate file, too,
  // but shares times.
  const options = {
    address: address.replace(/\d+$/, '200'),
    usbAddress: '',
    dataFolder: join(folder, 'old'),
  };
  const certificate = keepCertificate(join(folder, 'old.json'), []);
  const printer = new SimulatedMachine({ ...model, protocol: 'old' }, { ...options, certificate, times });
  await printer.start();
  onTestFinished(() => printer.stop());
  return printer;
}

test.each([
  ['PV210', PV210],
  ['PV230', PV230],
  ['PV210 of old firmware', PV210, startOldPrinter],
])('a %s reports what it is, and carries out what pages ask', async (name, Model, start?) => {
  // A clock that gets faster in the middle would end the link: its signs of life would come too late.
  onTestFinished(startFastClock());
  // Rows without a third entry leave start undefined, and connect then takes the shared machine.
  // The next line compares only the first five letters of the name, so the printer of old firmware
  // must also call itself PV210.
  const { ext, machine } = await connect(Model, await start?.());
  expect(ext.instanceId).toBe(`${name.slice(0, 5)}:${machine.model.sn}`);
  await vi.waitFor(() =>
    expect(ext.deviceInfo).toMatchObject({
      version: machine.firmware.version,
      curStatus: 'P_IDLE',
      connectedRoaster: true,
      extPluginData: [{ partsId: '99' }],
      heaterSn: 'R-1029',
      colorHeadSN: 'C-20411',
      autoKnifeCut: true,
      wasteTankEventPost: true,
      inkVolume: { C: 80, W: 80 },
      temp: 24,
    }),
  );
  await ext.switchCuttingEnable(false);
  expect(machine.configs.autoKnifeCut).toBe(false);
  machine.setSwitches({ refuses: true });
  await expect(ext.switchCuttingEnable(true)).rejects.toBeDefined();
  expect(ext.deviceInfo.autoKnifeCut).toBe(false);
  machine.setSwitches({ refuses: false });

  // The first cleaning lasts until the second one is asked for.
  onTestFinished(() => void Object.assign(times, { job: JOB_MS }));
  times.job = 100 * JOB_MS;
  expect(await ext.cleanPrintHead({ action: 'powerful', head: 2 })).toEqual({ success: true });
  expect(await ext.cleanPrintHead({ action: 'normal', head: 2 })).toMatchObject({ success: false });
  await vi.waitFor(() => expect(ext.deviceInfo.cleaningState?.status).toBe('idle'));
});

test('a cleaning that a short loss of power has ended is over in the app, too', async () => {
  const { ext, machine } = await connect(PV230);
  onTestFinished(() => void Object.assign(times, { job: JOB_MS }));
  times.job = 1000 * JOB_MS;
  await ext.cleanPrintHead({ action: 'normal', head: 2 });
  // The app must know of the cleaning first. Otherwise the wait for idle below could succeed with
  // the state from before it.
  await vi.waitFor(() => expect(ext.getBusyTipsForAction('print')).toContain('cleaning'));
  onTestFinished(startFastClock(10));
  loseWork(machine);
  await vi.waitFor(() => expect(ext.deviceInfo.cleaningState?.status).toBe('idle'));
});

test('a calibration that a short loss of power has ended prints no further chart, though the cloud did not miss the printer', async () => {
  const { ext, machine } = await connect(PV230);
  onTestFinished(() => void Object.assign(times, { job: JOB_MS }));
  times.job = 1000 * JOB_MS;
  await ext.startAutoCalibration();
  await vi.waitFor(() => expect(ext.deviceInfo.curStatus).toBe('P_CALIBRATIPON'));
  const { runningStatus } = ext.apis!;
  const lose = async () => {
    // Local link, other link, local link again: each call passes true as its second argument, so
    // the extension is never told here that the printer is gone.
    for (const isLocal of [true, false, true]) ext.onConnectStatusChange(isLocal, true);
    await runningStatus!();
    // Only losing the link doesn't end the calibration.
    expect(ext.calibration.calibrationAbort).toBe(false);
  };
  await lose();
  // Nor does it end while the printer only reports a cleaning.
  const { curStatus } = ext.deviceInfo;
  // The answer and deviceInfo change together, so that a request and the stored status both say
  // P_CLEAN. The calibration on the machine itself goes on.
  ext.apis!.runningStatus = async <T>() => ({ curMode: { mode: 'P_CLEAN' } }) as T;
  ext.updateDeviceInfo({ curStatus: 'P_CLEAN' });
  await lose();
  // The real answers return before the work is lost, so the abort at the end follows from what the
  // machine reports.
  ext.apis!.runningStatus = runningStatus;
  ext.updateDeviceInfo({ curStatus });
  loseWork(machine);
  for (const isLocal of [false, true]) ext.onConnectStatusChange(isLocal, true);
  await vi.waitFor(() => expect(ext.calibration.calibrationAbort).toBe(true));
});

test('an alarm reaches the user, but a warning waits for the end of the work', async () => {
  const { ext, machine, told } = await connect(PV230);
  vi.spyOn(ext.ui, 'showDeviceErrorModal').mockReturnValue(undefined);
  // The titles of the alarms told so far, in order. The spy keeps its calls, so each use counts
  // from the start of the test, and the lengths below add up: 1, then 2, then 4.
  const raised = () =>
    told.mock.calls.flatMap(([type, payload]) =>
      type === 'ext:device:alarm' ? [(payload as { title: string; level: string }).title] : [],
    );
  const alarm = (name: string) => `device.pv210.${name}.title`;
  const turn = (switches: object) => machine.setSwitches(switches);
  // The order matters: the first is told during the work, while the other two are warnings that
  // wait for its end.
  const during = ['HEATER_FILM_JAMMED', 'POWDER_VALUE_LOW', 'SMOKE_FAN_FIND_EXCEPTION'];
  const all = (isOn: boolean) => Object.fromEntries(during.map((name) => [name, isOn]));
  onTestFinished(() => turn({ HUMIDIFIER_VALUE_LOW: false, ...all(false) }));

  turn({ HUMIDIFIER_VALUE_LOW: true });
  await vi.waitFor(() => expect(raised()).toEqual([alarm('HUMIDIFIER_VALUE_LOW')]));
  turn({ otherPhonePrints: true });
  await vi.waitFor(() => expect(ext.isInPVProcessing).toBe(true));
  expect(await ext.hasDeviceProcessingTask()).toBe(true);
  turn(all(true));
  // Three switches went on, but only one title is added: 1 + 1 = 2.
  await vi.waitFor(() => expect(raised()).toHaveLength(2));
  expect(raised()[1]).toBe(alarm('HEATER_FILM_JAMMED'));
  turn({ otherPhonePrints: false });
  // Now the two warnings follow, 2 + 2 = 4, in the order of the list.
  await vi.waitFor(() => expect(raised()).toHaveLength(4));
  expect(raised().slice(2)).toEqual(during.slice(1).map(alarm));
  expect(ext.isInPVProcessing).toBe(false);
  expect(await ext.hasDeviceProcessingTask()).toBe(false);
});

test('an open lid keeps a printer from printing and from its calibration, and the message says which lid', async () => {
  const { ext, machine, toasts } = await connect(PV210);
  machine.setSwitches({ lidOpen: true });
  const text = 'device.pv210.please_close_lid：device.pv210.top_lid';
  await vi.waitFor(() => expect(ext.getBusyTipsForAction('print')).toBe(text));
  expect(ext.isDeviceAvailable({ action: 'print' })).toBe(false);
  expect(toasts).toHaveBeenCalledWith('info', text);
  await expect(ext.startAutoCalibration()).rejects.toEqual({ code: 'COMMON_BUSY', message: text });
  expect(ext.isDeviceAvailable({ action: 'clean' })).toBe(true);
});

test('a sleeping printer is woken before it gets an order; one that does not react is reported as asleep', async () => {
  const { ext, machine } = await connect(PV210);
  // Hides the imported sleep within this test. It returns only when the app has heard that the
  // printer sleeps, so that wakeFromSleep doesn't start from an older status.
  const sleep = async () => {
    machine.setSwitches({ asleep: true } as object);
    await vi.waitFor(() => expect(ext.deviceInfo.curStatus).toBe('P_SLEEP'));
  };
  await sleep();
  expect(await wakeFromSleep(ext)).toBeNull();
  expect(ext.deviceInfo.curStatus).toBe('P_IDLE');
  await sleep();
  machine.setSwitches({ refuses: true });
  expect(await wakeFromSleep(ext, 200)).toBe('device.pv210.head_sleeping_wake');
  machine.setSwitches({ refuses: false, asleep: false } as object);
});

test('a printer at work is known as such as soon as it is connected', async () => {
  // Set before the link is made, and checked below without waiting: the state must already be
  // known when connect returns.
  machineOf('PV210').setSwitches({ otherPhonePrints: true } as object);
  const { ext, machine } = await connect(PV210);
  expect(ext.isInPVProcessing).toBe(true);
  expect(ext.getBusyTipsForAction('upgrade')).toBe('device.pv210.processing');
  machine.setSwitches({ otherPhonePrints: false } as object);
  await vi.waitFor(() => expect(ext.isInPVProcessing).toBe(false));
});

test.each([
  ['printer', PV230],
  ['printer of old firmware', PV210, startOldPrinter],
])('a %s that is asked each second leaves room in the phone’s log', async (_, Model, start?) => {
  onTestFinished(startFastClock(20));
  const { ext } = await connect(Model, await start?.());
  await sleep(5000);
  const asked = vi.spyOn(ext.apis!, 'runningStatus');
  const write = vi.fn();
  onTestFinished(addLogSink(write));
  await vi.waitFor(() => expect(asked.mock.calls.length).toBeGreaterThan(10), 60_000);
  // At least 11 requests stand against at most 9 log entries, so the requests can't be writing an
  // entry each.
  expect(write.mock.calls.length).toBeLessThan(10);
});

test('the printer itself refuses what it can not do now', async () => {
  const { ext, machine } = await connect(PV230);
  // Calls the request directly and not through cleanPrintHead, so that the refusal comes from the
  // printer and not from the app.
  const clean = (source: string) => ext.apis!.workHead({ data: { action: 'clean', source } });
  onTestFinished(() => machine.setSwitches({ asleep: false, otherPhonePrints: false } as object));
  for (const state of ['asleep', 'WORK_HEAD_ELEMENT_NOT_FOUND', 'otherPhonePrints']) {
    machine.setSwitches({ [state]: true } as object);
    await expect(clean('manualClean'), state).rejects.toMatchObject({ code: 503 });
    machine.setSwitches({ [state]: false } as object);
  }
  // Otherwise the cleaning below could meet the work of the other phone and be refused with 503
  // like those above.
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe('idle'));
  // Blocked nozzles need so many cleanings.
  machine.setSwitches({ blockedNozzles: 1 } as object);
  await clean('calibration');
  await vi.waitFor(() => expect(machine.allSwitches).toMatchObject({ blockedNozzles: 0 }));
});
