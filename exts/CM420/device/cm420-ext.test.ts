/*
 * Tests Cm420Ext against a faked machine, on vitest's fake timers, so that waits of seconds or
 * minutes pass at once. Each test builds its extension with create, passing handlers for the
 * requests it cares about. It then feeds in states as reports or answers, moves the clock, and
 * looks at deviceInfo, at the requests sent or at the messages told to the native side. Many cases
 * turn on order: a report that arrives while a request is pending, an answer that gets lost, or a
 * link that drops halfway.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import type { DeviceApis } from '@/ext-framework/contract/device-api';
import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { fakeContexts, fakeLink } from '@/ext-framework/core/fake-ext';
import { cm420ApiTable } from '../api/table';
import { checker } from '../checks';
import { Cm420Ext } from './cm420-ext';
import { isInReach } from './motion';

beforeEach(() => {
  vi.useFakeTimers();
  // Storage that holds nothing and forgets what is written, so one test can't leave settings for
  // the next.
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
});
// Real timers and globals come back after each test, also after a failed one.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A Gavro without a machine. Requests that are not given are answered with an empty record. */
function create(apis: Record<string, (request?: never) => unknown> = {}) {
  const taskManager = { getTask: () => ({ id: '' }) };
  const utils = { storage: () => ({ get() {}, set() {} }), gtmDeviceException() {}, taskManager };
  const ext = new Cm420Ext(fakeContexts({ appContext: { utils } }), 'Mobile');
  ext.apis = new Proxy(apis, {
    // Any name yields an async function, so a handler that throws at once still shows up as a
    // rejected request. The handler is looked up at the time of the call.
    get: (known, name: string) => async (request: never) => (known[name] ? known[name](request) : {}),
  }) as unknown as DeviceApis;
  ext.connected = true;
  // The link is marked as up by hand, in the extension and in its info, since nothing here really
  // connects.
  ext.deviceInfo = { connected: true };
  // The spy is set after construction, so messages sent by the constructor are not among its
  // calls.
  return { ext, told: vi.spyOn(ext, 'emitExtMsg') };
}

test.each(['WorkPlay', 'a word of newer firmware'])(
  'in the middle of a job, idle counts only when nothing follows, such as %s',
  async (next) => {
    const { ext } = create();
    ext.status.syncProcessingStatus('WorkPlay');
    ext.status.syncProcessingStatus('Idle');
    // The first Idle has stood for 2000 ms when the next word arrives and withdraws it.
    await vi.advanceTimersByTimeAsync(2000);
    ext.status.syncProcessingStatus(next);
    // Long enough for the withdrawn Idle to show if its wait were still running, as 2500 ms
    // suffice for the one below.
    await vi.advanceTimersByTimeAsync(3000);
    expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
    ext.status.syncProcessingStatus('Idle');
    await vi.advanceTimersByTimeAsync(2500);
    expect(ext.deviceInfo.currentStatus).toBe('IDLE');
    // An end that is reported as an event shows as finished, and the Idle after it must not
    // replace that.
    ext.status.applyDeviceProcessEvent('finish', 'T1');
    ext.status.syncProcessingStatus('Idle');
    await vi.advanceTimersByTimeAsync(3000);
    expect(ext.deviceInfo.currentStatus).toBe('FINISH_PROCESS');
  },
);

test.each(['Error', 'Network', 'Measure'])(
  'a job is shown until the machine reports its end, as it may still burn while it reports %s',
  async (workState) => {
    const { ext } = create();
    ext.status.syncProcessingStatus('WorkPlay');
    ext.status.syncProcessingStatus(workState);
    // An undisturbed Idle shows within this time, so a word wrongly treated like Idle would have
    // ended the job by now.
    await vi.advanceTimersByTimeAsync(2500);
    expect(ext.processManager.state.stage).toBe('START_PROCESS');
  },
);

test('a moment of idleness that was over before the phone woke ends no job', async () => {
  const { ext } = create();
  const shown = vi.fn();
  // Collects the status of every update, because an IDLE shown only briefly would be gone by the
  // time of the final check.
  ext.on('UPDATE_DEVICE_INFO', ({ currentStatus }) => shown(currentStatus));
  ext.status.syncProcessingStatus('WorkPlay');
  ext.status.syncProcessingStatus('Idle');
  sleepPhone(60);
  // Comes straight after the sleep, before the test advances the clock again.
  ext.status.syncProcessingStatus('WorkPlay');
  await vi.advanceTimersByTimeAsync(3000);
  expect(shown).not.toHaveBeenCalledWith('IDLE');
});

