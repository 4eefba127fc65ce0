/*
 * Runs whole calibrations and nozzle compensations against a fake printer and checks three traces:
 * the orders it received, the messages sent to the native screens and the settings it keeps. A
 * test prepares the findings for the pictures, replaces single printer calls to make them fail,
 * hang or cancel the run, and then moves a fake clock forward. The later tests cover the cancel
 * and its repetitions, notices from the printer, the first offer of a calibration, and the files
 * kept on the phone.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { keepFailedPictures } from './failed-pictures';
import { createCalibratedPrinter } from './fake-calibration';
import { startNozzleCompensation } from './nozzle-compensation';

// Pauses, time limits and the silence of ten minutes pass only when a test advances the clock.
beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Findings of a run without trouble, by the name of the step. Each list holds the replies in the
 * order in which they are used. It is a function because tests change the lists, so each needs its
 * own.
 */
const measured = () => ({
  CamCali: [{ value: { X: 1, Y: 2 } }],
  nozzle: [{ paramStep: 7, paramWhiteY: 8 }],
  StepCali: [{ value: { stepper: 3 } }],
  WhiteYCali: [{ value: { dirY: 4 } }],
  PhysCali: [{ value: { phyLeft: 5, phyRight: 6 } }],
  XDirCali: [{ value: { colorC: 9, colorW: 10 } }],
});
/**
 * One millisecond is enough for a whole run when the fake printer reports at once, since the
 * asynchronous version also lets pending promises go on. Longer timers, such as the silence limit,
 * stay untouched.
 */
const settle = () => vi.advanceTimersByTimeAsync(1);
const results = (messages: [string, unknown][]) =>
  messages.filter(([type]) => type === 'ext:calibration:result').map(([, payload]) => payload);

it('goes through all steps, with one cleaning for blocked nozzles', async () => {
  const findings = measured();
  // Goes before the good reply, so the first check finds blocked nozzles and the check after the
  // cleaning succeeds.
  findings.nozzle.unshift({ detectStatus: 27 } as never);
  const { calibration, orders, messages, configs } = createCalibratedPrinter(findings);
  await calibration.startAutoCalibrationForNative();
  await settle();
  // An entry shows the action, then step, count and parameter as far as they were given. The 7 and
  // the 8 come from the nozzle findings: `paramStep` goes into the next order, `paramWhiteY` waits
  // for the one after it.
  expect(orders).toEqual([
    'clean',
    'CamCali 0 1',
    'store CamCali {"X":1,"Y":2}',
    'nozzle 1',
    'clean',
    'nozzle 1 2',
    'StepCali 2 1 7',
    'store StepCali {"stepper":3}',
    'WhiteYCali 3 1 8',
    'store WhiteYCali {"dirY":4}',
    'PhysCali 3 1',
    'store PhysCali {"phyLeft":5,"phyRight":6}',
    'XDirCali 4 1',
    'store XDirCali {"colorC":9,"colorW":10}',
    'end success',
  ]);
  expect(results(messages)).toMatchObject([{ result: 'success', failedType: null, errorCode: null }]);
  expect(configs.firstCalibrationCompleted).toBe(true);
  // Messages without this field give undefined, which is why it is among the expected values.
  const shown = messages.map(([, payload]) => (payload as { nozzSubStatus?: string }).nozzSubStatus);
  expect(new Set(shown)).toEqual(new Set(['NONE', 'DETECTING', 'CLEANING', 'RETRY', 'FINISHED', undefined]));
});

// Each row replaces the findings of one step and leaves the others good. Blocked nozzles need two
// replies: the first uses up the cleaning, the second ends the run with its own status, 28.
// Unreadable nozzle pictures count as a failure of the camera. A missing value and a null value
// both end in -1.
it.each([
  ['a camera that sees nothing', { CamCali: [{ code: 5 }] }, 'CamCali', 5],
  [
    'blocked nozzles',
    { nozzle: [{ detectStatus: 27 }, { detectStatus: 28, result: 'failed' }] },
    'nozzle',
    28,
  ],
  ['unreadable pictures of the nozzles', { nozzle: [{ code: 6 }] }, 'CamCali', 6],
  ['pictures that tell no value', { PhysCali: [{ value: { phyLeft: 5 } }] }, 'PhysCali', -1],
  ['a value that could not be measured', { StepCali: [{ value: { stepper: null } }] }, 'StepCali', -1],
  ['a failed alignment', { PhysCali: [{ result: 'failed', detectStatus: 3 }] }, 'PhysCali', 3],
])('ends as failed with %s', async (_, found, failedType, errorCode) => {
  const { calibration, messages, orders } = createCalibratedPrinter({ ...measured(), ...found });
  await calibration.startAutoCalibrationForNative();
  await settle();
  expect(results(messages)).toMatchObject([{ result: 'fail', failedType, errorCode }]);
  expect(orders.at(-1)).toBe('end failed');
});

