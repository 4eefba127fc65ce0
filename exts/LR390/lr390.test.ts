/*
 * Drives a fake LR390 through reports, connections and uploads, and checks what ends up in its
 * device info, its alarms and its refusals. createLaser builds the machine with stubbed requests;
 * each case then feeds it through entry points such as deviceCmdParsing, onConnected or the
 * processor, and reads deviceInfo or spies. The steps inside a test depend on their order, because
 * flags and powers from an earlier report or connection stay on the machine object. A new object
 * per case keeps the cases apart.
 */
import { expect, test, vi } from 'vitest';
import { Lr390Class4Ext } from '../LR390-CLASS-4/lr390-class-4-ext';
import { withDeviceChecks } from '../laser/checks/guard';
import { createFakeLaser, useFakePage } from '../laser/fake-laser';
import { safetyKeySkus } from '../laser/installation';
import { Lr390Ext } from './lr390-ext';

useFakePage({ isNative: true });

/**
 * Derived from the second parameter of createFakeLaser, so the stubs follow whatever the fake
 * accepts.
 */
type Apis = NonNullable<Parameters<typeof createFakeLaser>[1]>['apis'];

const editions = { 'CLASS-1': Lr390Ext, 'CLASS-4': Lr390Class4Ext };
type Edition = keyof typeof editions;

/**
 * The stubs in `apis` are spread after getConfigs, so a test can replace that answer too. Both
 * editions are typed as Lr390Ext, which lets one test body serve either class.
 */
function createLaser(edition: Edition = 'CLASS-1', apis: Apis = {}) {
  const fileHelper = {
    // No file counts as present on the phone, whatever path is asked for.
    exists: async () => false,
    writeData: async () => undefined,
    removeSync: async () => undefined,
    rename: async () => undefined,
    readBlob: async () => new Blob(['job']),
  };
  // The calibration case below expects a path that starts with /data/app, so the part up to the
  // first slash of the double one must be gone by then.
  const appDataPath = 'localhost//data/app';
  const getConfigs = () => ({ secondOffsetFlag: true });
  return createFakeLaser<Lr390Ext>(editions[edition], {
    apis: { getConfigs, ...apis },
    deviceContext: { fileHelper, appDataPath },
  });
}

const [sku] = safetyKeySkus['LR390-CLASS-4'];

// The last column tells whether one closed sensor of the two is enough. It is, except for a
// CLASS-4 whose sku is in the list of safety keys.
test.each<[Edition, object, boolean]>([
  ['CLASS-1', {}, true],
  ['CLASS-4', {}, true],
  ['CLASS-4', { sku }, false],
])('a %s of %o with one closed sensor has a closed lid: %s', async (edition, info, isClosed) => {
  const ext = createLaser(edition);
  ext.deviceInfo = info;
  ext.md?.checkSupportMD();
  // The list may hold more than one entry of this name; the last one is examined.
  const gapStatus = ext.config.protocols.networkNew(ext).findLast(({ name }) => name === 'gapStatus')!;
  expect(gapStatus.transformResult!({ stateMCU: 'off', stateRK3562: 'on' })).toMatchObject({
    gapClose: isClosed,
  });

  const report = (type: string, sensor: string) => ({ level: 'notice', module: 'GAP', type, info: sensor });
  // After these two reports the sensors disagree, RK3562 open and MCU closed, which is the same
  // mixed state as in the answer above.
  ext.deviceCmdParsing({ data: report('OPEN', 'RK3562') });
  ext.deviceCmdParsing({ data: report('CLOSE', 'MCU') });
  expect(ext.deviceInfo.gapClose).toBe(isClosed);
  // Now both sensors have reported open, so the lid is open for every row. This report comes by
  // the other channel and has to reach the same state.
  ext.deviceMqttMsgParsing({ url: '/gap/status', data: report('OPEN', 'MCU') });
  expect(ext.deviceInfo.gapClose).toBe(false);
  // A report that names no sensor stands for the whole lid: it closes even the row with the sku,
  // where both sensors were open before.
  ext.deviceMqttMsgParsing({ url: '/gap/status', data: { type: 'CLOSE' } });
  expect(ext.deviceInfo.gapClose).toBe(true);
});

test('a key that was put back while the machine was out of reach keeps no job from it', async () => {
  const ext = createLaser();
  // The callback runs after the checks have passed, so 'sent' proves that none of them refused.
  const upload = () => withDeviceChecks('uploadGCode').run(ext, () => 'sent');
  ext.deviceCmdParsing({ data: { level: 'notice', module: 'MACHINE_LOCK', type: 'OPEN' } });
  await expect(upload()).rejects.toMatchObject({ code: 'COMMON_NO_KEY_LOCK' });
  // No report tells that the key is back. The new connection by itself has to lift the refusal.
  ext.onDisconnect();
  await ext.onConnected();
  expect(await upload()).toBe('sent');
});