test('a stop of the vibration that did not reach the machine is sent again', async () => {
  // The first stop gets a promise that never settles, like a request lost on its way. Later ones
  // are answered.
  const stop = vi.fn(async () => ({})).mockReturnValueOnce(new Promise(() => undefined));
  const { ext } = create({ stopCalibrationVibration: stop });
  // The expectation is attached before the clock moves, so the rejection finds a handler when it
  // comes. It is awaited only at the end.
  const ended = expect(ext.startCalibrationVibration('vertical')).rejects.toThrow('aborted');
  await vi.advanceTimersByTimeAsync(30_000);
  void ext.stopCalibrationVibration('vertical');
  await vi.advanceTimersByTimeAsync(4000);
  // The stop that stayed without an answer and its repetition make two.
  expect(stop).toHaveBeenCalledTimes(2);
  await ended;
});

test('a vibration that goes on while the link is lost is stopped when it is back', async () => {
  let isStopped = false;
  const stopCalibrationVibration = async () => {
    // Fails as long as the link is down, so isStopped can turn true only through a stop sent while
    // connected.
    if (!ext.connected) raiseCommonError(CommonError.DISCONNECTED);
    isStopped = true;
  };
  const { ext } = create({ stopCalibrationVibration });
  const ended = expect(ext.startCalibrationVibration('vertical')).rejects.toThrow('aborted');
  await vi.advanceTimersByTimeAsync(30_000);
  ext.onDisconnect();
  await vi.advanceTimersByTimeAsync(10_000);
  // Has to be set before the event, because the handler above looks at this flag when the stop
  // arrives.
  ext.connected = true;
  ext.emit('connected');
  await vi.advanceTimersByTimeAsync(1000);
  expect(isStopped).toBe(true);
  await ended;
});

test('a head reaches as deep as it is calibrated, whatever head another machine has', async () => {
  // Machine and head both get serial numbers of their own, so a depth stored for one must not turn
  // up for the other.
  const createWith = (sn: string, maxZVDistance: number) => {
    const { ext } = create({ downLoadConfig: () => ({ maxZVDistance }) });
    ext.deviceInfo = { snCode: `machine of ${sn}`, laserHeadInfo: { sn } };
    return ext;
  };
  const [first, second] = [createWith('H1', 20), createWith('H2', 30)];
  // Asked first, because isInReach answers at once and can't wait for a calibration to load.
  expect([await first.getZDistance(), await second.getZDistance()]).toEqual([20, 30]);
  // At z 25 the place is too deep for the first head, which reaches 20, but within the 30 of the
  // second. A mix-up would change one of the two results.
  expect([first, second].map((ext) => isInReach(ext, { x: 0, y: 0, z: 25 }))).toEqual([false, true]);
});

test.each([
  ['lost', () => Promise.reject(new Error('timeout'))],
  ['missing', () => undefined],
  ['empty', () => ''],
])('how deep a head reaches is known though any one answer for its calibration is %s', async (_, answer) => {
  for (const at of [1, 2]) {
    let asked = 0;
    // The value of at picks the request that goes wrong: the first in round one, the second in
    // round two. Any other request gives 20.
    const { ext } = create({ downLoadConfig: () => (++asked === at ? answer() : { maxZVDistance: 20 }) });
    // A different serial number per round keeps the second from profiting by what the first has
    // learned.
    ext.updateDeviceInfo({ snCode: `S${at}`, laserHeadInfo: { type: 'PRINTER', sn: 'INK' } });
    expect(await ext.getZDistance()).toBe(20);
  }
});

// Each row holds an answer that must make its check refuse, such as a head at 60 degrees or an ink
// quantity of 0.
test.each<[check: keyof typeof checker.device.rules, request: string, told: unknown]>([
  ['gapClose', 'lidState', { state: true }],
  ['palletState', 'getPalletState', true],
  ['laserTemperature', 'getLaserHeadTem', { temp: 60 }],
  ['inkLow', 'getPrinterInkStatus', { cInkQuantity: 0 }],
])('one lost answer lets no job past the check %s', async (check, request, told) => {
  let asked = 0;
  // The counter is 0 at the first request, which fails, and above 0 from then on, so only a
  // repeated request learns the truth.
  const answer = () => (asked++ ? told : Promise.reject(new Error('timeout')));
  const { ext } = create({ [request]: answer });
  // The state as the machine has last reported it.
  ext.updateDeviceInfo({ lidState: false, palletState: false, laserHeadInfo: { type: 'LASER_BLUE_10W' } });
  await checker.device.beforeCheck(ext, [check]);
  // A rule answers true when it stands in the way of the job.
  expect(await checker.device.rules[check].check(ext)).toBe(true);
});

