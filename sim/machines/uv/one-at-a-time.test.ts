/*
 * Sets rival orders against one simulated printer and checks that the one under way is left alone.
 * A test usually connects a prepared phone and replaces a single api call, so that the rival order
 * falls exactly between two steps of the running one, and then passes the request on to the real
 * call. What happened is read from the order's own answer, from the states in the printer's queue
 * and from the paths of the orders that reached the machine.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { withCalibrationMode } from '@/exts/PV220/calibration/calibration-mode';
import type { StartAck } from '@/exts/PV220/calibration/resumable-calibration';
import { prePrintingCheck } from '@/exts/PV220/checks/pre-printing-check';
import type { MachineRequest } from '../request';
import { preparePrints } from './prepared-print';
import { startTestPrinter } from './test-printer';

const printer = await startTestPrinter({ job: 600_000 });
const { connectPrepared, states } = preparePrints(printer);

type Ext = Awaited<ReturnType<typeof connectPrepared>>['ext'];

const standard = { action: 'standard', head: 0 } as const;
/**
 * A refusal comes back as a value with success false and not as a rejection, so one table can
 * serve every test that places these orders.
 */
const orders: Record<string, (ext: Ext) => Promise<{ success: boolean }>> = {
  'a cleaning': (ext) => ext.cleanPrintHead(standard),
  'a waking of heads': (ext) => ext.wakePrintHead({ head: 0 }),
  'an inspection of nozzles': (ext) => ext.nozzleInspection({ head: 1, plate: 'big' }),
  'a photo of the plate': (ext) => ext.setBackgroundImg(),
  'a move by hand': (ext) => ext.deviceCtrlHomeAll(),
};

test.each(Object.entries(orders))('%s does not begin while a print is being sent', async (_, order) => {
  const { ext } = await connectPrepared();
  // This keeps the real upload, which the replacement calls after the rival order has been
  // answered, so that the print still reaches the printer.
  const { processingUpload: send } = ext.apis!;
  let result: unknown;
  // The order is awaited inside the upload, so it is placed and answered before the printer has
  // received the print's data.
  vi.spyOn(ext.apis!, 'processingUpload').mockImplementationOnce(async (request) => {
    result = await order(ext);
    return send(request as never);
  });
  expect(await ext.processManager.startTask()).toMatchObject({ code: 0 });
  // The refusal must not cost the print, which still has to run. Reading the result after this
  // wait also ensures that the replaced upload has placed the order.
  await vi.waitFor(async () => expect(await states()).toEqual(['PRINTING']));
  expect(result).toMatchObject({ success: false });
});

test.each(Object.entries(orders))(
  '%s is not even ordered while the printer is getting ready for a print',
  async (_, order) => {
    const { ext } = await connectPrepared();
    await ext.processManager.startTask();
    const isReady = () => expect(ext.deviceInfo.currentDeviceMode).toBe('WorkReady');
    // The ready mode may pass quickly. At vitest's default interval of 50 ms the poll could miss
    // it.
    await vi.waitFor(isReady, { interval: 1 });
    // The reason comes from the app: the printer itself would give another one.
    expect(await order(ext)).toMatchObject({ success: false, reason: 'device.pv220.processing' });
  },
);

test('nothing comes between the steps of a cleaning', async () => {
  const { ext } = await connectPrepared();
  const { cleanPrintHead: clean } = ext.apis!;
  const others = Object.values(orders);
  let results: unknown[] = [];
  vi.spyOn(ext.apis!, 'cleanPrintHead').mockImplementationOnce(async (request) => {
    // The cleaning's own request is held back here while all five orders, a second cleaning among
    // them, are placed at once.
    results = await Promise.all(others.map((order) => order(ext)));
    expect(await ext.processManager.startTask()).toMatchObject({ code: -1 });
    return clean(request as never);
  });
  expect(await ext.cleanPrintHead(standard)).toEqual({ success: true });
  // If the replacement had never run, the results would be empty and would not match the five
  // refusals expected here.
  expect(results).toEqual(others.map(() => expect.objectContaining({ success: false })));
  expect(await states()).toEqual([]);
});

