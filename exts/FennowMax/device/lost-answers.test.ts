/*
 * Runs the extension of one machine against a scripted device whose answers fail, hang, come late
 * or contradict newer reports. Each test builds its own extension with create(), replaces some
 * device calls, triggers an action or a machine message, and then checks what the extension shows
 * or refuses. A common thread is that a lost answer leaves a value unknown: old knowledge must not
 * stand in for it, and the machine has to be asked again. Where questions are repeated by timers,
 * a fake clock is moved past the moment they are due.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { DeviceApis } from '@/ext-framework/contract/device-api';
import { LONGEST_REST_MS } from '@/ext-framework/contract/job-stages';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { fennowMaxCheckRules } from '../checks/rules';
import { FennowMaxExt } from './fennow-max-ext';

// Reads find nothing and writes are dropped, so no test can pick up through localStorage what an
// earlier one kept.
beforeEach(() => vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} }));
afterEach(() => vi.unstubAllGlobals());

/** Connected, closed and free, with a probe that measures 25 mm. */
function create(readHead: () => Promise<object>) {
  const utils = {
    storage: () => ({ get() {}, set() {} }),
    gtmDeviceException() {},
    taskManager: { getTask: () => ({ id: '' }) },
  };
  const ext = new FennowMaxExt(fakeContexts({ appContext: { utils } }), 'Mobile');
  const getProcessHeadType = vi.fn(readHead);
  const apis: Record<string, () => Promise<unknown>> = {
    getProcessHeadType,
    getStatus: async () => ({ curMode: { mode: 'P_IDLE' } }),
    isResetInterrupt: async () => false,
    // The machine answers in tenths of a millimetre, so 250 is 25 mm. The tests expect 18.2 with
    // head 3, because the offset of that head's probe, 6.8 mm, is taken off.
    measure: async () => ({ value: 250 }),
  };
  // Calls without a script resolve to an empty object, so a test names just the answers it cares
  // about. There is no set trap: Object.assign on ext.apis writes through to the inner record, and
  // the new function is found from the next call on.
  ext.apis = new Proxy(apis, {
    get: (known, name: string) => known[name] ?? (async () => ({})),
  }) as unknown as DeviceApis;
  ext.connected = true;
  ext.deviceInfo = { connected: true, usbKeyIsLock: true, gapCover: true };
  ext.updateReactiveData('drawerStatus', true);
  return { ext, getProcessHeadType };
}

test('a head whose answer got lost is asked for again, and refuses nothing for good', async () => {
  let isLost = true;
  const { ext, getProcessHeadType } = create(async () => {
    if (isLost) throw new Error('the link is gone');
    return { driving: 3, drivingLock: 1 };
  });
  // Resolves although the question fails. The loss shows up later, when something needs the head.
  await ext.head.getHeadType();
  await expect(ext.measure()).rejects.toMatchObject({
    key: 'drivingLock',
    message: 't7k_app.failed_please_try',
  });
  // A calibration for another head could set the paper on fire.
  await expect(ext.uploadCalibLaserGcode(5)).rejects.toThrow('does not tell its head');
  // From here the device answers, but the test doesn't ask for the head itself: measure() has to
  // do that, or it would go on refusing.
  isLost = false;
  expect(await ext.measure()).toBe(18.2);
  // Forgets the counted calls but keeps the implementation, so the check below covers the second
  // measurement alone: a head that is known is not asked for again.
  getProcessHeadType.mockClear();
  expect(await ext.measure()).toBe(18.2);
  expect(getProcessHeadType).not.toHaveBeenCalled();
});

test('a machine that does not tell whether its head has to be homed homes it first', async () => {
  const { ext } = create(async () => ({ driving: 3, drivingLock: 1 }));
  expect(await ext.moves.checkResetInterrupt()).toBe(false);
  // Null means that the machine doesn't know. Boolean(null) would read as "no homing needed",
  // which is why checkResetInterrupt tests for null separately.
  ext.apis = { isResetInterrupt: async () => null } as unknown as DeviceApis;
  expect(await ext.moves.checkResetInterrupt()).toBe(true);
});