test('a job whose machine is lost in a moment of idleness has not ended', async () => {
  const { ext } = create();
  ext.status.syncProcessingStatus('WorkPlay');
  ext.status.syncProcessingStatus('Idle');
  ext.onConnectStatusChange(false, false);
  // Longer than an Idle needs to show on a live link, so a wait that outlived the link would be
  // noticed.
  await vi.advanceTimersByTimeAsync(3000);
  expect(ext.deviceInfo.currentStatus).not.toBe('IDLE');
});

test('a machine that is connected again is asked until it tells its state', async () => {
  // An answer without a state is no failure, yet it must not end the asking.
  const getRunningStatus = vi.fn<() => object>(() => ({}));
  const { ext } = create({ getRunningStatus });
  ext.onConnectStatusChange(false, false);
  ext.onConnectStatusChange(true, false);
  await vi.advanceTimersByTimeAsync(4000);
  getRunningStatus.mockReturnValue({ state: 'WorkPlay' });
  // The first request came within the 4000 ms before and told no state. The second has to fall
  // into this last second, which gives the two calls counted below.
  await vi.advanceTimersByTimeAsync(1000);
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
  expect(getRunningStatus).toHaveBeenCalledTimes(2);
});

test.each([2, 8])(
  'a job that has begun while the link was lost shows, though %i answers are lost, too',
  async (lost) => {
    let left = lost;
    const { ext } = create({
      getRunningStatus() {
        // With 2 lost answers the first two requests throw and the third tells WorkPlay.
        if (left-- > 0) throw new Error('the link is gone');
        return { state: 'WorkPlay' };
      },
    });
    // The state from before the loss is a different one, so START_PROCESS can come only from a
    // later answer.
    ext.status.takeWorkState('WorkReady');
    ext.events.onDisconnect();
    await ext.initDeviceInfo();
    ext.deviceInfo = { connected: true };
    // Allows five seconds for each lost answer: 10 s for 2 of them and 40 s for 8.
    await vi.advanceTimersByTimeAsync(lost * 5000);
    expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
  },
);

test('a machine that has reported nothing since its reconnect is asked before its head moves', async () => {
  // No state has been reported to this extension, so the refusal has to come from asking the
  // machine.
  const { ext } = create({ getRunningStatus: () => ({ state: 'WorkPlay' }) });
  await expect(ext.homeLaserHead()).rejects.toMatchObject({ toast: { type: 'warning' } });
});

test('what a machine reports while it is asked counts more than its older answers', async () => {
  const { ext } = create({
    getConfigs: () => ({ gapCheck: true }),
    getRunningStatus: () => ({ state: 'Idle' }),
    workingInfo: async () => {
      // Holds this answer back for 10 ms and then lets a report and a changed setting come in.
      // Both contradict the answers of the other two requests and have to win.
      await vi.advanceTimersByTimeAsync(10);
      ext.status.takeWorkState('WorkPlay');
      await ext.setConfigs({ gapCheck: false });
    },
  });
  await ext.initDeviceInfo();
  await vi.advanceTimersByTimeAsync(3000);
  expect(ext.deviceInfo).toMatchObject({ currentStatus: 'START_PROCESS', config: { gapCheck: false } });
});

test('a switch that its user flips while the machine is asked for all of them does not jump back', async () => {
  const { ext } = create({
    async getConfigs() {
      // The user's change falls between the request and its answer, which makes the slantEnable in
      // that answer outdated. The untouched beepEnable is still taken from it.
      await ext.setConfigs({ slantEnable: false });
      return { slantEnable: true, beepEnable: true };
    },
  });
  await ext.getConfigs();
  expect(ext.deviceInfo.config).toEqual({ slantEnable: false, beepEnable: true });
});