test.each<Edition>(['CLASS-1', 'CLASS-4'])(
  'a %s with old firmware gets no frame ahead of a job',
  async (edition) => {
    const uploadWalkBorder = vi.fn();
    const ext = createLaser(edition, { uploadWalkBorder });
    ext.programs.sent = { folder: 'task/T1/', design: { processMode: 'LASER_PLANE', elementsData: [] } };
    vi.spyOn(ext.programs, 'read').mockResolvedValue('G0');
    // Stops the upload at the packing step. Expecting exactly this error below proves that the run
    // got that far; otherwise an earlier failure would also leave uploadWalkBorder uncalled.
    vi.spyOn(ext.processor, 'createTarFile').mockRejectedValue(new Error('that is all'));
    await expect(ext.processor.uploadGCodeCore({ hasTaskId: false })).rejects.toThrow('that is all');
    expect(uploadWalkBorder).not.toHaveBeenCalled();
  },
);

test('an alarm of the UV laser waits for the next job, until the machine is connected anew', async () => {
  const ext = createLaser();
  // Replaces the display of the alarm, so that the calls can be counted without side effects.
  const raise = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
  const upload = () => withDeviceChecks('uploadGCode').run(ext, () => 'sent');
  const hear = () =>
    ext.deviceCmdParsing({ data: { level: 'error', module: 'LASER_HEAD', type: 'TMP_HIGH' } });
  hear();
  expect(raise).not.toHaveBeenCalled();
  // From here on a job is under way, so the flag left by the earlier report must refuse the
  // upload.
  ext.orders.begin('job');
  await expect(upload()).rejects.toMatchObject({ key: 'uvLaserTempHigh' });
  // The machine repeats its report.
  hear();
  // The whole list of calls is compared: two reports and one refused upload together give a single
  // alarm.
  expect(raise.mock.calls).toEqual([[expect.objectContaining({ title: 't7k_uv_laser_overtemperature' })]]);

  const answer = async () => ({});
  const apis = { deviceInfo: answer, getConfigs: answer, getMotionDelayTimeData: answer };
  // Initialising again stands for a new connection. It must drop the remembered alarm, since no
  // report of a cooler laser has arrived.
  await ext.init({ apis: apis as never, connectIdentity: '', closeConnect() {} }, 'WIFI');
  expect(await upload()).toBe('sent');
});

test('a job that loses its exhaust fan is told of it until that is back', () => {
  const ext = createLaser();
  const raise = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
  const withdraw = vi.spyOn(ext.deviceErrorManager, 'withdrawError');
  const hear = (type: string) =>
    ext.deviceCmdParsing({ data: { level: 'notice', module: 'SMOKING_FAN', type } });
  hear('DEVICE_REMOVE');
  expect(raise).not.toHaveBeenCalled();
  // The fan is put back before the job starts, so the next removal is a change from present to
  // absent.
  hear('DEVICE_ADD');
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  hear('DEVICE_REMOVE');
  expect(raise).toHaveBeenCalledWith(expect.objectContaining({ code: 'SMOKING_FAN' }));
  // Forgets the calls so far, so that the expectation below can be met only by the fan's return
  // during the job.
  withdraw.mockClear();
  hear('DEVICE_ADD');
  expect(withdraw).toHaveBeenCalledWith('SMOKING_FAN');
});

test('the same holds when the fan was taken off, or put back, while the phone slept', async () => {
  const fan = { smokingFanStatus: true };
  // Hands out a copy on each request. With the shared object, the machine would see the later
  // change of `fan` without asking again.
  const ext = createLaser('CLASS-1', { smokingFanStatus: () => ({ ...fan }) });
  const raise = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
  const withdraw = vi.spyOn(ext.deviceErrorManager, 'withdrawError');
  await ext.onConnected();
  // The order matters: the first round loses the fan and raises the alarm, the second brings it
  // back and withdraws it. Hence one raised alarm in total.
  for (const isThere of [false, true]) {
    ext.onDisconnect();
    fan.smokingFanStatus = isThere;
    ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
    withdraw.mockClear();
    await ext.onConnected();
    expect(withdraw.mock.calls.flat().includes('SMOKING_FAN')).toBe(isThere);
  }
  expect(raise.mock.calls).toEqual([[expect.objectContaining({ code: 'SMOKING_FAN' })]]);
});

/**
 * Powers expected when the machine tells none. A file replaces them one by one: { S: 100 } changes
 * customFocusPower from 120 to 100 and leaves 35 and 125.
 */
const powers = { customFocusPower: 120, smallWalkBorderPower: 35, largeWalkBorderPower: 125 };
const refuse = () => Promise.reject(new Error('only in the LAN'));

