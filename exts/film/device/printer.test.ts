/*
 * Runs a film printer made by `createFakePrinter`, whose API calls a test can replace one by one,
 * and checks what is sent to it, what `deviceInfo` shows and which messages come up. Reports go in
 * ready-made through `updateDeviceInfo`, or in the printer's raw form through
 * `deviceMqttMsgParsing` and `deviceCmdParsing`. Much of it is about order: a stop that overtakes
 * its start, an answer that is late or lost, a report that is newer than an answer. Such tests
 * send orders without waiting for them, move a fake clock where seconds matter, and then look at
 * the last or the full list of speeds sent.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { createFakeClock } from '@/ext-framework/accessories/fake-clock';
import { burnAccessoryFirmwareDirect } from '@/ext-framework/accessories/upgrade/direct-burn';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { readCloudCopy } from '../api/answers';
import { createFakePrinter } from '../fake-printer';
import type { FilmOperation } from '../tables/operations';
import { FilmPrinterExt } from './film-printer-ext';
import { estimateInk } from './ink-estimate';

// Also runs after a failed test, so that a faked clock does not reach the next one, whose real
// waits would then not end.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const key = (name: string) => `device.pv210.${name}`;

describe('a busy printer', () => {
  // An empty tip means that the operation may go on. The same state counts differently for each
  // operation: `BUSY_PRINT` lets another print be ordered but refuses a cleaning. States are
  // separated by commas, with or without a space, and an unknown one refuses nothing.
  it.each<[reported: string, operation: FilmOperation, tip: string]>([
    ['', 'print', ''],
    ['BUSY_PRINT', 'print', ''],
    ['BUSY_PRINT', 'clean', key('processing')],
    ['BUSY_PRINT,BUSY_CLEAN', 'print', key('cleaning_2')],
    ['BUSY_CLEAN,BUSY_PRINT', 'batchPrint', ''],
    ['BUSY_WHITE_INK_STIRE, BUSY_CLEAN', 'clean', ''],
    ['BUSY_WHITE_INK_STIRE', 'upgrade', key('occupied')],
    ['BUSY_WASTE_TANK_FULL', 'calibration', key('SEWAGE_TANK_VALUE_HIGH.title')],
    [
      'BUSY_GAP_OPEN',
      'print',
      `${key('please_close_lid')}：${key('top_lid')}、${key('heating_machine_lid')}`,
    ],
    ['BUSY_SOMETHING_NEW', 'upgrade', ''],
  ])('that is busy with "%s" refuses "%s" with: "%s"', (busyDescription, operation, tip) => {
    const { ext } = createFakePrinter();
    // Each row gets the same `gapState`, yet only the one with `BUSY_GAP_OPEN` names lids: the
    // gaps are used to word the tip, not to decide on a refusal.
    ext.deviceInfo = { deviceBusyState: { busyDescription }, gapState: [1, 0, 0, 1] };
    expect(ext.getBusyTipsForAction(operation)).toBe(tip);
  });

  // While a print works, its heads count as taken even if no busy state is told. Baking alone
  // frees them, since the film has then left the heads behind, and so does a pause.
  it.each([
    ['BUSY_PRINT', 'working', true],
    ['BUSY_PRINT,BUSY_BAKING_FILM', 'working', true],
    ['BUSY_BAKING_FILM', 'working', false],
    ['', 'working', true],
    ['BUSY_PRINT', 'workPause', false],
  ] as const)('at "%s", %s, keeps its heads for the print: %s', (busyDescription, subMode, isKept) => {
    const { ext } = createFakePrinter();
    ext.deviceInfo = { curStatus: 'Work', subMode, deviceBusyState: { busyDescription } };
    expect(ext.isHeadAtJob).toBe(isKept);
  });

  // Either the mode or a busy state is enough. A paused print does not count as moving, but a
  // cleaning during the pause does, and so does a knife reset while the printer is idle. An open
  // gap is a busy state without motion.
  it.each([
    [{ curStatus: 'Work', subMode: 'working' }, true],
    [{ curStatus: 'Work', subMode: 'workPause' }, false],
    [{ curStatus: 'Work', subMode: 'workPause', deviceBusyState: { busyDescription: 'BUSY_CLEAN' } }, true],
    [{ curStatus: 'P_CALIBRATIPON' }, true],
    [{ curStatus: 'P_IDLE', deviceBusyState: { busyDescription: 'BUSY_KNIFE_RESET' } }, true],
    [{ curStatus: 'Work', deviceBusyState: { busyDescription: 'BUSY_BAKING_FILM' } }, true],
    [{ curStatus: 'P_IDLE', deviceBusyState: { busyDescription: 'BUSY_GAP_OPEN' } }, false],
  ] as const)('counts as moving, and refuses moves by hand, at %o: %s', (told, isMoving) => {
    const { ext } = createFakePrinter();
    ext.deviceInfo = told;
    expect(ext.isMoving).toBe(isMoving);
  });

  it('keeps its heads for a print that begins while the last film still bakes', async () => {
    const { ext } = createFakePrinter();
    ext.deviceInfo = { curStatus: 'P_IDLE', deviceBusyState: { busyDescription: 'BUSY_BAKING_FILM' } };
    // This report brings a mode but no busy state, so the older `BUSY_BAKING_FILM` is all that is
    // known of that. Taken together as they stand, the two would match the row above in which the
    // heads are free. The start of a print has to outweigh the older baking state.
    ext.deviceMqttMsgParsing({ url: '/work/mode', data: { info: { mode: 'Work', subMode: 'working' } } });
    expect(ext.isHeadAtJob).toBe(true);
    expect(ext.getBusyTipsForAction('clean')).toBe(key('processing'));
    const calibrated = ext.calibration.startAutoCalibrationForNative();
    await expect(calibrated).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  });

  it('takes no print as soon as it reports that it installs firmware, whoever has ordered that', () => {
    const { ext } = createFakePrinter();
    // No busy state is given and no update was ordered through `ext.firmware`, so the refusal has
    // to come from the reported mode alone.
    ext.deviceMqttMsgParsing({ url: '/work/mode', data: { info: { mode: 'P_UPGRADE' } } });
    expect(ext.getBusyTipsForAction('print')).toBe(key('firmware_upgrading'));
  });

  it('takes no orders while it starts up, and shows no message while it is disconnected', async () => {
    const { ext, toasts } = createFakePrinter();
    ext.deviceInfo = { curStatus: 'P_STARTUP' };
    await expect(ext.startAutoCalibration()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
    // Orders refuse in two ways: the calibration rejects, while a cleaning resolves with a result
    // that carries a code. Callers of `cleanPrintHead` have to look at the result, as a catch
    // would not see this.
    expect(await ext.cleanPrintHead({ head: 0 })).toMatchObject({ code: 'DEVICE_BUSY' });
    expect(ext.isDeviceAvailable({ action: 'print' })).toBe(false);
    expect(toasts).toHaveBeenCalledWith('info', key('occupied'));
    // Leaves out the check for starting up and nothing else, so the same printer in the same state
    // is now available.
    expect(ext.isDeviceAvailable({ action: 'print', isStartUpCheck: false })).toBe(true);
    ext.deviceInfo = { curStatus: 'P_IDLE' };
    // Only the cloud link is there. Cleaning works over it, calibration does not.
    ext.connector = { isMqttConnected: true } as never;
    expect(ext.isDeviceAvailable({ action: 'clean' })).toBe(true);
    // Pictures don't come through the cloud.
    expect(ext.isDeviceAvailable({ action: 'calibration' })).toBe(false);
    // Forgets the toasts of the refusals above, so that the last check sees only what the
    // disconnected printer causes.
    toasts.mockClear();
    ext.connected = false;
    expect(ext.isDeviceAvailable({ action: 'print' })).toBe(false);
    expect(toasts).not.toHaveBeenCalled();
  });
});

it('has cleaned its head, though the phone wakes only after the end', async () => {
  const { ext } = createFakePrinter({
    async workHead() {
      // Both reports arrive together, when the phone wakes up.
      setTimeout(() => {
        // Both states pass within one timer callback. Whoever waits for the start and looks at
        // `deviceInfo` afterwards finds only `idle`, so the start has to be noticed at the moment
        // it is reported.
        for (const status of ['cleaning', 'idle'] as const) {
          ext.updateDeviceInfo({ cleaningState: { status, totalSeconds: 60 } });
        }
      });
    },
  });
  expect(await ext.cleanPrintHead({ action: 'powerful', head: 0 })).toEqual({ success: true });
});

// An `Error` stands for an answer that got lost, an object with a `code` for a refusal by the
// printer. After a lost answer the order may well have been carried out, so reports decide; after
// a refusal nothing has begun.
it.each([
  ['late', new Error('timeout'), { success: true }, 'pressure', true],
  ['a refusal', { code: 503 }, { success: false, code: 'API_ERROR' }, 'idle', false],
])(
  'is believed what it reports, not what the answer says: the answer is %s',
  async (_, answer, cleaned, inkStatus, isCutting) => {
    // The call fails in both rows. Only in the row with the lost answer does the printer report,
    // before that, that it has begun.
    const take = (report: object) => async () => {
      if (answer instanceof Error) ext.updateDeviceInfo(report);
      throw answer;
    };
    const { ext } = createFakePrinter({
      workHead: take({ cleaningState: { status: 'cleaning', totalSeconds: 60 } }),
      inkExtraction: take({
        inkStatus: 'pressure',
        deviceBusyState: { busyDescription: 'BUSY_INK_EXTRACTION' },
      }),
      processingKnifeReset: take({}),
    });
    expect(await ext.cleanPrintHead({ head: 0 })).toEqual(cleaned);
    await ext.knifeReset();
    // The knife reports nothing in either row. With a lost answer the flag stays set, because the
    // knife may be moving; a refusal clears it.
    expect(ext.isCuttingFlag).toBe(isCutting);
    await ext.inkExtraction();
    expect(ext.deviceInfo.inkStatus).toBe(inkStatus);
  },
);

it('is still cleaning while it rests between two steps, and no longer once it stays at rest', async () => {
  vi.useFakeTimers();
  const { ext } = createFakePrinter();
  const report = (busyDescription: string) => ext.updateDeviceInfo({ deviceBusyState: { busyDescription } });
  // Announces a cleaning of 60 seconds, which is where `totalSeconds` further down comes from.
  ext.deviceCmdParsing({ data: { level: 'notice', module: 'WORK_HEAD', type: 'CLEAN_START', info: 60 } });
  report('BUSY_CLEAN');
  report('');
  await vi.advanceTimersByTimeAsync(3000);
  expect(ext.isDeviceAvailable({ action: 'print' })).toBe(false);
  report('BUSY_CLEAN');
  await vi.advanceTimersByTimeAsync(5000);
  report('');
  await vi.advanceTimersByTimeAsync(3000);
  report('BUSY_CLEAN');
  // Longer than the rest after which a cleaning counts as over, as the end of this test shows. If
  // the end expected during one of the two rests of 3 seconds had not been called off by the next
  // `BUSY_CLEAN`, the state would be `idle` by now.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(ext.deviceInfo.cleaningState).toEqual({ status: 'cleaning', totalSeconds: 60 });
  report('');
  // The last report must not count as the start of the next cleaning, either.
  const next = ext.cleanPrintHead({ head: 0 });
  // No report of a start comes for the new order, so it fails. In the same time the rest has
  // lasted long enough to end the first cleaning, which makes the printer available again.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await next).toMatchObject({ success: false });
  expect(ext.deviceInfo.cleaningState?.status).toBe('idle');
  expect(ext.isDeviceAvailable({ action: 'print' })).toBe(true);
});

it('with a silent LAN stops heads, film, powder and ink through the cloud', async () => {
  const apis: Record<string, () => unknown> = {};
  const { ext } = createFakePrinter(apis);
  // Starts film, powder and ink while the printer still answers, so that there is something to
  // stop.
  await Promise.all([ext.roasterFeedPapel(100), ext.powderLoop('start', 'loop'), ext.inkExtraction()]);
  for (const name of ['motionStop', 'motionAlwaysGo', 'powderLoop', 'inkExtraction']) {
    // From here on these calls neither succeed nor fail. The fake has to look them up in `apis` at
    // each call for the replacement to work.
    apis[name] = () => new Promise(() => undefined);
  }
  const requestByCloud = vi.fn(async () => 'stopped');
  Object.assign(ext, { connector: { isLocalConnected: true, isCloudConnected: true, requestByCloud } });
  const stops = [ext.roasterStopMotion(), ext.powderLoop('stop', 'loop'), ext.cancelInkExtraction()];
  expect(await ext.motionStop()).toBe('stopped');
  await Promise.all(stops);
  // One request for each stop: heads, film, powder and ink. None is dropped, and none is sent
  // twice.
  expect(requestByCloud).toHaveBeenCalledTimes(4);
});

it('feeds film again only after a stop that is still on its way through the cloud', async () => {
  const speeds: unknown[] = [];
  const note = ({ data }: DeviceRequest) => speeds.push((data as { value: number }).value);
  let answer = () => {};
  const motionAlwaysGo = async (request: DeviceRequest) => {
    note(request);
    // Only a stop is left hanging on the LAN. It has been noted already, so it counts as received,
    // and just its answer is missing.
    if (speeds.at(-1) === 0) await new Promise<void>((resolve) => (answer = resolve));
  };
  const { ext } = createFakePrinter({ motionAlwaysGo });
  // Going to the cloud frees the LAN stop at once, while the cloud's own stop needs another 300 ms
  // to arrive. In between, the printer looks stopped although a second stop is still on its way.
  const requestByCloud = (_: unknown, request: DeviceRequest) => {
    answer();
    return sleep(300).then(() => note(request));
  };
  Object.assign(ext, { connector: { isLocalConnected: true, isCloudConnected: true, requestByCloud } });
  await ext.roasterFeedPapel(100);
  await ext.roasterStopMotion();
  await ext.roasterFeedPapel(50);
  // 100 is the first feed, the first 0 the stop by LAN, the second 0 the one by cloud. Had 50 been
  // sent as soon as the LAN answered, the late 0 would have come after it and halted the new feed.
  expect(speeds).toEqual([100, 0, 0, 50]);
});

it('feeds no film after its stop, however long a lost connection may still bring another stop', async () => {
  vi.useFakeTimers();
  const motionAlwaysGo = vi.fn();
  const { ext } = createFakePrinter({ motionAlwaysGo });
  const connector = { isLocalConnected: true, isStopDue: true };
  Object.assign(ext, { connector });
  // The expectation is attached at once, as the order is refused while the clock is being moved
  // and would otherwise count as an unhandled rejection.
  const feeding = expect(ext.roasterFeedPapel(100)).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  const stopping = ext.roasterStopMotion();
  await vi.advanceTimersByTimeAsync(20_000);
  connector.isStopDue = false;
  await vi.advanceTimersByTimeAsync(1000);
  await Promise.all([feeding, stopping]);
  // Stops may go out as often as needed; a single speed other than 0 would fail the test.
  expect(motionAlwaysGo.mock.calls.every(([{ data }]) => data.value === 0)).toBe(true);
});

it('stops film and powder whose start arrives long after the confirmed stop', async () => {
  vi.useFakeTimers();
  const speeds: Record<string, number> = {};
  // A stop takes effect at once. A start takes effect after 25 seconds, though its caller is told
  // of a timeout after 5, so a failed start can still set things in motion 20 seconds later.
  const move = (name: string) => async (request: { data: { value: number } }) => {
    const { value } = request.data;
    const arrive = () => (speeds[name] = value);
    if (!value) return arrive();
    setTimeout(arrive, 25_000);
    await sleep(5000);
    throw new Error('timeout');
  };
  const { ext } = createFakePrinter({ motionAlwaysGo: move('film'), powderLoop: move('powder') });
  const presses = Promise.allSettled([ext.roasterFeedPapel(100), ext.powderLoop('start', 'loop')]);
  await vi.advanceTimersByTimeAsync(1000);
  const stops = Promise.all([ext.roasterStopMotion(), ext.powderLoop('stop', 'loop')]);
  // The stops are ordered at 1 second and the starts arrive at 25, so a stop sent before that is
  // undone. The clock ends at 36 seconds, and by then another stop must have followed the late
  // starts.
  await vi.advanceTimersByTimeAsync(35_000);
  await Promise.all([presses, stops]);
  expect(speeds).toEqual({ film: 0, powder: 0 });
});

it('feeds no film for a second press that has ended before the printer answers the first', async () => {
  vi.useFakeTimers();
  const speeds: number[] = [];
  const motionAlwaysGo = async ({ data }: { data: { value: number } }) => {
    speeds.push(data.value);
    await sleep(2000);
  };
  const { ext } = createFakePrinter({ motionAlwaysGo });
  // The first press lasts from 0 to 500 ms, the second from 500 to 1000 ms, and the answer to the
  // first comes at 2000 ms at the earliest. The orders are not awaited, because the clock moves
  // only when the test moves it.
  for (const _ of ['first', 'second']) {
    void ext.roasterFeedPapel(100);
    await vi.advanceTimersByTimeAsync(500);
    void ext.roasterStopMotion();
  }
  await vi.advanceTimersByTimeAsync(10_000);
  // Drops the zeros, so the number of stops is left open. The one speed that remains belongs to
  // the first press; the second was over before its turn came.
  expect(speeds.filter(Boolean)).toHaveLength(1);
});

it('does not stop the film of a print that began while the phone slept', async () => {
  vi.useFakeTimers();
  const motionAlwaysGo = vi.fn(async (_: { data: { value: number } }) => undefined);
  motionAlwaysGo.mockRejectedValueOnce(new Error('timeout'));
  const { ext } = createFakePrinter({ motionAlwaysGo });
  await ext.roasterFeedPapel(100).catch(() => undefined);
  await ext.roasterStopMotion();
  await vi.advanceTimersByTimeAsync(1000);
  // Moves the clock ten minutes on without running a timer, as happens when a phone sleeps. Stops
  // that are still planned after the lost answer are then far too late, and the film may belong to
  // a print by now.
  vi.setSystemTime(Date.now() + 600_000);
  // Forgets the press and the stop sent for it, so that only calls after the sleep count.
  motionAlwaysGo.mockClear();
  // When the phone wakes up, all timers that are due run before the reports that have arrived meanwhile.
  await vi.advanceTimersByTimeAsync(4500);
  ext.updateDeviceInfo({ curStatus: 'Work' });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(motionAlwaysGo).not.toHaveBeenCalled();
});

it('stops film that was left running by a lost link, also when the user has pressed the button again meanwhile', async () => {
  const motionAlwaysGo = vi.fn(async (_: { data: { value: number } }) => {
    if (!ext.connected) raiseCommonError(CommonError.DISCONNECTED);
  });
  const { ext } = createFakePrinter({ motionAlwaysGo });
  await ext.roasterFeedPapel(100);
  ext.onDisconnect();
  // This press fails and starts nothing, but the film of the first press may still be running. The
  // failure must not wipe out the stop that is owed for it.
  await expect(ext.roasterFeedPapel(100)).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
  ext.connected = true;
  // With the link back, the owed stop is sent without any further action by the user.
  await ext.runs.settle();
  expect(motionAlwaysGo).toHaveBeenLastCalledWith({ data: { axis: 'film', dir: 1, value: 0 } });
});

it('does not move its heads when the user lets go while the way is still being cleared', async () => {
  const motionAlwaysGo = vi.fn();
  const { ext } = createFakePrinter({ motionAlwaysGo });
  // Not awaited: the order is still at `lowerInkSta`, and the stop comes before the heads have
  // been told to move.
  const moving = ext.movePrintHead('x', 1);
  await ext.motionStop();
  await moving;
  expect(motionAlwaysGo).not.toHaveBeenCalled();
  // The stop cancels only the move that was waiting. The next press moves the heads as usual.
  await ext.movePrintHead('x', 1);
  expect(motionAlwaysGo).toHaveBeenCalledOnce();
});

it('does not report an update as failed that is ordered again during its restart', async () => {
  const { ext } = createFakePrinter();
  const told = vi.spyOn(ext.firmware, 'publishStatus');
  // Disconnected in the middle of an update is how the printer looks while it restarts. A new
  // order has to end quietly then, as a failure told now would be about an update that is still
  // going on.
  Object.assign(ext, { connected: false });
  ext.firmware.isUpdatingFirmware = true;
  await ext.startFirmwareUpdate();
  expect(told).not.toHaveBeenCalled();
});

it('draws no ink when the stop arrives before the order', async () => {
  let last = '';
  const inkExtraction = async ({ data: { action } }: { data: { action: string } }) => {
    // The start needs 20 ms to arrive and the stop none. Sent side by side they would arrive in
    // the wrong order, and the start would have the last word.
    if (action !== 'stop') await new Promise((resolve) => setTimeout(resolve, 20));
    last = action;
  };
  const { ext } = createFakePrinter({ inkExtraction });
  await Promise.all([ext.inkExtraction(), ext.cancelInkExtraction()]);
  expect(last).toBe('stop');
});

it('does not report a cancelled ink extraction as completed', async () => {
  const { ext } = createFakePrinter({ inkExtraction: async () => undefined });
  Object.assign(ext.appContext, { instanceId: ext.instanceId });
  const tell = vi.spyOn(ext, 'showToast').mockReturnValue();
  // The same notice ends both extractions, so the printer does not say whether one was cancelled.
  // That has to be remembered from `cancelInkExtraction`.
  const tellEnd = () => ext.socketHandler.takeNotice({ module: 'WORK_HEAD', type: 'PUMP_INK_END' });
  await ext.inkExtraction();
  await ext.cancelInkExtraction();
  tellEnd();
  expect(tell).not.toHaveBeenCalled();
  // A cancellation counts for its own extraction only: the next one is reported as completed
  // again.
  await ext.inkExtraction();
  tellEnd();
  expect(tell).toHaveBeenCalledWith('success', 'device.pv210.ink_extraction_completed');
});

it('is named in the message of a completed print while the user works with another machine', () => {
  const { ext, toasts } = createFakePrinter();
  // The fake puts a spy in place of `showToast`. The real method is needed here, since the name is
  // added between it and `showOvdToast`.
  toasts.mockRestore();
  ext.deviceInfo = { name: 'Velmora <2>' };
  const show = vi.fn();
  Object.assign(ext.ui, { showOvdToast: show });
  for (const instanceId of [ext.instanceId, 'LR360:1']) {
    Object.assign(ext.appContext, { instanceId });
    ext.showToast('success', key('printing_completed'));
  }
  // The printer in front of the user needs no name. For the other one the message is shown as
  // HTML, so the brackets in the name are escaped and appear as text, not as a tag.
  expect(show.mock.calls).toMatchObject([
    [{ message: key('printing_completed') }],
    [{ message: `Velmora &#60;2&#62;: ${key('printing_completed')}`, renderType: 'html' }],
  ]);
});

it('stops feeding film when the stop arrives before the order', async () => {
  let speed = 0;
  const motionAlwaysGo = async ({ data: { value } }: { data: { value: number } }) => {
    // As with the ink, a start that is 20 ms slower would overwrite the stop and leave the speed
    // at 100.
    if (value) await new Promise((resolve) => setTimeout(resolve, 20));
    speed = value;
  };
  const { ext } = createFakePrinter({ motionAlwaysGo });
  await Promise.all([ext.roasterFeedPapel(100), ext.roasterStopMotion()]);
  expect(speed).toBe(0);
});

// A refused feed has moved nothing and needs no stop. After a timeout the film may be running, so
// a 0 follows although nobody has asked for it.
it.each([
  ['is refused', { code: 1 }, [100]],
  ['gets no answer, and may have begun', new Error('timeout'), [100, 0]],
])('is free again when feeding its film %s', async (_, failure, speeds) => {
  const motionAlwaysGo = vi.fn(async (_: { data: { value: number } }) => undefined);
  motionAlwaysGo.mockRejectedValueOnce(failure);
  const { ext } = createFakePrinter({ motionAlwaysGo });
  await expect(ext.roasterFeedPapel(100)).rejects.toBe(failure);
  // That stop is sent after the caller has got the error, so the test waits until no run is left
  // before it counts the calls.
  await vi.waitFor(() => expect(ext.runs.isUnderWay()).toBe(false));
  expect(motionAlwaysGo.mock.calls.map(([{ data }]) => data.value)).toEqual(speeds);
});

it('still gets the stop for its film after it has refused another speed', async () => {
  const motionAlwaysGo = vi.fn(async (_: { data: { value: number } }) => undefined);
  const { ext } = createFakePrinter({ motionAlwaysGo });
  await ext.roasterFeedPapel(100);
  motionAlwaysGo.mockRejectedValueOnce({ code: 1 });
  // The refusal concerns only the change to 200. The film still runs at 100, so the run has to
  // stay on record for the stop on leaving.
  await expect(ext.roasterFeedPapel(200)).rejects.toEqual({ code: 1 });
  await ext.endFrameAndRuns();
  expect(motionAlwaysGo).toHaveBeenLastCalledWith({ data: { axis: 'film', dir: 1, value: 0 } });
});

it.each([[false], [true]])(
  'warns a user who leaves it only if its film keeps running: %s',
  async (goesOn) => {
    const motionAlwaysGo = vi.fn(async (_: { data: { value: number } }) => undefined);
    const { ext } = createFakePrinter({ motionAlwaysGo });
    const tell = vi.spyOn(ext, 'emitExtMsg');
    await ext.roasterFeedPapel(100);
    // From now on each call is refused, also repeated stops, so the film cannot be halted and the
    // user has to be told.
    if (goesOn) motionAlwaysGo.mockRejectedValue({ code: 1 });
    await ext.endFrameAndRuns();
    await vi.waitFor(() => expect(ext.runs.isUnderWay()).toBe(false));
    const texts = tell.mock.calls.map(([, message]) => (message as { text?: string }).text);
    // A message without text would appear in the list as undefined, so an empty list means that
    // there was no message at all.
    expect(texts).toEqual(goesOn ? ['device.common.not_stopped'] : []);
    ext.runs.dispose();
  },
);

/**
 * The two ways in which feeding ends in the table below: the user lets go of the button, or leaves
 * the printer.
 */