// Two ways of asking for the state, which have to treat a report that overtakes the answer alike.
test.each([
  ['that is back', (ext: Cm420Ext) => ext.status.reseed()],
  ['that has kept silent', (ext: Cm420Ext) => ext.processManager.renewWorkState()],
])('a job that begins while a machine %s is asked is shown', async (_, ask) => {
  const { ext } = create({
    getRunningStatus: () => {
      // The report arrives before the request returns, so the Idle below is already old when it is
      // read.
      ext.status.takeWorkState('WorkPlay');
      return { state: 'Idle' };
    },
  });
  await ask(ext);
  await vi.advanceTimersByTimeAsync(3000);
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
});

// Each row gives the answer first and then the report that comes in while it is pending. Either
// one speaking of a job is enough to refuse.
test.each([
  ['begins', 'Idle', 'WorkPlay'],
  ['rests for a moment', 'WorkPlay', 'Idle'],
])(
  'a job of another phone that %s while the machine is asked keeps other orders away',
  async (_, ...told) => {
    const [state, reported] = told;
    const { ext } = create({
      getRunningStatus: () => {
        ext.status.takeWorkState(reported);
        return { state };
      },
    });
    // The check has to weigh the answer and the report together: going by the answer alone would
    // pass the first row, going by the report alone the second.
    await expect(ext.checkIdle()).rejects.toMatchObject({ toast: { type: 'warning' } });
  },
);

test('aiming laser and measuring mode also end through the cloud while the LAN keeps silent', async () => {
  // Neither fails nor answers, so an order that waited for the LAN alone would hang for good.
  const silent = () => new Promise(() => undefined);
  const { ext } = create({ weakLaser: silent, closeMeasureDistanceMode: silent });
  const requestByCloud = vi.fn(async () => ({}));
  ext.connector = { isLocalConnected: true, isCloudConnected: true, requestByCloud } as never;
  const ended = Promise.all([ext.weakLaser(false), ext.stopMeasureDistance()]);
  await vi.advanceTimersByTimeAsync(2000);
  // One request through the cloud for each of the two orders.
  expect(requestByCloud).toHaveBeenCalledTimes(2);
  // Both orders resolve although their LAN requests are still open.
  await ended;
});

test('a cancelled frame leaves no aiming laser on, though the machine reports no end', async () => {
  const weakLaser = vi.fn(async () => ({}));
  const { ext } = create({ weakLaser, getRunningStatus: () => ({ state: 'Idle' }) });
  ext.frame.session.start();
  // The frame session is already started, so this report is what switches the aiming laser on.
  ext.status.syncProcessingStatus('WorkReady');
  await vi.advanceTimersByTimeAsync(100);
  expect(weakLaser).toHaveBeenLastCalledWith({ data: { enable: true } });
  // Not awaited, because the clock has to move on before the cancelling can get any further.
  void ext.processManager.cancelProcessing();
  await vi.advanceTimersByTimeAsync(1000);
  expect(weakLaser).toHaveBeenLastCalledWith({ data: { enable: false } });
});

test('what a machine reports while the cloud is asked counts more than the copy of the cloud', async () => {
  const { ext } = create({
    getAllDeviceInfo: () => {
      // The live report comes in before the copy of the cloud, which still says Idle and must not
      // replace it.
      ext.status.takeWorkState('WorkPlay');
      ext.takeLastReports({ attribute: { '/v1/platform/device/state': { mode: 'Idle' } } });
    },
  });
  ext.connector = { isMqttConnected: true } as typeof ext.connector;
  await ext.initDeviceInfo();
  await vi.advanceTimersByTimeAsync(3000);
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
});

test('a machine that burns does not pass for idle because the cloud has missed its start', async () => {
  const { ext } = create({
    getAllDeviceInfo: () =>
      ext.takeLastReports({ attribute: { '/v1/platform/device/state': { mode: 'Idle' } } }),
    // The cloud's copy and the machine's own answer disagree here without any live report, and the
    // machine's answer has to win.
    getRunningStatus: () => ({ state: 'WorkPlay' }),
  });
  ext.connector = { isMqttConnected: true } as typeof ext.connector;
  await ext.initDeviceInfo();
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
});

test('a lid that is open again once the machine is connected is not told to be closed', () => {
  const { ext, told } = create();
  ext.connected = false;
  // While the link is down the lid goes from open to closed and back to open. Only where it ends
  // may count when the link returns.
  for (const lidState of [true, false, true]) ext.updateDeviceInfo({ lidState });
  ext.emit('connected');
  expect(told).not.toHaveBeenCalledWith('ext:cm420:lidClosed', expect.anything());
});

