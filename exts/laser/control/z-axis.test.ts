/*
 * Drives the head, focus and pointer orders of a fake laser and checks what reaches its machine
 * and how each call settles. Each test hands `createFakeLaser` only the API functions it needs; a
 * function that never settles plays a silent machine, one that throws plays a lost answer. Most
 * cases then interfere at a chosen moment, with a stop, a lost link, a job or a sleep of the
 * phone, and compare the recorded orders. Where real waits would be too long, fake timers are
 * switched on before the laser is created and switched back when the test ends.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { sleep } from '@/common/timing';
import { Lr390Ext } from '../../LR390/lr390-ext';
import { createFakeLaser, useFakePage } from '../fake-laser';

useFakePage();
type Laser = ReturnType<typeof createFakeLaser>;

// `targetFor` adds `PLANE_LOW_LIMIT` before it compares with 0 and `AXIS_END`, so the limits apply
// to the axis and not to the height itself. NaN makes both comparisons false, which the negated
// range check turns into a failure.
it.each([Number.NaN, 151, -9])('the head does not go to %s mm above the bed', async (height) => {
  const focusControl = vi.fn();
  const ext = createFakeLaser(undefined, { apis: { focusControl } });
  await expect(ext.focusCalibration.focusMoveZ(height)).rejects.toMatchObject({ code: 'LR_FOCUS_FAIL' });
  await expect(ext.handFocus(height)).rejects.toMatchObject({ code: 'LR_FOCUS_FAIL' });
  expect(focusControl).not.toHaveBeenCalled();
});

// Each row starts from 10, 17.2 and 0.2 and spoils one value: the thickness, then the power, then
// the plate. A check that got lost can't hide behind another one.
it.each([
  { power: 10, plate: 17.2, thickness: 140 },
  { power: 101, plate: 17.2, thickness: 0.2 },
  { power: 10, plate: 1.72, thickness: 0.2 },
])('no focus is engraved with %o', async ({ power, plate, thickness }) => {
  const uploadGcode = vi.fn();
  const ext = createFakeLaser<Lr390Ext>(Lr390Ext, { apis: { uploadGcode } });
  const engraved = ext.focusCalibration.uploadFocusGcode(power, plate, thickness);
  await expect(engraved).rejects.toMatchObject({ code: 'LR_CALIB_ENGRAVE_FAIL' });
  expect(uploadGcode).not.toHaveBeenCalled();
});

it('a head whose machine keeps silent in the LAN is stopped through the cloud, and its focus mode ended', async () => {
  // Neither resolves nor rejects, so an order that relied on the LAN alone would hang here.
  const silent = () => new Promise(() => undefined);
  const ext = createFakeLaser(undefined, { apis: { focusControl: silent, modeSwitch: silent } });
  const requestByCloud = vi.fn(async () => ({}));
  Object.assign(ext, { connector: { isLocalConnected: true, isCloudConnected: true, requestByCloud } });
  await ext.control.endFocus();
  // Matching an array also compares its length: exactly two requests, and the stop goes ahead of
  // the idle mode.
  expect(requestByCloud.mock.calls).toMatchObject([
    [{ name: 'focusControl' }, { data: { action: 'stop' } }],
    [{ name: 'modeSwitch' }, { data: { state: 'P_IDLE' } }],
  ]);
});

it.each([
  ['is homed', (ext: Laser) => ext.control.resetZ()],
  ['is set to a height', (ext: Laser) => ext.control.controlZ(5)],
])('no job begins while the head %s', async (_, move) => {
  // The orders are answered but no end of the move is reported, so the head counts as moving until
  // `stopZ`.
  const ext = createFakeLaser(undefined, {
    apis: { focusControl: async () => ({}), modeSwitch: async () => ({}) },
  });
  // The stop below makes this move reject, which is expected and must not fail the test.
  const moved = move(ext).catch(() => undefined);
  const start = vi.fn(async () => undefined);
  const job = ext.delivery.orderJob(ext.delivery.beginJob(), 'T1', start);
  // Leaves a job that doesn't wait for the head enough time to start wrongly.
  await sleep(20);
  expect(start).not.toHaveBeenCalled();
  await ext.control.stopZ();
  await Promise.all([moved, job]);
  expect(start).toHaveBeenCalled();
});

it('a homing that waits ends with the LAN, and the move before it goes on', async () => {
  const focusControl = vi.fn(async () => ({}));
  const ext = createFakeLaser(undefined, { apis: { focusControl } });
  ext.connected = true;
  // Holds the turn, so the homing below waits in `whenMovable` and has not sent its order yet.
  const before = ext.runs.begin('move');
  const homed = expect(ext.control.resetZ()).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
  // The first call reports the LAN as present, so the second one is a real loss of it, with the
  // cloud still there.
  for (const isLocal of [true, false]) ext.onConnectStatusChange(isLocal, true);
  await homed;
  expect(focusControl).not.toHaveBeenCalled();
  await before.end();
});

it('a move that is refused while a frame is being sent does not keep the head from the next one', async () => {
  const ext = createFakeLaser(undefined, { apis: { focusControl: async () => Promise.reject({ code: 7 }) } });
  const frame = ext.turns.begin('make');
  await expect(ext.control.resetZ()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  frame.end();
  // The machine's own code shows that the order was sent. Had the refused move left `abandon` set,
  // `isMoving` would refuse this one ahead of any order.
  await expect(ext.control.resetZ()).rejects.toEqual({ code: 7 });
});

it.each([
  ['is homed', (ext: Laser) => ext.control.resetZ()],
  ['is set to a height', (ext: Laser) => ext.handFocus(5)],
])('a head that %s without an answer to its order does not go on behind the failure', async (_, move) => {
  const orders: string[] = [];
  const focusControl = async ({ data }: { data: { action: string } }) => {
    // Questions for the height don't move the head, so they stay out of the list.
    if (data.action !== 'coord') orders.push(data.action);
    if (data.action === 'goTo') throw new Error('Network Error');
  };
  const ext = createFakeLaser(undefined, { apis: { focusControl } });
  await expect(move(ext)).rejects.toBeDefined();
  expect(orders).toEqual(['goTo', 'stop']);
});

it.each([
  ['is homed', (ext: Laser) => ext.control.resetZ()],
  ['is set to a height', (ext: Laser) => ext.handFocus(5)],
  ['focuses', (ext: Laser) => ext.autoFocus()],
])(
  'a head that %s without reporting its end is stopped before the user is told, but not after a sleep',
  async (_, move) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const stop = vi.fn();
    const focusControl = async ({ data }: { data: { action: string } }) => data.action === 'stop' && stop();
    const ext = createFakeLaser(undefined, { apis: { focusControl } });
    ext.useNewProtocol = true;
    // Answers how many stops had been sent at the moment the move failed; a later stop doesn't
    // count. The text for a success can't equal a number, so a move that wrongly succeeds fails
    // the comparison too.
    const stopsAfter = async (sleptSeconds: number) => {
      stop.mockClear();
      const stopsUntilTold = move(ext).then(
        () => 'it has worked',
        () => stop.mock.calls.length,
      );
      await vi.advanceTimersByTimeAsync(1000);
      sleepPhone(sleptSeconds);
      // More than twice the 60 s that `MOVE_MS` grants a move for its report.
      await vi.advanceTimersByTimeAsync(130_000);
      return stopsUntilTold;
    };
    expect([await stopsAfter(0), await stopsAfter(600)]).toEqual([1, 0]);
  },
);

it('an auto focus whose last move gets no answer has failed, and does not count as stopped by the user', async () => {
  const focusControl = async ({ data }: { data: { action: string } }) => {
    if (data.action === 'goTo') throw new Error('Network Error');
    return { value: 20 };
  };
  const ext = createFakeLaser(undefined, { apis: { focusControl } });
  // Both camera steps succeed, so the failure can only come from the `goTo` that follows them.
  Object.assign(ext.camera, { coarseFocus: async () => ({}), preciseFocus: async () => 3 });
  await expect(ext.autoFocus()).rejects.toMatchObject({ code: 'LR_FOCUS_FAIL' });
});

it.each([
  ['that a job has kept from its machine', { code: 'COMMON_BUSY' }],
  ['whose order got lost', new Error('timeout')],
])('a homing %s has failed, though the head stands there', async (_, failure) => {
  // The machine will report exactly the target, so a homing that trusted the height alone would
  // pass. `home` asks for it only once the order was answered or a height reported, and here
  // neither happens.
  const z = createFakeLaser().control.targetFor(5);
  const focusControl = async ({ data }: { data: { action: string } }) =>
    data.action === 'goTo' ? Promise.reject(failure) : { value: z };
  const ext = createFakeLaser(undefined, { apis: { focusControl } });
  // Without a link `home` would skip its question for the height, and the test would prove
  // nothing.
  ext.connected = true;
  await expect(ext.control.resetZ(5)).rejects.toBe(failure);
});

it.each([null, '', 'abc', -7])('a pointer power of %o leaves the blue laser off', async (focusPower) => {
  const command = vi.fn();
  const ext = createFakeLaser(undefined, { apis: { command } });
  ext.deviceInfo = { focusPower } as object;
  await ext.control.setBlueLightPosition({ x: 1, y: 2 });
  // Looks at the last command only, so others may go ahead of it. Unchecked, 'abc' or -7 would end
  // up behind the S.
  expect(command).toHaveBeenLastCalledWith({ params: { cmd: 'M3S0' } });
});

it.each([
  ['it is stopped', (ext: Laser) => ext.control.stopZ()],
  ['the user leaves the machine', (ext: Laser) => ext.endFrameAndRuns()],
])('a head that was asked for a height stays where it is when %s ahead of its order', async (_, end) => {
  const orders: unknown[] = [];
  const modeSwitch = vi.fn();
  // The machine answers the stop later than the change of its mode.
  const focusControl = async ({ data }: { data: { action: string } }) => {
    orders.push(data.action);
    await sleep(20);
  };
  const ext = createFakeLaser(undefined, { apis: { focusControl, modeSwitch } });
  // Strikes during the first change of mode, ahead of the `goTo`. The end isn't awaited, so the
  // move goes on while the stop is still being answered, and has to notice by itself that it is no
  // longer wanted.
  modeSwitch.mockImplementationOnce(() => void end(ext));
  await expect(ext.handFocus(3)).rejects.toMatchObject({ code: 'LR_FOCUS_FAIL' });
  expect(orders).not.toContain('goTo');
});

it.each([
  ['is stopped ahead of its answer', (ext: Laser) => ext.control.stopZ()],
  ['is left', (ext: Laser) => ext.endFrameAndRuns()],
])('a head that %s is stopped once more, since its order may come behind', async (_, end) => {
  const orders: string[] = [];
  let answer = () => {};
  const focusControl = ({ data }: { data: { action: string } }) => {
    orders.push(data.action);
    return new Promise<void>((resolve) => {
      // Only the move is left open; its answer is kept back until the test gives it.
      if (data.action === 'goTo') answer = resolve;
      else resolve();
    });
  };
  const ext = createFakeLaser(undefined, { apis: { focusControl } });
  ext.updateDeviceInfo({ thickness: 3 });
  const homed = expect(ext.control.resetZ()).rejects.toMatchObject({ code: 'LR_FOCUS_INTERRUPT' });
  // The order must be out before the end comes, otherwise the move would be dropped unsent and
  // need no second stop.
  await vi.waitFor(() => expect(orders).toEqual(['goTo']));
  await end(ext);
  await homed;
  // The late answer shows that the machine took the move after all, which calls for the second
  // stop.
  answer();
  await vi.waitFor(() => expect(orders).toEqual(['goTo', 'stop', 'stop']));
});

it('a job that begins while a focus is being ended is shown', async () => {
  const started = {
    module: 'STATUS_CONTROLLER',
    type: 'WORK_STARTED',
    level: 'notice',
    info: { taskId: 'T1' },
  };
  // The report arrives inside `modeSwitch`, before `changeMode` would write the idle state, and
  // its look at `isInProcessing` has to keep the job's. The type is spelled out because `ext` is
  // used in its own initializer.
  const ext: Laser = createFakeLaser(undefined, {
    apis: { modeSwitch: async () => ext.deviceCmdParsing({ data: started }) },
  });
  await ext.control.endFocus();
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
});

it.each([
  ['nothing else is wanted', () => undefined, [0, 0]],
  ['it is not lit again', (ext: Laser) => ext.control.setBlueLaserHeadPower(10), [0, 10]],
  ['no job has begun', (ext: Laser) => ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' }), [0]],
])('a blue laser that has not heard its "off" is told again only while %s', async (_, meanwhile, told) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const powers: number[] = [];
  const controlLaserHead = ({ data }: { data: { value: number } }) => {
    powers.push(data.value);
    // Only the first order stays unanswered. The repeat gets its answer, so a third order would
    // show up in the list.
    return powers.length > 1 ? {} : new Promise(() => undefined);
  };
  const ext = createFakeLaser(undefined, { apis: { controlLaserHead } });
  void ext.control.setBlueLaserHeadPower(0);
  void meanwhile(ext);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(powers).toEqual(told);
});

it.each([
  ['nothing else was ordered', () => undefined, 2],
  ['no other move was ordered', (ext: Laser) => ext.turns.begin('move'), 1],
  ['no job has begun', (ext: Laser) => ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' }), 1],
])('a head that has not heard its stop is told again only while %s', async (_, meanwhile, stops) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // The first stop hangs beyond the 10 s of `ANSWER_MS`, which makes a repeat due within the 20 s
  // below. `haltHead` then repeats it only if the count of turns is unchanged and no job runs.
  const focusControl = vi.fn(async () => ({})).mockReturnValueOnce(new Promise(() => undefined));
  const ext = createFakeLaser(undefined, { apis: { focusControl } });
  void ext.control.stopZ();
  meanwhile(ext);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(focusControl).toHaveBeenCalledTimes(stops);
});

it('a thickness counts also as text, and one that is missing sends the head nowhere', () => {
  const { control } = createFakeLaser();
  expect(control.targetFor('5' as never)).toBe(control.targetFor(5));
  // `Number` would turn both into 0, a valid height at the level of the bed.
  for (const missing of ['', null]) expect(() => control.targetFor(missing as never)).toThrow();
});