const letGo = (ext: FilmPrinterExt) => ext.roasterStopMotion();
const leave = (ext: FilmPrinterExt) => ext.endFrameAndRuns();

// While film is baked, a needless 0 could halt the film of the print. So even letting go sends
// nothing after a refusal, whereas a lost answer leads to two stops. On leaving, a feed from 6
// seconds ago gets no stop, but one ordered just now does.
it.each([
  ['has refused to feed film', { code: 503 }, letGo, 0, [100]],
  ['may feed film although the answer was lost', new Error('timeout'), letGo, 0, [100, 0, 0]],
  ['was told by others to stop feeding', undefined, leave, 6000, [100]],
  ['has only just been told to feed film', undefined, leave, 0, [100, 0]],
])(
  'that bakes the film of a print gets a stop only for film that it may still feed: it %s',
  async (_, failure, end, ms, speeds) => {
    const motionAlwaysGo = vi.fn(async (_: { data: { value: number } }) => undefined);
    if (failure) motionAlwaysGo.mockRejectedValueOnce(failure);
    const { ext } = createFakePrinter({ motionAlwaysGo });
    ext.updateDeviceInfo({ deviceBusyState: { busyDescription: 'BUSY_BAKING_FILM' } });
    await ext.roasterFeedPapel(100).catch(() => undefined);
    const now = Date.now();
    // Only the date is faked: the printer sees 6 seconds gone by in the third row, while real
    // timers keep running for the waits that follow.
    vi.useFakeTimers({ toFake: ['Date'], now: now + ms });
    await end(ext);
    await vi.waitFor(() => expect(ext.runs.isUnderWay()).toBe(false));
    expect(motionAlwaysGo.mock.calls.map(([{ data }]) => data.value)).toEqual(speeds);
  },
);