test('moves and jobs do not wait for a homing whose end was not heard', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { ext } = create(async () => ({ driving: 3, drivingLock: 1 }));
  let isHoming = true;
  Object.assign(ext.apis!, { isHomingZ: async () => isHoming });
  await ext.resetHome();
  // The homing is asked about at 20, 35 and 50 s. At 25 s the first question has been answered
  // with "still homing", so the run must go on.
  await vi.advanceTimersByTimeAsync(25_000);
  expect(ext.runs.isUnderWay()).toBe(true);
  isHoming = false;
  // Now at 40 s, past the question at 35 s. Its answer clears loadingResetHomeButton, which ends
  // the run without any report from the machine.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(ext.runs.isUnderWay()).toBe(false);
  expect(ext.deviceInfo.loadingResetHomeButton).toBe(false);
});

test('what a machine answers late about one homing does not end the next', async () => {
  const { ext } = create(async () => ({ driving: 3, drivingLock: 1 }));
  let answer!: (isHoming: boolean) => void;
  // The question stays open until the test calls answer(), so a second homing can begin in
  // between.
  Object.assign(ext.apis!, { isHomingZ: () => new Promise((resolve) => (answer = resolve)) });
  await ext.resetHome();
  const asked = ext.moves.checkHoming();
  // Ends the first homing. The next resetHome() sets the loading flag again, so the flag alone
  // can't tell the two apart: checkHoming also compares the homing object it started with.
  ext.resetOriginHomeStatus();
  await ext.resetHome();
  answer(false);
  await asked;
  expect(ext.runs.isUnderWay()).toBe(true);
  expect(ext.deviceInfo.loadingResetHomeButton).toBe(true);
});

test('a head that changes while the machine answers is not taken for the one before', async () => {
  const answers: ((head: object) => void)[] = [];
  const { ext } = create(() => new Promise((resolve) => void answers.push(resolve)));
  const first = ext.head.getHeadType();
  const change = ext.head.updateHeadParams('driving');
  answers[0]!({ driving: 2, drivingLock: 1 });
  // The second question need not go out at once. Without this wait, answers[1] could still be
  // undefined.
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  answers[1]!({ driving: 3, drivingLock: 1 });
  await Promise.all([first, change]);
  expect(ext.page.driving).toBe(3);
  // What is derived from the head has to follow the newer answer too, not just its code.
  expect(ext.deviceInfo).toMatchObject({ power: 20, laserPower: 'laser_20W' });
});

test('a calibration needs a head, also when its kind is not named', async () => {
  // Code 0 is an empty slot.
  const { ext } = create(async () => ({ driving: 0 }));
  Object.assign(ext.apis!, { connectInfo: async () => ({ drawerStatus: true }) });
  ext.deviceInfo = { smokingFan: true };
  expect(await ext.calibCheck()).toEqual([false, 'calibCheckHead']);
});

test('a lid does not count as open because the machine’s answer got lost', async () => {
  const { ext } = create(async () => ({ driving: 3, drivingLock: 1 }));
  const connectInfo = vi.fn(async () => ({
    ...{ gapCover: true, usbKeyIsLock: true, smokingFan: true, purifierStatus: false },
    ...{ drawerStatus: true, heightenStatus: false, heightenDoorStatus: false },
  }));
  Object.assign(ext.apis!, { connectInfo });
  // Fails the first call alone; later ones get the answer above.
  connectInfo.mockRejectedValueOnce(new Error('the link is gone'));
  // Undefined is "not known", unlike false, which is an open lid and must refuse the measurement.
  ext.deviceInfo = { usbKeyIsLock: undefined, gapCover: undefined };
  await ext.fitted.updateConnectInfo();
  ext.fitted.updateBoardInfo();
  await ext.head.getHeadType();
  expect(await ext.measure()).toBe(18.2);
  ext.deviceInfo = { gapCover: false };
  await expect(ext.measure()).rejects.toMatchObject({ key: 'gap' });
  // The lost question and one that was answered. The refusal for the open lid needed no third.
  expect(connectInfo).toHaveBeenCalledTimes(2);
});

test('a lid that was closed before the link was lost does not count as closed', async () => {
  const { ext } = create(async () => ({ driving: 3, drivingLock: 1 }));
  // create() had told of a closed lid. After the reconnection the first question fails, so that
  // old value is all there is to fall back on, and using it would start the probe under a lid that
  // is now open.
  ext.events.onDisconnect();
  const connectInfo = vi.fn(async () => ({ gapCover: false, usbKeyIsLock: true, drawerStatus: true }));
  Object.assign(ext.apis!, { connectInfo });
  connectInfo.mockRejectedValueOnce(new Error('the machine still starts'));
  ext.connected = true;
  await ext.events.onConnected();
  await expect(ext.measure()).rejects.toMatchObject({ key: 'gap' });
});