test('a machine that is lost while it is asked stays lost', async () => {
  const { ext } = create({
    getRunningStatus: () => ({ state: 'WorkPlay' }),
    workingInfo: async () => {
      await vi.advanceTimersByTimeAsync(10);
      // The link drops while this request is pending. The WorkPlay told in the same round must not
      // bring the machine back to life.
      ext.onDisconnect();
    },
  });
  ext.device = fakeLink();
  await ext.initDeviceInfo();
  expect(ext.deviceInfo.currentStatus).toBe('DISCONNECT');
});

test('the last reports of the cloud leave the id by which the cloud knows the machine', () => {
  const { ext } = create();
  ext.deviceInfo = { deviceId: 'cloud' };
  const table = cm420ApiTable(ext);
  // Counts distinct names, so a duplicate would lower the number. Adding or removing a request
  // means changing it here, too.
  expect(new Set(table.map(({ name }) => name)).size).toBe(68);
  const attribute = {
    '/v1/platform/device/machine-info': { deviceId: 'own', sn: 'S1', ip: { 'wlan0-ip': '10.0.0.7' } },
    '/v1/platform/device/state': { mode: 'WorkPlay' },
    '/v1/project/peripheral/pallet': { state: 'off' },
  };
  // Relies on the request for all device info being the first entry of the table.
  table[0]!.transformResult!({ attribute });
  // The id named by the machine lands in machineDeviceId while deviceId stays 'cloud', and sn is
  // taken over as snCode.
  expect(ext.deviceInfo).toMatchObject({
    deviceId: 'cloud',
    machineDeviceId: 'own',
    snCode: 'S1',
    ip: '10.0.0.7',
    version: '1.0.0',
    accessoriesFirmware: [{ contentId: 'vyx-cm420-firmware', contentVersion: '1.0.0' }],
    status: { workStatus: 'WorkPlay' },
  });
  // A pallet report that only says 'off' must not be read as a pallet state.
  expect(ext.deviceInfo.palletState).toBeUndefined();
});

test('a head whose answer got lost is asked for again, and is not taken for the one before', async () => {
  const getLaserHeadInfo = vi.fn<() => object>(() => ({ type: 'LASER_RED_3W' }));
  // Only the first request fails. Any later one finds the red head.
  getLaserHeadInfo.mockImplementationOnce(() => {
    throw new Error('the link is gone');
  });
  const { ext } = create({ getLaserHeadInfo });
  // The head known from before, which must not be left standing when the first answer is lost.
  ext.updateDeviceInfo({ laserHeadInfo: { type: 'LASER_BLUE_40W' } });
  await ext.events.onConnected();
  // False means that the head does not stand in the way of a job. The check has to ask again to
  // find that out.
  expect(await ext.checker.device.rules.processHead.check(ext)).toBe(false);
  expect(ext.deviceInfo.laserHeadInfo).toEqual({ type: 'LASER_RED_3W' });
});

test('a new head is told to the native side though an answer gets lost while the machine looks what it is', async () => {
  const getLaserHeadInfo = vi.fn<() => object>(() => ({ type: 'LASER_BLUE_40W' }));
  // The answers come in this order: a type that is still being recognised, a failed request, then
  // the settled head.
  getLaserHeadInfo.mockReturnValueOnce({ type: 'RECOGNIZE' }).mockImplementationOnce(() => {
    throw new Error('timeout');
  });
  const { ext, told } = create({ getLaserHeadInfo });
  // Not awaited yet, since the probe sleeps between its readings and the faked clock has to be
  // moved first.
  const settled = ext.head.settle();
  await vi.advanceTimersByTimeAsync(1000);
  expect(await settled).toBe('settled');
  expect(told).toHaveBeenLastCalledWith(
    'ext:cm420:laserHeadInfo',
    expect.objectContaining({ type: 'LASER_BLUE_40W' }),
  );
});

test('two settings that are changed at once are both known', async () => {
  const { ext } = create();
  // Both requests are under way before either has ended. If each merged into a copy of the
  // settings taken at its start, the later one would wipe out the other.
  await Promise.all([ext.setConfigs({ beepEnable: true }), ext.setConfigs({ slantEnable: true })]);
  expect(ext.deviceInfo.config).toEqual({ beepEnable: true, slantEnable: true });
});