it.each(['workHead', 'motionAlwaysGo'])(
  'gets no stop during a print from a finger whose move it has refused (%s)',
  async (refused) => {
    const motionStop = vi.fn();
    // Refuses either the first step, in which the ink stack leaves the heads, or the move itself.
    // The heads stay where they are in both cases.
    const { ext } = createFakePrinter({ motionStop, [refused]: () => Promise.reject({ code: 503 }) });
    // Needed for the row in which the move is refused, as that error reaches the caller. A refused
    // `workHead` is caught by `attempt` and only ends the order.
    const press = () => ext.movePrintHead('x', 1).catch(() => undefined);
    await press();
    await ext.motionStop();
    // Without a print the stop is sent even though the move was refused. During the print the
    // count has to stay at one, both on letting go and on leaving.
    expect(motionStop).toHaveBeenCalledOnce();
    ext.updateDeviceInfo({ curStatus: 'Work' });
    await press();
    await ext.motionStop();
    await ext.endFrameAndRuns();
    expect(motionStop).toHaveBeenCalledOnce();
  },
);

it('ignores an alarm that the user has ignored, but not another one with the same number, or one that has ended another print', () => {
  const { ext } = createFakePrinter();
  vi.spyOn(ext.ui, 'showDeviceErrorModal').mockReturnValue(undefined);
  const { deviceErrorManager: errors } = ext;
  // All alarms here carry the number 1, so the number cannot tell them apart. Ignoring one has to
  // go by its module and type as well.
  const report = (level: string, module: string, type: string) =>
    ext.deviceCmdParsing({ data: { level, module, type, info: 1 } });
  report('warnning', 'INK_BOTTLE', 'VALUE_LOW');
  errors.handleIgnoreEvent();
  report('warnning', 'INK_BOTTLE', 'VALUE_LOW');
  expect(errors.errorModalList).toEqual([]);
  report('fatal', 'BOARDS', 'ELEMENT_NOT_FOUND');
  expect(errors.errorModalList).toMatchObject([{ code: '1', msg: key('BOARDS_ELEMENT_NOT_FOUND') }]);
  errors.handleIgnoreEvent();
  // The same error is reported twice and shown twice, although it was ignored in between. An error
  // that ends a print is news for each print, unlike the low ink bottle above.
  for (const _ of ['print', 'the next one']) {
    report('error', 'RIP', 'PROCESS_FILE');
    expect(errors.errorModalList).toHaveLength(1);
    errors.handleIgnoreEvent();
  }
});