test('a base board that was taken out does not count as fitted because one answer got lost', async () => {
  const { ext } = create(async () => ({ driving: 3, drivingLock: 1 }));
  const connectInfo = vi.fn(async () => ({ drawerStatus: false, heightenStatus: false }));
  Object.assign(ext.apis!, { connectInfo });
  ext.updateDeviceInfo({ drawerStatus: true, heightenStatus: false });
  ext.fitted.updateBoardInfo();
  connectInfo.mockRejectedValueOnce(new Error('timeout'));
  // True means that a board is still needed, although the last state that was heard had the drawer
  // fitted.
  expect(await fennowMaxCheckRules.isNeedHeightenOrDrawer!.check(ext, [])).toBe(true);
});

test('a frame whose sheet has gone with the link is not framed again', async () => {
  const { ext } = create(async () => ({ driving: 3, drivingLock: 1 }));
  const uploadGcode = vi.fn(async () => ({}));
  Object.assign(ext.apis!, { uploadGcode });
  await ext.startWalkBorder('G0X1');
  ext.work.handleProcessingStatusChange('WORK_FINISHED');
  await vi.waitFor(() => expect(uploadGcode).toHaveBeenCalledTimes(2));
  ext.events.onDisconnect();
  // Connected again, so that a missing link can't be what keeps the frame from being sent.
  ext.connected = true;
  ext.work.handleProcessingStatusChange('WORK_FINISHED');
  // Nothing signals that an upload did not happen, so one that was wrongly started gets 50 ms to
  // show up.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(uploadGcode).toHaveBeenCalledTimes(2);
});

test.each([
  ['back', 'DISCONNECT'],
  ['new', undefined],
] as const)('a machine that is %s and at first does not tell its state is asked again', async (_, before) => {
  const { ext } = create(async () => ({ driving: 3, drivingLock: 1 }));
  const getStatus = vi.fn(async () => ({ curMode: { mode: 'Work', subMode: 'working' } }));
  getStatus.mockRejectedValueOnce(new Error('the link is gone'));
  Object.assign(ext.apis!, { getStatus });
  ext.deviceInfo = { currentStatus: before };
  vi.useFakeTimers();
  await ext.events.onConnected();
  // The failed question leaves the status as it was; the change below comes from a later question
  // that a timer sends.
  expect(ext.deviceInfo.currentStatus).toBe(before);
  await vi.advanceTimersByTimeAsync(3000);
  vi.useRealTimers();
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
});

test('a job that is sent while the machine is asked keeps its task', async () => {
  const { ext } = create(async () => ({ driving: 3, drivingLock: 1 }));
  const getTaskId = async () => {
    // The new task arrives while the question is open, so the answer "last" is already out of date
    // when it comes back.
    ext.updateDeviceInfo({ taskId: 'next' });
    return 'last';
  };
  Object.assign(ext.apis!, { getStatus: async () => ({ curMode: { mode: 'P_IDLE' } }), getTaskId });
  await ext.processing.readState();
  expect(ext.deviceInfo.taskId).toBe('next');
});

test('a machine whose LAN has fallen silent tells through the cloud that it has stopped', async () => {
  const { ext } = create(async () => ({ driving: 3, drivingLock: 1 }));
  // Neither resolves nor rejects, as a silent link does, so just a time limit can get past it.
  const never = () => new Promise<never>(() => undefined);
  Object.assign(ext.apis!, { getStatus: never, getTaskId: never });
  const requestByCloud = vi.fn(async ({ name }: { name: string }) =>
    name === 'getStatus' ? { curMode: { mode: 'P_IDLE' } } : '',
  );
  ext.connector = { isLocalConnected: true, isCloudConnected: true, requestByCloud } as never;
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Not awaited yet: its time limit hangs on the fake clock, and awaiting it before the clock
  // moves would never return.
  const read = ext.processing.readState();
  await vi.advanceTimersByTimeAsync(3000);
  await read;
  expect(ext.deviceInfo.currentStatus).toBe('IDLE');
});