it('ends as failed when the phone answers in an unknown form', async () => {
  const { ext, calibration, messages } = createCalibratedPrinter();
  // Here `calibResultInfo` is a plain object. The run has to end with a result instead of hanging
  // or storing the values.
  const answer = { code: 0, calibResultInfo: { value: { X: 1, Y: 2 } } };
  Object.assign(ext.deviceContext.zqm, { getDtfCameraCalibResultSync: async () => answer });
  await calibration.startAutoCalibrationForNative();
  await settle();
  expect(results(messages)).toMatchObject([{ result: 'fail', failedType: 'CamCali' }]);
});

// The last column is the time to wait. Refusals show at once, while silence is noticed only after
// 600,000 ms, so the test advances one millisecond more.
it.each([
  ['keeps no values', 'updateCalibData', 'CALIBRATION_NOT_STORED', 0],
  ['refuses an order', 'printCalibImage', 'CALIBRATION_REFUSED', 0],
  ['falls silent', undefined, 'CALIBRATION_NO_ANSWER', 600_000],
])('ends as failed when the printer %s', async (_, call, errorCode, ms) => {
  const { calibration, messages, apis } = createCalibratedPrinter(measured());
  // The numeric code matters: a rejected order without one would be reported as silence, not as a
  // refusal.
  if (call) apis[call] = () => Promise.reject({ code: 500, message: 'refused' });
  else apis.workHead = async () => ({});
  await calibration.startAutoCalibrationForNative();
  await vi.advanceTimersByTimeAsync(ms + 1);
  expect(results(messages)).toMatchObject([{ result: 'fail', errorCode }]);
});

it('goes on when the pictures of a step get lost on their way once', async () => {
  const { calibration, messages, apis } = createCalibratedPrinter(measured());
  // Only the first download fails. Later calls reach the fake's own function again.
  const download = vi.fn(apis.getCalibPicture).mockRejectedValueOnce(new Error('timeout'));
  apis.getCalibPicture = download;
  await calibration.startAutoCalibrationForNative();
  await settle();
  expect(results(messages)).toMatchObject([{ result: 'success' }]);
});

it('ends as failed when the connection is lost', async () => {
  const { ext, calibration, messages, apis } = createCalibratedPrinter(measured());
  // The cleaning is accepted but its end isn't reported, so the run is still waiting when the
  // connection goes.
  apis.workHead = async () => ({});
  await calibration.startAutoCalibrationForNative();
  ext.deviceInfo = { connected: false };
  // Checked without advancing the clock: the loss has to end the run immediately.
  expect(results(messages)).toMatchObject([{ result: 'fail', errorCode: 'COMMON_DISCONNECTED' }]);
});

it('stores and prints nothing after a cancel, whatever was under way', async () => {
  for (const moment of ['startCalibration', 'getCalibPicture', 'updateCalibData']) {
    const { calibration, apis, orders, messages } = createCalibratedPrinter(measured());
    const original = apis[moment]!;
    apis[moment] = (request) => {
      // Cancels in the middle of the call and then lets it finish, so the run resumes with a good
      // answer after its end. `completePrintCalib` tells no result, which is why the results stay
      // empty.
      calibration.completePrintCalib('failed');
      return original(request);
    };
    await calibration.startAutoCalibrationForNative();
    await settle();
    // Stores are left out, because in the last case the store request was already under way when
    // the cancel came. What remains must end with the cancel, with no chart or cleaning after it.
    const { length } = orders.filter((order) => !order.startsWith('store'));
    expect(orders.filter((order) => !order.startsWith('store'))[length - 1], moment).toBe('end failed');
    expect(results(messages), moment).toEqual([]);
  }
});

it('asks the printer again to stop, and tells the user when it does not', async () => {
  const { calibration, apis, ext, messages } = createCalibratedPrinter();
  const stop = vi.fn(() => Promise.reject(new Error('no')));
  apis.completePrintCalib = stop;
  const tell = vi.spyOn(ext, 'showMessage');
  // Works without a run: both controllers are undefined, so no newer run is seen and the cancel is
  // sent.
  calibration.completePrintCalib('failed');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(stop).toHaveBeenCalledTimes(3);
  const text = 't7k_app.calibration_not_stopped';
  // The outer list has one entry, so the user is warned once and not after each attempt.
  expect(tell.mock.calls).toMatchObject([[{ key: text }]]);
  // The calibration may have been started on native screens, so they get the warning, too.
  expect(messages).toContainEqual(['ext:native:toast', { text, type: 'warning' }]);
});