// Each row holds the machine's answer, the options of the check and whether the order may go
// ahead. Upgrade is free only with allowUpgrading, and an answer without a state hinders nothing.
test.each([
  [{ state: 'Upgrade' }, { allowUpgrading: true }, true],
  [{ state: 'Upgrade' }, {}, false],
  [{ state: 'Idle', motion_status: true }, {}, false],
  [{ state: 'Sleep' }, {}, true],
  [{}, {}, true],
])('a machine that tells %o is free for %o: %s', async (running, options, isFree) => {
  const { ext } = create({ getRunningStatus: () => running });
  const busy = { toast: { text: 'device.cm420.deviceBusy', type: 'warning' } };
  // The catch turns a refusal into a value, so one comparison covers both outcomes: undefined when
  // free, the warning when busy.
  expect(await ext.checkIdle(options).catch((error) => error)).toEqual(isFree ? undefined : busy);
});

test('a machine at work that does not answer is not free', async () => {
  const { ext } = create({ getRunningStatus: () => Promise.reject(new Error('too late')) });
  // Nothing is known of a job yet, so the failed request lets the order pass.
  await ext.checkIdle();
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  // The same silence refuses once a job is shown as running.
  await expect(ext.checkIdle()).rejects.toMatchObject({ toast: { type: 'warning' } });
});

// The rows sit close to the limits: for the red head 24.96 passes and 24.94 does not, which differ
// once rounded to one decimal. The blue head still passes at 42 but not at 42.1, an unknown
// temperature refuses nothing, and the printer passes even at 90.
test.each([
  ['LASER_RED_3W', 24.96, undefined],
  ['LASER_RED_3W', 24.94, 'CM420_RED_LASER_PREHEAT'],
  ['LASER_RED_3W', 40.1, 'CM420_LASER_TEMP_TOO_HIGH'],
  ['LASER_BLUE_10W', 42, undefined],
  ['LASER_BLUE_10W', 42.1, 'CM420_LASER_TEMP_TOO_HIGH'],
  ['LASER_BLUE_10W', undefined, undefined],
  ['PRINTER', 90, undefined],
])('the head %s may work at %s degrees, or is refused as %s', async (type, temp, code) => {
  const { ext } = create({ getLaserHeadTem: () => ({ temp }) });
  ext.updateDeviceInfo({ laserHeadInfo: { type } });
  const isRefused = await ext.checker.device.rules.laserTemperature.check(ext);
  // The rule itself only says yes or no, so the code is asked for after a refusal, to tell a head
  // that is too cold from one too hot.
  expect(isRefused ? ext.resolveCheckCode('laserTemperature') : undefined).toBe(code);
});

// Each place breaks one limit only: too far in x, below zero in y, below zero in z, and too deep
// in z.
test.each([
  { x: 9000, y: 0, z: 0 },
  { x: 0, y: -100, z: 0 },
  { x: 0, y: 0, z: -1 },
  { x: 0, y: 0, z: 40 },
])('nobody outside sends the head to %o', async (place) => {
  const goto = vi.fn();
  const { ext } = create({ goto });
  await expect(ext.gotoPosition(place)).rejects.toThrow("can't get to");
  // The refusal has to come before any order to move is sent.
  expect(goto).not.toHaveBeenCalled();
});

test('the live picture ends although the machine takes no stop', async () => {
  const { ext } = create({ setCameraLive: () => Promise.reject(new Error('disconnected')) });
  const closeMediaStream = vi.fn();
  ext.connector = { closeMediaStream } as never;
  // The failure still reaches the caller, but it must not keep the stream from being closed.
  await expect(ext.setCameraLive('near', 'stop')).rejects.toThrow('disconnected');
  expect(closeMediaStream).toHaveBeenCalledOnce();
});

test('a place beyond the bed is never measured', async () => {
  const goto = vi.fn();
  const { ext } = create({ goto, getRunningStatus: () => ({ state: 'Idle' }) });
  // With a known head and an idle machine, the place itself is the only reason left to refuse.
  ext.updateDeviceInfo({ laserHeadInfo: { type: 'LASER_BLUE_10W' } });
  await expect(ext.accurateMeasure({ x: 50, y: 400 })).rejects.toThrow("can't get to");
  expect(goto).not.toHaveBeenCalled();
});

