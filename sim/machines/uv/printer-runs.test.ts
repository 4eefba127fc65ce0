/*
 * Checks what becomes of a run on the simulated printer when the phone that began it loses its
 * link, and what other phones may do meanwhile. A test brings a run to a known point, mostly
 * through the table of runs, pulls the cable, and then lets the same phone or another one connect.
 * The printer's phase tells whether the run is still going. The tests share one machine, so a
 * setting changed for one of them has to be put back.
 */
import { expect, test, vi } from 'vitest';
import { sleepPhone } from '../fast-clock';
import { leaveLan } from '../join-extension';
import { after, startTestPrinter } from './test-printer';

const { machine, connect } = await startTestPrinter();

/** The time of the longest order, a scan, in ms. */
const LONGEST_ORDER = 120_000;
/**
 * A function, so that each poll of a waitFor reads the present phase.
 */
const phase = () => machine.ways.phase?.();
const former = JSON.stringify({ r: 18, g: 24, b: 30 });
const exposure = () => machine.configs.cisLinearExposureDpi300;

type Phone = Awaited<ReturnType<typeof connect>>;

/** What a phone may be doing when its link is lost. */
const runs: Record<string, (phone: Phone) => Promise<unknown>> = {
  // The wait for the event is set up before the start, so that the event can't be missed. The run
  // counts as reached only when the exposure differs from the former one, as only then is there
  // something to restore. It is polled every 2 ms to catch that moment early.
  async 'a calibration'({ ext, next }) {
    const reached = next('ext:initCali:state', { phase: 'hdr' });
    await ext.initCalibration.startCalibration();
    await reached;
    await vi.waitFor(() => expect(exposure()).not.toBe(former), { interval: 2 });
  },
  // The scan's own promise is left alone, as the caller needs the scan under way and not its end.
  async 'a scan of the plate'({ ext, next }) {
    const reached = next('ext:cisScan:step', { step: 'scanning' });
    ext.setBackgroundImg();
    await reached;
  },
};

test.each(Object.keys(runs))('%s that was cut off is ended by the restarted app', async (name) => {
  machine.configs.cisLinearExposureDpi300 = former;
  const phone = await connect({ newFromBox: name === 'a calibration', plate: 2 });
  await runs[name]!(phone);
  phone.pullCable();
  expect(phase()).not.toBe('idle');
  // What the first phone stored is passed on, which makes this the same app after a restart. It
  // has to end the run and also bring back the former exposure.
  await connect({ plate: 2 }, phone.stored);
  await vi.waitFor(() => expect([phase(), exposure()]).toEqual(['idle', former]));
});

test.each(Object.keys(runs))(
  '%s of a phone that is gone: the next phone asks whether to end it',
  async (name) => {
    const gone = await connect({ newFromBox: name === 'a calibration', plate: 2 });
    await runs[name]!(gone);
    gone.pullCable();
    // Connected without stored data, this phone can't take the run for its own, so it has to ask.
    const { ext } = await connect({ plate: 2 });
    const asked = vi.spyOn(ext.appContext.dialog, 'warning');
    await vi.waitFor(() => expect(['Calibration', 'Measure']).toContain(ext.deviceInfo.currentDeviceMode));
    await expect(ext.startPrintingCheck()).rejects.toMatchObject({ key: 'detectOccupied' });
    expect(asked).toHaveBeenCalledOnce();
    expect(await ext.setBackgroundImg()).toMatchObject({ success: false });
    // Neither the refused print nor the refused scan may end the run: that takes the button of the
    // dialog, pressed below.
    expect(phase()).not.toBe('idle');
    asked.mock.calls[0]![0].onPositiveClick!();
    await vi.waitFor(() => expect(phase()).toBe('idle'));
  },
);

test('a scan that a long sleep has cut off is ended by its phone, though the printer has finished its orders by then', async () => {
  const phone = await connect({ plate: 2 });
  await runs['a scan of the plate']!(phone);
  phone.pullCable();
  // The sleep is given in seconds: 120,000 ms become 120.
  sleepPhone(LONGEST_ORDER / 1000);
  await phone.join();
  await vi.waitFor(() => expect(phase()).toBe('idle'));
});