it('takes an alarm back when its cause is gone', () => {
  const { ext } = createFakePrinter();
  vi.spyOn(ext.ui, 'showDeviceErrorModal').mockReturnValue(undefined);
  ext.deviceCmdParsing({ data: { level: 'error', module: 'FILM', type: 'VALUE_LOW' } });
  const isShownAt = (busyDescription: string) => {
    ext.deviceCmdParsing({ url: '/device/status', data: { info: { deviceBusyState: { busyDescription } } } });
    return ext.deviceErrorManager.hasError;
  };
  // The report about what the printer is busy with may be older than the alarm.
  const reports = ['', 'BUSY_CLEAN', 'BUSY_FILM_INSUFFICIENT,BUSY_CLEAN', 'BUSY_FILM_INSUFFICIENT', ''];
  // The reports build on each other. The first two lack the matching busy state and prove nothing,
  // the next two contain it, and only its disappearance after that takes the alarm back.
  expect(reports.map(isShownAt)).toEqual([true, true, true, true, false]);
  // This alarm has no busy state.
  ext.deviceCmdParsing({ data: { level: 'fatal', module: 'BOARDS', type: 'ELEMENT_NOT_FOUND' } });
  // The film alarm is gone already, so what is still shown is the alarm of the boards. With no
  // busy state to watch, no report of this kind can clear it.
  expect(isShownAt('BUSY_CLEAN')).toBe(true);
});