test('between the steps of a cleaning, a print does not measure what lies on the plate either', async () => {
  const { ext } = await connectPrepared();
  ext.currentModeData = { mode: 'UV_PRINT' };
  // The real check is put in with a print step that does nothing, so that starting the task goes
  // through the code that could measure the plate.
  Object.assign(ext, { startPrintingCheck: () => prePrintingCheck(ext, () => undefined) });
  const { cleanPrintHead: clean } = ext.apis!;
  const measure = vi.spyOn(ext.apis!, 'startMeasure');
  let refusal: unknown;
  vi.spyOn(ext.apis!, 'cleanPrintHead').mockImplementationOnce(async (request) => {
    refusal = await ext.processManager.startTask();
    return clean(request as never);
  });
  expect(await ext.cleanPrintHead(standard)).toEqual({ success: true });
  expect(refusal).toMatchObject({ msg: 'device.pv220.task_running_wait' });
  // The message alone would not prove this, since a check could measure first and refuse
  // afterwards.
  expect(measure).not.toHaveBeenCalled();
});

/**
 * Makes another phone's print begin after the answer to the named request. The result lists what the printer is ordered from
 * then on.
 */
function printBehind(
  { apis, deviceInfo }: Ext,
  name: 'printHeadPositionCtrl' | 'getPeripheralStatus',
): string[] {
  const { machine, turn } = printer;
  const orders: string[] = [];
  const listen = ({ path }: MachineRequest) => void orders.push(path);
  const { [name]: send } = apis!;
  // The replacement returns only when this phone has seen the other print. The caller's next step
  // therefore meets a running print, and what was ordered before is not listed.
  vi.spyOn(apis!, name).mockImplementationOnce(async (request) => {
    const answer = await send(request as never);
    turn({ otherPhonePrints: true });
    await vi.waitFor(() => expect(deviceInfo.currentDeviceMode).toBe('WorkPlay'));
    machine.on('command', listen);
    return answer as never;
  });
  // The printer is shared by the tests, so the listener and the other print must end even if an
  // expectation fails.
  onTestFinished(() => {
    machine.off('command', listen);
    turn({ otherPhonePrints: false });
  });
  return orders;
}

test('a photo leaves the head to a print that another phone has begun between two of its steps', async () => {
  const { ext } = await connectPrepared();
  const orders = printBehind(ext, 'printHeadPositionCtrl');
  expect(await ext.setBackgroundImg()).toMatchObject({ success: false });
  // An empty list also rules out a move that would merely tidy up after the broken photo.
  expect(orders).toEqual([]);
});

test("a calibration that is ordered after another phone's print has begun does not interrupt the care for that print's heads", async () => {
  const { ext } = await connectPrepared();
  const orders = printBehind(ext, 'getPeripheralStatus');
  // The test makes this request itself, so that the other print runs before the calibration is
  // ordered at all.
  await ext.apis!.getPeripheralStatus();
  const { signal } = new AbortController();
  await expect(withCalibrationMode(ext, signal, async () => undefined)).rejects.toMatchObject({ code: 503 });
  // The one entry is the refused start. A cancel or a move sent after it would make the list
  // longer and touch the other print.
  expect(orders).toEqual([expect.stringContaining('calibration/start')]);
});

test('a finger that lifts after a refused move does not pause the print because of which it was refused', async () => {
  const { ext } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('WorkPlay'));
  expect(await ext.deviceCtrlStartMove({ axis: 'y', dir: 1 })).toMatchObject({ success: false });
  // The refused move has started nothing, so the stop succeeds without an order that would reach
  // the print.
  expect(await ext.deviceCtrlStopMove()).toEqual({ success: true });
  expect(await states()).toEqual(['PRINTING']);
});

/**
 * The answer of these starts tells whether the run was accepted, and the run goes on after it.
 */
const longRuns: Record<string, (ext: Ext) => Promise<StartAck>> = {
  'an alignment of the sensor': ({ scanAlign }) => scanAlign.startCalibration(),
  'charts of two heads': ({ printCali }) => printCali.start(),
  'a cycle of white ink': ({ inkGuide }) => inkGuide.startWhiteInkCycle(false),
};

test.each(Object.entries(longRuns))('%s whose start is tapped twice is accepted once', async (_, start) => {
  printer.turn({ frontDoorOpen: true, rearDoorOpen: true });
  const { ext } = await connectPrepared();
  // Both starts are called before either is awaited, so the second one comes before the printer
  // can have answered the first.
  const acks = await Promise.all([start(ext), start(ext)]);
  expect(acks.map(({ accepted }) => accepted)).toEqual([true, false]);
  expect(ext.runs.isUnderWay()).toBe(true);
});