test('a phone that was cut off in a calibration does not disturb one that another phone has begun since', async () => {
  const phone = await connect({ newFromBox: true, plate: 2 });
  await runs['a calibration']!(phone);
  phone.pullCable();
  const { ext } = await connect({ plate: 2 });
  await ext.apis!.cancelCalibration();
  // By then no order of the first phone is still running.
  await after(LONGEST_ORDER);
  await ext.apis!.startCalibration();
  const { job } = machine.times;
  // The job time is raised to 480 s just while the cleaning is ordered, and put back at once. The
  // cleaning has to outlast the 10 s waited below, or its phase could not show that the returning
  // phone left it alone.
  machine.times.job = 4 * LONGEST_ORDER;
  await ext.apis!.cleanPrintHead({ data: { action: 'initial_ink', head: 0 } });
  machine.times.job = job;
  await phone.join();
  await after(10_000);
  expect(phase()).toBe('clean');
  // This phone ends the mode, as it might also be its own, after a longer time than expected: nobody else would end it.
  await vi.waitFor(() => expect(phase()).toBe('idle'));
});

test('a print whose data never arrives can be ended by the next phone', async () => {
  const gone = await connect({ plate: 1 });
  // The task is created but its source is never reported, so the queue doesn't mark it as ready
  // and it stays at the front without being printed.
  await gone.ext.apis!.createTask({ data: { name: 'Door signs' }, params: { type: 'RIP_DEVICE' } });
  gone.pullCable();
  const { ext } = await connect({ plate: 1 });
  const asked = vi.spyOn(ext.appContext.dialog, 'warning');
  await expect(ext.startPrintingCheck()).rejects.toMatchObject({ key: 'detectTaskQueue' });
  expect(asked).toHaveBeenCalledOnce();
  asked.mock.calls[0]![0].onPositiveClick!();
  // The list is read anew at each poll, since the cancelling takes a while after the button is
  // pressed.
  await vi.waitFor(async () => {
    await ext.taskQueue.readTasks();
    expect(ext.taskQueue.deviceProTasks).toEqual([]);
  });
});

test('a head that one phone calibrates is neither moved nor stopped by another one', async () => {
  const first = await connect({ newFromBox: true, plate: 2 });
  await runs['a calibration']!(first);
  const { ext } = await connect({ plate: 2 });
  // The second phone must have learned the printer's mode first, or its calls would not test how
  // it treats a busy printer.
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBeTruthy());
  const acting = ['startCalibration', 'cancelCalibration', 'motionAbsoluteMove'] as const;
  const orders = acting.map((name) => vi.spyOn(ext.apis!, name));
  const ended = first.next('ext:initCali:result');
  // Leaving the page of an alignment cancels it.
  await ext.scanAlign.cancel();
  const busy = { accepted: false, code: 'DEVICE_BUSY' };
  expect(await ext.scanAlign.startCalibration()).toEqual(busy);
  expect(await ext.inkGuide.startWhiteInkCycle(false)).toEqual(busy);
  expect(await ext.inkGuide.parkPrintHead()).toEqual({ success: false, reason: 'DEVICE_BUSY' });
  // The calls of all three spies in one list: the refusals have to come from the app itself,
  // before any of these orders is sent.
  expect(orders.flatMap(({ mock }) => mock.calls)).toEqual([]);
  expect(await ended).toEqual({ success: true });
});

test('a scan whose order to begin arrives only after the LAN is back leaves nothing running', async () => {
  const { ext, next } = await connect({ plate: 2 });
  // Kept to be put back below, when the LAN returns.
  const { connector } = ext;
  const reached = next('ext:cisScan:step', { step: 'scanning' });
  const scan = ext.setBackgroundImg();
  await reached;
  leaveLan(ext, machine);
  ext.onConnectStatusChange(false, true);
  expect(await scan).toMatchObject({ success: false });
  await vi.waitFor(() => expect([phase(), ext.runs.isUnderWay()]).toEqual(['idle', false]));
  // Sent directly, past the app's own runs, this stands for the order that arrives late. The app
  // believes that nothing is under way, yet it has to end the measuring once it is connected
  // again.
  await ext.apis!.startMeasure();
  expect(phase()).toBe('measure');
  ext.connector = connector;
  ext.onConnectStatusChange(true, true);
  await vi.waitFor(() => expect(phase()).toBe('idle'));
});