it('tells how long its own job has been running, and fails when the time is unknown', async () => {
  const own = { id: 'b', clientId: 'me', currentStatus: 'PRINTING', processingTime: '754.5' };
  // The first task is printing too but belongs to another client, so its 5 must not be taken. The
  // printer's time may be text with a fraction: "754.5" becomes 755.
  const tasks: object[] = [{ ...own, clientId: 'other', processingTime: 5 }, own];
  const { ext } = createFakePrinter({ getDeviceTasks: () => ({ tasks }) });
  Object.assign(ext, { clientId: 'me' });
  expect(await ext.correctionProcessingTime()).toEqual({ time: 755 });
  // The task still has its time, but it only waits. A time counts as known only for a job that is
  // being printed.
  tasks[1] = { ...own, currentStatus: 'WAIT_PRINT' };
  await expect(ext.correctionProcessingTime()).rejects.toThrow('processingTime 不可用');
});

it('keeps the offer of a first calibration for the native screens, though a search for firmware has asked, too', async () => {
  const { ext } = createFakePrinter();
  // Replaces the check of the base class, so that the printer's own part runs without a real
  // search for firmware.
  vi.spyOn(Object.getPrototypeOf(FilmPrinterExt.prototype), 'checkFirmwareShouldUpdate').mockResolvedValue(
    {},
  );
  const isDue = vi.spyOn(ext.calibration, 'checkFirstCalibration').mockResolvedValue(false);
  // Says true once and false from then on. The first firmware search uses up that true, so it must
  // be kept for the native screens, and the second search must not overwrite it with false. They
  // get it once: true, then false.
  isDue.mockResolvedValueOnce(true);
  await ext.checkFirmwareShouldUpdate();
  await ext.checkFirmwareShouldUpdate();
  expect([await ext.checkFirstCalibration(), await ext.checkFirstCalibration()]).toEqual([true, false]);
});