// The stub ignores which file is asked for, so each request of a row gets the same answer. The
// hardware version appears once as the text '1' and once as the number 1, and both must count as
// the cheaper hardware, whose frame power without a file is 53 instead of 125.
test.each<[string, Edition, object, NonNullable<Apis>[string], object]>([
  ['what the machine keeps', 'CLASS-1', {}, () => ({ S: 100 }), { ...powers, customFocusPower: 100 }],
  ['defaults without a road for files', 'CLASS-1', {}, refuse, powers],
  ['defaults for a machine without the file', 'CLASS-4', {}, () => undefined, { customFramePower: 125 }],
  [
    'its calibration on cheaper hardware',
    'CLASS-1',
    { hardwareVersion: '1', snCode: 'SN1' },
    () => ({ F: 90 }),
    {
      largeWalkBorderPower: 90,
      isPassThrough: true,
      flCalibForBigBluePath: 'LR390/SN1/fl_calib_BIG_BLUE.json',
      flCalibBigBluePath: '/data/app/LR390/SN1/fl_calib_BIG_BLUE.json',
    },
  ],
  [
    'no calibration when that is missing',
    'CLASS-4',
    { hardwareVersion: 1 },
    refuse,
    { customFramePower: 53, isPassThrough: true, flCalibBigBluePath: undefined },
  ],
])('connects and frames with %s', async (_, edition, info, downLoadConfig, expected) => {
  const ext = createLaser(edition, { downLoadConfig });
  ext.deviceInfo = info;
  await ext.onConnected();
  expect(ext.deviceInfo).toMatchObject(expected);
});

test('a machine that only the cloud has reached tells its powers once it is in the LAN', async () => {
  let isLocal = false;
  // isLocal is read at the time of each request, so it has to be switched before the second status
  // change asks for the file.
  const ext = createLaser('CLASS-4', { downLoadConfig: () => (isLocal ? { F: 90 } : refuse()) });
  await ext.onConnected();
  ext.onConnectStatusChange(false, true);
  isLocal = true;
  ext.onConnectStatusChange(true, true);
  // The status change is not awaited, so the test polls until the power has arrived.
  await vi.waitFor(() => expect(ext.deviceInfo.customFramePower).toBe(90));
});

test('a machine whose files got lost at the connection is asked for them again before a frame', async () => {
  const downLoadConfig = vi.fn().mockRejectedValue(new Error('timeout'));
  const ext = createLaser('CLASS-1', { downLoadConfig });
  // Must resolve although the download fails: lost files don't break the connection.
  await ext.onConnected();
  downLoadConfig.mockResolvedValue({ F: 90 });
  await ext.processor.beforeGenerate();
  expect(ext.deviceInfo.largeWalkBorderPower).toBe(90);
});

test.each([
  ['lost', refuse],
  ['empty', async () => undefined],
])(
  'the focus is measured by the power that the machine keeps, also if one answer is %s',
  async (_, first) => {
    const readPowers = vi.fn(async () => ({ S: 100 }) as object | undefined).mockImplementationOnce(first);
    const ext = createLaser('CLASS-1', {
      // Only the request for this file goes through readPowers. Otherwise a request for another
      // file could use up the one bad answer.
      downLoadConfig: ({ params }: { params: { filename: string } }) =>
        params.filename === 'local_ir_S.json' ? readPowers() : {},
    });
    await ext.onConnected();
    expect(ext.deviceInfo.customFocusPower).toBe(100);
  },
);

test('a machine whose file fails once frames with the powers that it has told before', async () => {
  const downLoadConfig = vi.fn().mockReturnValue({ F: 90 });
  const ext = createLaser('CLASS-4', { downLoadConfig });
  await ext.onConnected();
  ext.onDisconnect();
  // The second connection gets no file, yet the 90 from the first must stay and not fall back to
  // 125.
  downLoadConfig.mockRejectedValue(new Error('timeout'));
  await ext.onConnected();
  expect(ext.deviceInfo).toMatchObject({ largeWalkBorderPower: 90, customFramePower: 90 });
});

test('a machine without its exhaust fan warns, and burns all the same', async () => {
  const uploadGcodeConfig = vi.fn();
  const ext = createLaser('CLASS-1', { uploadGcodeConfig });
  const raise = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
  vi.spyOn(ext.processor, 'createTarFile').mockResolvedValue();
  ext.programs.sent = { folder: 'task/T1/' };
  ext.useNewProtocol = true;
  // One upload with the fan and one without: both reach uploadGcodeConfig, and the second adds the
  // single warning.
  for (const type of ['DEVICE_ADD', 'DEVICE_REMOVE']) {
    ext.deviceCmdParsing({ data: { level: 'notice', module: 'SMOKING_FAN', type } });
    await ext.processor.uploadGCodeCore();
  }
  expect(raise.mock.calls).toEqual([[expect.objectContaining({ code: 'SMOKING_FAN' })]]);
  expect(uploadGcodeConfig).toHaveBeenCalledTimes(2);
});