describe('a firmware update', () => {
  const found = {
    shouldUpdate: true,
    latestVersion: '1.0.1',
    files: [{ id: 'vyx-cm420-firmware', fileSize: 10, checked: true }],
    totalSize: 10,
    versionMap: {},
  } as unknown as FirmwareCheckResult;

  // The version is what the machine tells when asked, and workStatus is the state it reports after
  // the upload. Together they decide how the update ends.
  function begin(version: string, workStatus = 'Idle') {
    const made = create({ deviceInfo: () => ({ version }), getRunningStatus: () => ({ state: 'Idle' }) });
    const { ext, told } = made;
    const { firmware } = ext;
    vi.spyOn(firmware, 'download').mockImplementation(async ({ onProgress }) => {
      // Half of the download shows as 25 in the expected steps, as downloading takes up the first
      // 50 percent.
      onProgress(0.5);
      return [{ ...found.files[0]!, blob: new Blob() }] as never;
    });
    vi.spyOn(firmware, 'uploadMainFirmware').mockImplementation(async (_, __, ___, onProgress) => {
      // A complete upload shows as 98, and the rest is kept for the success.
      onProgress(1);
      ext.status.takeWorkState(workStatus);
    });
    // Turns each progress message into one line such as 'running download 25' and leaves out
    // fields that are undefined.
    const steps = () =>
      told.mock.calls.flatMap(([type, payload]) => {
        if (type !== 'ext:update:firmware') return [];
        const { status, step, progress, error } = payload as Record<string, unknown>;
        return [[status, step, progress, error].filter((field) => field !== undefined).join(' ')];
      });
    // The update is already running when this returns. Its promise goes along inside the object,
    // so the caller chooses when to wait for it.
    return { ...made, steps, started: ext.startFirmwareUpdate(found) };
  }

  test('tells its steps, and is the only one', async () => {
    const { ext, steps, started } = begin('1.0.1');
    await expect(ext.startFirmwareUpdate(found)).rejects.toMatchObject({ code: 2 });
    await started;
    // The start has resolved, but the update still waits for the new version, so a further one is
    // refused as before.
    await expect(ext.startFirmwareUpdate(found)).rejects.toMatchObject({ code: 2 });
    await vi.advanceTimersByTimeAsync(30_000);
    expect(steps()).toEqual([
      'running download 0',
      'running download 25',
      'running upload 50',
      'running upload 98',
      'running updating 98',
      'success success 100',
    ]);
    expect(ext.deviceInfo.version).toBe('1.0.1');
  });

  test.each([
    { what: 'there is nothing newer', offer: { shouldUpdate: false } },
    { what: 'it was found for another machine', offer: { files: [{ id: 'vyx-ew550-firmware' }] } },
  ])('fails at once when $what', async ({ offer }) => {
    const { ext, told } = create();
    const download = vi.spyOn(ext.firmware, 'download');
    // Looking for an update again finds nothing either, so the offer handed in is all there is to
    // go by.
    vi.spyOn(ext.firmware, 'checkHasUpdate').mockResolvedValue(null);
    await ext.startFirmwareUpdate({ ...found, ...offer } as FirmwareCheckResult);
    // Moves no time and only lets pending promises run, which shows that the failure does not wait
    // for a timer.
    await vi.advanceTimersByTimeAsync(0);
    const failure = { status: 'fail', progress: 0, step: 'failed', error: 'download' };
    // Compares all messages, so a download step told before the failure would break it.
    expect(told.mock.calls).toEqual([['ext:update:firmware', expect.objectContaining(failure)]]);
    expect(download).not.toHaveBeenCalled();
    // A lock that stayed held would make checkIdle refuse later orders.
    expect(ext.firmware.lock.isHeld).toBe(false);
  });

  test.each([
    { state: 'Idle', waits: 25_000, more: 15_000 },
    { state: 'Upgrade', waits: 300_000, more: 1_700_000 },
  ])('with the old version in the state $state fails after $waits ms', async ({ state, waits, more }) => {
    // The machine keeps telling 1.0.0 while 1.0.1 is expected, so the update can end only by
    // running out of time.
    const { steps, started } = begin('1.0.0', state);
    await started;
    // An idle machine is still waited for at 25 s and given up by 40 s. One that reports Upgrade
    // is still waited for at 300 s and given up by 2000 s.
    await vi.advanceTimersByTimeAsync(waits);
    expect(steps().at(-1)).toBe('running updating 98');
    await vi.advanceTimersByTimeAsync(more);
    expect(steps().at(-1)).toBe('fail failed 98 update');
  });
});