test.each([
  ['the LAN is back', true, 0],
  ['only the cloud is left', false, 0],
  ['only the cloud is left, and loses the first answers', false, 2],
])('the end of a job that nobody has reported is told when %s', async (_, isLocal, lost) => {
  const { ext } = create(async () => ({ driving: 3, drivingLock: 1 }));
  const getStatus = vi.fn(async () => ({ curMode: { mode: 'P_IDLE' } }));
  // Each pass lets one more call fail. The wait below grows by 2 s for each: two lost answers add
  // 4 s.
  for (let left = lost; left > 0; left--) getStatus.mockRejectedValueOnce(new Error('the link is gone'));
  Object.assign(ext.apis!, { getStatus });
  const job = { taskId: 'T1', snCode: 'A1', stage: 'START_PROCESS' };
  const put = async (record: object) => Object.assign(job, record);
  // The store is static and shared by all process managers, so it has to be put back for the tests
  // that follow.
  const before = BaseProcessManager.getTaskStore();
  onTestFinished(() => BaseProcessManager.setTaskStore(before));
  BaseProcessManager.setTaskStore({ getAll: async () => [job], get: async () => job, put } as never);
  ext.deviceInfo.snCode = job.snCode;
  const told = vi.spyOn(ext, 'emitExtMsg');
  ext.work.updateModeChange({ mode: 'Work', taskId: 'T1' });
  ext.work.handleProcessingStatusChange('WORK_STARTED');
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // The opposite of what is reported below, so that the report is a real change of the local link.
  ext.deviceInfo.localConnected = !isLocal;
  ext.work.noteTask('');
  ext.updateDeviceInfo({ gapCover: true });
  // The other road has told nothing.
  ext.onConnectStatusChange(isLocal, true);
  await vi.advanceTimersByTimeAsync(LONGEST_REST_MS + lost * 2000);
  expect(told).toHaveBeenCalledExactlyOnceWith(
    'ext:native:toast',
    expect.objectContaining({ type: 'warning' }),
  );
});

test.each([
  ['goes on', ['working'], 'START_PROCESS'],
  ['has ended unheard', ['idle'], 'IDLE'],
  ['has ended unheard, with its machine busy for long,', [...Array(7).fill('busy'), 'idle'], 'IDLE'],
  ['has ended while the machine answered', ['working, until it is idle', 'idle'], 'IDLE'],
])('a job that %s behind a moment of idleness is shown so', async (_, answers, shown) => {
  const { ext } = create(async () => ({}));
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const tell = (type: string, info: object) =>
    ext.deviceCmdParsing({ module: 'STATUS_CONTROLLER', type, info });
  const getStatus = async () => {
    const answer = answers.shift();
    if (answer === 'busy') throw new Error(answer);
    // The idle report comes before the answer that still says "working". That answer is older than
    // the report and must not settle the matter, so another question has to follow.
    if (answer?.endsWith('until it is idle')) tell('MODE_CHANGE', { mode: 'P_IDLE' });
    return { curMode: answer === 'idle' ? { mode: 'P_IDLE' } : { mode: 'Work', subMode: 'working' } };
  };
  Object.assign(ext.apis!, { getStatus, getTaskId: async () => 'T1' });
  // Worked out before the first question, as getStatus takes entries off the list. Seven busy
  // answers and an idle one give 8 × 2.5 = 20 s.
  const time = answers.length * 2500;
  tell('WORK_STARTED', { taskId: 'T1' });
  tell('MODE_CHANGE', { mode: 'P_IDLE' });
  // One idle report doesn't end the job; the machine is asked first.
  expect(ext.job.state).toMatchObject({ stage: 'START_PROCESS', taskId: 'T1' });
  await vi.advanceTimersByTimeAsync(time);
  expect(ext.job.state.stage).toBe(shown);
});

test.each(['2', 2, '3', null, undefined])('a flame of the level %s is told', async (info) => {
  const { ext } = create(async () => ({}));
  // Keeps the real handler from running, as just what it is given matters here. Any level, even a
  // missing one, has to arrive as 2.
  const told = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
  ext.deviceCmdParsing({ module: 'FIRE_RECOGNITION', type: 'FIND_EXCEPTION', info });
  expect(told).toHaveBeenCalledWith(expect.objectContaining({ type: 'fire', fireLevel: 2 }));
});