it('shows the version of its main service when its firmware names no package', () => {
  const { ext } = createFakePrinter();
  const { laserService, mainService } = ext.config.boards;
  // The version is reported under `laserService` only, but it is shown as the printer's version
  // and listed under `mainService`.
  expect(ext.handleDeviceInfo({ firmware: { version: { [laserService]: '1.2.3' } } })).toMatchObject({
    version: '1.2.3',
    accessoriesFirmware: [{ contentVersion: '1.2.3' }],
    sub_version: { [mainService]: '1.2.3' },
  });
});

it('stays the printer that it is when it reports a new name alone', () => {
  const { ext } = createFakePrinter();
  const known = { snCode: 'SN1', mac: '02:00', machineType: 'PV230', printHead: 'I3200', ip: '10.0.0.2' };
  ext.deviceInfo = known;
  // The report has no serial number, address or model. Fields that it leaves out must keep their
  // values instead of becoming undefined, and the new name goes into both `name` and `deviceName`.
  ext.deviceCmdParsing({ url: '/device/info', data: { info: { deviceName: 'Shirts' } } });
  expect(ext.deviceInfo).toMatchObject({ ...known, name: 'Shirts', deviceName: 'Shirts' });
});

// Null means that the printer has told nothing, at either depth. It is not the same as having no
// roaster.
it.each([{ heater: null }, { heater: { connectState: null } }])(
  'keeps its known name and roaster when it reports %j',
  (status) => {
    const { ext } = createFakePrinter();
    const known = { name: 'Shirts', connectedRoaster: true };
    ext.deviceInfo = known;
    ext.deviceCmdParsing({ url: '/device/status', data: { info: status } });
    ext.deviceCmdParsing({ url: '/device/info', data: { info: { deviceName: null } } });
    expect(ext.deviceInfo).toMatchObject(known);
  },
);