it('sends a lost cancel again before the first request has timed out', async () => {
  const { calibration, apis } = createCalibratedPrinter();
  // The first request stays open forever and the later ones succeed. Code that waited for the
  // first would hang.
  const stop = vi.fn(async () => {}).mockReturnValueOnce(new Promise(() => undefined));
  apis.completePrintCalib = stop;
  calibration.completePrintCalib('failed');
  await vi.advanceTimersByTimeAsync(4000);
  expect(stop).toHaveBeenCalledTimes(2);
  expect(await calibration.stopped).toBe(true);
});

it('tells the user that the printer may go on when the link breaks during the cancel', async () => {
  const { calibration, apis, ext } = createCalibratedPrinter();
  apis.completePrintCalib = async () => {
    // The link is still up when the cancel begins, which is the condition for the warning. After
    // the pause, the lost link prevents a further attempt.
    ext.connected = false;
    throw new Error('no link');
  };
  const tell = vi.spyOn(ext, 'showMessage');
  calibration.completePrintCalib('failed');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(tell.mock.calls).toMatchObject([[{ key: 't7k_app.calibration_not_stopped' }]]);
});

it('tells the user soon that a silent printer has not received the end, unless the cloud reaches it', async () => {
  const { calibration, apis, ext } = createCalibratedPrinter();
  apis.completePrintCalib = () => sleep(5000).then(() => Promise.reject(new Error('timeout')));
  const tell = vi.spyOn(ext, 'showMessage');
  calibration.completePrintCalib('failed');
  // The limit of 8000 ms is checked only when an attempt has failed. A request begun just before
  // it may take its 5000 ms more, which makes 13,000.
  await vi.advanceTimersByTimeAsync(13_000);
  expect(tell.mock.calls).toMatchObject([[{ key: 't7k_app.calibration_not_stopped' }]]);
  const requestByCloud = vi.fn(async () => ({}));
  ext.connector = { isLocalConnected: true, isCloudConnected: true, requestByCloud } as never;
  Object.assign(ext.config, { protocols: { network: [{ name: 'completePrintCalib' }] } });
  // With success there is no check that the printer has really left its calibration, as that
  // follows only a failed run.
  calibration.completePrintCalib('success');
  // Less than the 5000 ms after which the local call fails, so the confirmation can only have come
  // through the cloud.
  await vi.advanceTimersByTimeAsync(2000);
  expect(await calibration.stopped).toBe(true);
});

it('reads the pictures of a step once, and ignores notices of other steps', async () => {
  const { calibration, orders, apis } = createCalibratedPrinter(measured());
  // Records the chart but reports no end, so the test decides which notices arrive.
  apis.printCalibImage = async ({ data }) => void orders.push(String(data.action));
  await calibration.startAutoCalibrationForNative();
  await settle();
  // The first notice belongs to a step that isn't running, and the last repeats one whose pictures
  // are already being read. Only the middle one may lead to a store and a next order.
  for (const type of ['CALI_PHYS_FINISHED', 'CALI_CAM_FINISHED', 'CALI_CAM_FINISHED']) {
    void calibration.handleCalibrationSocketInfo(type);
  }
  await settle();
  expect(orders).toEqual(['clean', 'CamCali', 'store CamCali {"X":1,"Y":2}', 'nozzle']);
});

it('can begin once the printer has finished the work for which it refused the first try', async () => {
  const { calibration, ext, orders } = createCalibratedPrinter(measured());
  const cleaning = ext.turns.begin('care');
  // The refused try must leave no trace of a run. Otherwise the second call would take it for one
  // under way and return without ordering anything.
  await expect(calibration.startAutoCalibrationForNative()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  cleaning.end();
  await calibration.startAutoCalibrationForNative();
  await settle();
  expect(orders.at(-1)).toBe('end success');
});

it('tells the native screens when the printer ends the calibration itself', async () => {
  const { calibration, messages, apis } = createCalibratedPrinter(measured());
  // Without a run there is nothing to cancel, so the same notice sends no message here.
  void calibration.handleCalibrationSocketInfo('CALI_STOPPED');
  expect(messages).toEqual([]);
  apis.workHead = async () => ({});
  await calibration.startAutoCalibrationForNative();
  void calibration.handleCalibrationSocketInfo('CALI_STOPPED');
  expect(results(messages)).toMatchObject([{ result: 'cancelled', failedType: null }]);
});

it('leaves another phone’s calibration alone that follows its own', async () => {
  const { ext, calibration, apis, orders } = createCalibratedPrinter(measured());
  const report = (curStatus: string) => ext.updateDeviceInfo({ curStatus });
  apis.workHead = async () => ({});
  await calibration.startAutoCalibrationForNative();
  // The printer is in its calibration for 20 seconds, then idle, and the notice ends the run on
  // the phone.
  report('P_CALIBRATIPON');
  await vi.advanceTimersByTimeAsync(20_000);
  report('P_IDLE');
  void calibration.handleCalibrationSocketInfo('CALI_STOPPED');
  await vi.advanceTimersByTimeAsync(5000);
  // Forgets the orders of the own run, including its end. The mode reported next belongs to
  // someone else, and any order after it would disturb that calibration.
  orders.length = 0;
  report('P_CALIBRATIPON');
  await vi.advanceTimersByTimeAsync(5000);
  expect(orders).toEqual([]);
});

it('is offered once for each printer, and never to a calibrated one', async () => {
  const { calibration, ext, configs } = createCalibratedPrinter();
  expect([await calibration.checkFirstCalibration(), await calibration.checkFirstCalibration()]).toEqual([
    true,
    false,
  ]);
  ext.deviceInfo = { snCode: 'SN2' };
  configs.firstCalibrationCompleted = true;
  // The first reading of the settings gives nothing, though this printer is calibrated. A missing
  // answer must not be taken for a printer that was never calibrated.
  vi.spyOn(ext, 'getDeviceConfig').mockResolvedValueOnce(undefined);
  expect(await calibration.checkFirstCalibration()).toBe(false);
});

it('compensates blocked nozzles from the pictures before and after a cleaning', async () => {
  const { calibration, orders, ext } = createCalibratedPrinter({ nozzleCal: [{ nozzle: [4, 9] }] });
  const onResult = vi.fn();
  await startNozzleCompensation(calibration, onResult);
  await settle();
  // The two spaces stand for the step, which these orders don't have. The pictures are analysed as
  // `nozzleCal`, but the values are stored under `nozzle`.
  expect(orders).toEqual(['nozzle  1', 'clean', 'nozzle  2', 'store nozzle {"nozzle":[4,9]}', 'end success']);
  expect(onResult).toHaveBeenCalledExactlyOnceWith('success', 'nozzle');
  expect(ext.deviceInfo.isNozzleCompensate).toBe(true);
});

it('fails when the printer refuses to switch the compensation on', async () => {
  const { calibration, orders, ext } = createCalibratedPrinter({ nozzleCal: [{ nozzle: [4, 9] }] });
  // The measuring succeeds and only the switch fails. The caller must still hear of a failure, and
  // only once.
  ext.setDeviceConfig = async () => Promise.reject(new Error('refused'));
  const onResult = vi.fn();
  await startNozzleCompensation(calibration, onResult);
  await settle();
  expect(orders.at(-1)).toBe('end failed');
  expect(onResult).toHaveBeenCalledExactlyOnceWith('fail', 'nozzle');
});

it('keeps the pictures of the last few failures for the support', async () => {
  const { ext } = createCalibratedPrinter();
  const kept = new Set<string>();
  Object.assign(ext.fileHelper, {
    zipDir: async (_: string, archive: string) => kept.add(`/app/${archive}`),
    exists: async () => true,
    readdirSync: async () => [...kept],
    removeSync: async (path: string) => kept.delete(path),
  });
  for (let time = 1; time <= 7; time++) {
    // The archive's name ends with the time, so setting the clock makes the seven archives
    // distinguishable.
    vi.setSystemTime(time);
    await keepFailedPictures(ext, time % 2 ? 'nozzle' : 'CamCali', 'pictures');
  }
  // Five of seven remain, the newest ones. As the step names alternate, the limit holds for both
  // together and not for each name.
  const times = [...kept].map((path) => Number(/_(\d+)\.zip$/.exec(path)?.[1]));
  expect(times).toEqual([3, 4, 5, 6, 7]);
});

it('leaves no half of the printer’s calibration on a full phone, as the next print would use it', async () => {
  const { ext, calibration, configs } = createCalibratedPrinter();
  // Without a filled calibration, `updateFile` would return before writing and the test would
  // prove nothing.
  Object.assign(configs, { printerCali: { version: 1 } });
  const kept = new Set<string>();
  Object.assign(ext.fileHelper, {
    async write(path: string) {
      // The file exists before the error comes, as with a write that breaks off halfway. It has to
      // be removed again for the set to be empty.
      kept.add(path);
      throw new Error('no space left on the phone');
    },
    removeSync: async (path: string) => kept.delete(path),
  });
  await calibration.requests.updateFile();
  expect(kept).toEqual(new Set());
});