it('without a copy in the cloud can still be connected', () => {
  const { ext } = createFakePrinter();
  // A missing attribute gives undefined instead of an error, so that connecting can go on without
  // the copy.
  expect(readCloudCopy({ attribute: null }, ext.config)).toBeUndefined();
});

it('shows its own report while the cloud still has an older state', async () => {
  const { ext } = createFakePrinter({
    getAllDeviceInfo() {
      // The printer reports its work while the question to the cloud is still open, so the copy
      // that follows is already out of date.
      ext.deviceMqttMsgParsing({ url: '/work/mode', data: { info: { mode: 'Work', subMode: 'working' } } });
      const statusInfo = { curMode: { mode: 'P_IDLE' }, tempHumidty: { temp: 20 } } as const;
      const copy = { deviceInfo: { name: 'Shirts' }, configInfo: {}, statusInfo };
      ext.updateMqttDeviceInfo(copy);
      return copy;
    },
  });
  ext.connector = { isMqttConnected: true } as never;
  // The second round starts with everything known from the first, and the old `P_IDLE` must not
  // win then, either. Mode and sub-mode come from the report, temperature and name from the copy.
  for (const _ of [1, 2]) {
    await ext.initDeviceInfo();
    expect(ext.deviceInfo).toMatchObject({ curStatus: 'Work', subMode: 'working', temp: 20, name: 'Shirts' });
  }
});

it('shows what it has reported since it was asked, not the older answer', async () => {
  const runningStatus = async () => {
    // Arrives after the question and before its answer. The answer loses only the field reported
    // since, `curStatus`; its `filmStatus` is still taken.
    ext.takeReported({ curStatus: 'Work' });
    return { curMode: { mode: 'P_IDLE', subMode: '' }, filmStatus: 1 };
  };
  const { ext } = createFakePrinter({ runningStatus });
  await ext.taskController.refreshRunningStatus();
  expect(ext.deviceInfo).toMatchObject({ curStatus: 'Work', filmStatus: 1 });
});

it('shows a setting only once the printer has taken it', async () => {
  const { ext } = createFakePrinter({ setSpeaker: () => Promise.reject(new Error('refused')) });
  await expect(ext.setSpeaker(40)).rejects.toThrow();
  expect(ext.deviceInfo.speakerVolume).toBeUndefined();
  await ext.setFillLight('30');
  // Kept as the text that was given, although the printer is sent the number 30.
  expect(ext.deviceInfo.filllight).toBe('30');
});

// White is 1.5 for each of 2 frames, so 3. No colour at all is still shown as 0.01. In the second
// row 0.129 and 0.1 make 0.229, which is cut to 0.22 and not rounded to 0.23; channels that are
// missing count as 0.
it.each([
  [{ C: 0, M: 0, Y: 0, K: 0, W: 1.5 }, 2, { color: 0.01, white: 3 }],
  [{ C: 0.129, M: 0.1 }, 1, { color: 0.22, white: 0 }],
])('estimates the ink %j of %i frames', (volumes, frames, estimate) => {
  expect(estimateInk(volumes, frames)).toEqual(estimate);
});

it.each([{}, { connectState: null }])(
  'keeps its roaster when it answers %j to the question for that',
  async (told) => {
    const { ext } = createFakePrinter({ getRoaster: async () => told });
    ext.deviceInfo = { connectedRoaster: true };
    await ext.updateRoasterInfo();
    expect(ext.deviceInfo.connectedRoaster).toBe(true);
  },
);

// An empty text is a clear no, and a refusal with a code counts as one, too. A timeout says
// nothing, so the roaster stays unknown and is not shown as missing.
it.each([
  ['has none', async () => ({ connectState: '' }), false],
  ['refuses the question', () => Promise.reject({ code: -1 }), false],
  ['does not answer', () => Promise.reject(new Error('timeout')), undefined],
])(
  'is shown without a roaster, or with an unknown one if its answer is lost: it %s',
  async (_, getRoaster, connectedRoaster) => {
    const { ext } = createFakePrinter({ getRoaster });
    await ext.updateRoasterInfo();
    expect(ext.deviceInfo.connectedRoaster).toBe(connectedRoaster);
  },
);

it.each([{ curStatus: 'Work' }, { deviceBusyState: { busyDescription: 'BUSY_BAKING_FILM' } }] as const)(
  'does not update its purifier during a print or while film is baked: %j',
  async (info) => {
    const updateAccessoryFirmware = vi.fn();
    const { ext } = createFakePrinter({ uploadAccessoryFirmware: () => true, updateAccessoryFirmware });
    ext.updateDeviceInfo(info);
    const burn = { file: { name: 'purifier.bin' }, offset: 0, total: 3, onProgress() {} };
    // The upload itself would succeed, so only the printer's state can keep the burn from being
    // ordered.
    const burning = burnAccessoryFirmwareDirect(ext, burn as never, { clock: createFakeClock() });
    await expect(burning).rejects.toMatchObject({ code: 'COMMON_BUSY' });
    expect(updateAccessoryFirmware).not.toHaveBeenCalled();
  },
);

it('is not updated while it cleans its heads', async () => {
  const updateFirmware = vi.fn();
  const { ext } = createFakePrinter({ updateFirmware });
  ext.deviceInfo = { deviceBusyState: { busyDescription: 'BUSY_CLEAN' } };
  const update = ext.firmware.upload({
    files: [{ id: ext.firmware.mainFirmware }] as never,
    onProgress() {},
  });
  await expect(update).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(updateFirmware).not.toHaveBeenCalled();
});

describe('after an update', () => {
  const id = 'kws-velmora-plus-firmware';
  const told = {
    version: '40.102.002.00.ht0',
    sub_version: { 'top-board-app': '2', 'heater-board-app': '1' },
  };

  // The heater board has version 1 where 2 is wanted, in all rows. That matters only with a
  // roaster connected, which is why the first row still counts as new. Without boards the row uses
  // the older printer version.
  it.each([
    ['all boards are new', {}, false, true],
    ['a board is old', { 'top-board-app': '1' }, false, false],
    ['the roaster has a heater of old firmware', {}, true, false],
    ['the printer is old', undefined, false, false],
  ])('%s', async (_, boards, connectedRoaster, isNew) => {
    const sub_version = { ...told.sub_version, ...boards };
    const version = boards ? told.version : '40.102.001.00.ht0';
    const { ext } = createFakePrinter({ deviceInfo: () => ({ version, sub_version }) });
    ext.deviceInfo = { connectedRoaster };
    ext.firmware.checkResult = {
      versionMap: { [id]: '40.102.2.0' },
      extras: [{ id, 'top-board-app': '2', 'heater-board-app': '2' }],
    } as never;
    expect(await ext.firmware.checkFirmwareVersion()).toBe(isNew);
  });

  it('of the purifier alone, the printer needs no new version', async () => {
    const { ext } = createFakePrinter();
    // The only chosen file is for the purifier and `versionMap` is empty, so there is no version
    // that the printer itself would have to reach.
    const files = [{ id: 'vyx-bigPurifier-firmware', checked: true }];
    ext.firmware.checkResult = { versionMap: {}, changeLog: [], files } as never;
    expect(await ext.firmware.checkFirmwareVersion()).toBe(true);
  });
});
