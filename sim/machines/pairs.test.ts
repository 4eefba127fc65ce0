/*
 * Runs the laser extensions of the app against simulated machines to check how orders that meet,
 * fail or lose their link leave both sides. Tables of wishes pair an action of the extension with
 * a test that recognises, among the requests the machine hears, the one that begins it. `connect`
 * links a new extension for each test, but the machines are started once for all tests. A test
 * therefore has to stop its job and put back the switches it has set.
 */
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createDice } from '@/canvas/testing/dice';
import { sleep } from '@/common/timing';
import { waitEvent } from '@/ext-framework/core/reports/event-waiter';
import type { Cm420Ext } from '@/exts/CM420/device/cm420-ext';
import { headOf, workheadOf } from '@/exts/CM420/heads';
import type { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import type { Lr310Ext } from '@/exts/LR310/device/lr310-ext';
import { armProgram } from '@/exts/laser/calibration/deliver-program';
import type { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { PATIENCE } from '@/tests/patience';
import { startFastClock } from './fast-clock';
import { laserLines } from './laser-lines';
import { createExtension, linkForTest } from './linked-extension';
import type { MachineRequest } from './request';
import { startTestMachines } from './test-machines';

// Whichever two things a user orders from a laser at the same time, the machine must never be told to begin one in the
// middle of the other.

const machines = await startTestMachines();
beforeAll(() => startFastClock(20));
beforeEach(() => {
  // Each key reads as 'true' and nothing is stored, so no test can leave a setting behind for the
  // next one.
  vi.stubGlobal('localStorage', { getItem: () => 'true', setItem: () => undefined });
  vi.stubGlobal('KWS', {});
  for (const name of ['debug', 'log', 'warn', 'error'] as const) vi.spyOn(console, name).mockReturnValue();
  return () => vi.unstubAllGlobals();
});

const PROGRAM = 'G90\nG0X60Y50\nG1X80Y50S40F60000\nG1X80Y60\n';

interface Wish<E> {
  /** Whether this request makes the machine begin it. */
  isBegun(request: MachineRequest): boolean;
  /** Resolves when it is done. */
  run(ext: E): Promise<unknown>;
}
type Wishes<E> = Record<string, Wish<E>>;

/**
 * The path only has to occur in the request's path, and `data` wins over `params` where both have
 * a name. Values are compared as JSON, so a nested `coor` matches by its content, but the number
 * 30 does not match the string '30'. Without fields, the path alone decides.
 */
const told = (path: string, fields: object = {}) => {
  const { stringify } = JSON;
  const wanted = Object.entries(fields);
  return ({ path: heard, params, data }: MachineRequest) =>
    heard.includes(path) &&
    wanted.every(([name, value]) => stringify({ ...params, ...data }[name]) === stringify(value));
};

type AnyLaser = SabloMaxExt | FennowMaxExt | Lr310Ext | Cm420Ext;

/**
 * The lock is held while the moves end, during the request and for 200 ms after it. The `finally`
 * gives it back even if waiting fails, or the wishes that follow would find it taken. A refused
 * request still counts as done.
 */
const update: Wish<AnyLaser> = {
  isBegun: told('upgrade'),
  async run({ firmware, apis, runs }) {
    const giveBack = firmware!.lock.take();
    try {
      await runs.whenOver('move');
      await (apis!.updateFirmwareHandshake ?? apis!.notifyFirmwareUpgrade)!().catch(() => undefined);
      await sleep(200);
    } finally {
      giveBack();
    }
  },
};
/**
 * The fields are left to the caller because the machines name a frame differently: Gavro hears
 * `type: 'FRAME'`, the others `gcodeType: 'frame'`.
 */
const frameOf = (fields: object): Wish<AnyLaser> => ({
  isBegun: told('/process', fields),
  run: (ext) => ext.frame!.start(PROGRAM),
});
const reset = <E>(run: (ext: E) => Promise<unknown>): Wish<E> => ({ isBegun: told('reset-factory'), run });

/**
 * The first three wishes share one path, so only their fields tell them apart. If one request
 * matched two of them, it would be booked for whichever wish of the pair comes first.
 */
const max: Wishes<SabloMaxExt> = {
  'a homing': { isBegun: told('focus/control', { autoHome: 1 }), run: ({ control }) => control.resetZ() },
  'a height': {
    isBegun: told('focus/control', { z: 30 }),
    // The height is counted from the lower limit here, while the request is expected to carry the
    // full 30.
    run: ({ control, config }) => control.controlZ(30 - config.PLANE_LOW_LIMIT),
  },
  'a focus': {
    isBegun: told('focus/control', { action: 'auto_start' }),
    run: ({ camera }) => camera.autoFocus(false),
  },
  marks: {
    isBegun: told('upload/config', { gcodeType: 'processing' }),
    run: (ext) => armProgram(ext, ext.delivery.beginJob(), { program: PROGRAM, path: 'marks.txt' }),
  },
  'a frame': frameOf({ gcodeType: 'frame' }),
  'an update': update,
  'a reset': reset((ext) => ext.resetFactory()),
};

const sablo: Wishes<Lr310Ext> = {
  'a homing': {
    isBegun: told('focus/control', { z: 23.5 }),
    // The homing only counts as done once its move is over as well, since a wish begun between the
    // two would otherwise pass unnoticed.
    run: ({ focus, runs }) => focus.initOrigin().then(() => runs.whenOver('move')),
  },
  'a job': {
    isBegun: told('upload/config', { taskId: 'T1' }),
    run: ({ delivery, deviceCommandPort }) =>
      delivery.orderJob(delivery.beginJob(), 'T1', () =>
        deviceCommandPort.uploadJob({ gcode: PROGRAM, taskId: 'T1' }),
      ),
  },
  'a frame': frameOf({ gcodeType: 'frame' }),
  'an update': update,
  'a reset': reset((ext) => ext.factoryReset.resetFactory()),
};

const fennow: Wishes<FennowMaxExt> = {
  'a move': { isBegun: told('laser-head', { x: 50 }), run: (ext) => ext.moveGoTo({ x: 50, y: 60 }) },
  'a homing': {
    isBegun: told('laser-head', { action: 'go_home' }),
    async run(ext) {
      const condition = () => ext.deviceInfo.loadingResetHomeButton === false;
      // Waiting begins before the homing is ordered, so an early event is not missed. The flag
      // must be exactly false, as an undefined one says nothing about the end.
      const { promise: isHome } = waitEvent(ext, 'UPDATE_DEVICE_INFO', { condition });
      await Promise.all([isHome, ext.resetHome()]);
    },
  },
  'a job': {
    isBegun: told('upload/config', { gcodeType: 'combine' }),
    run: ({ delivery, apis }) =>
      delivery.orderJob(delivery.beginJob(), 'T1', () => apis!.uploadGcode!({ data: PROGRAM })),
  },
  'a frame': frameOf({ gcodeType: 'frame' }),
  'an update': update,
  'a reset': reset((ext) => ext.resetFactory()),
};

const gavro: Wishes<Cm420Ext> = {
  'a move': {
    isBegun: told('absolute-move', { coor: { x: 50, y: 60, z: 0 } }),
    run: (ext) => ext.gotoPosition({ x: 50, y: 60, z: 0 }),
  },
  'a homing': { isBegun: told('control/home'), run: (ext) => ext.homeLaserHead() },
  'a job': {
    isBegun: told('process/parameter', { type: 'PROCESS' }),
    async run(ext) {
      const { apis, delivery } = ext;
      const workhead = workheadOf(headOf(ext).type);
      // The file goes ahead outside of `orderJob` and is not taken for the beginning. Only the
      // parameters that follow, with type PROCESS, are.
      await apis!.uploadGcodeFile!({ data: new Blob([PROGRAM]) });
      const data = { taskID: 'T1', filetype: 'TXT', filename: 'gcode.txt', type: 'PROCESS', workhead };
      await delivery.orderJob(delivery.beginJob(), 'T1', () => apis!.uploadGcodeParameter!({ data }));
    },
  },
  'a frame': frameOf({ type: 'FRAME' }),
  'an update': update,
  'a reset': reset((ext) => ext.clearDeviceData()),
};

/**
 * The names must be those in `laserLines`, where `connect` looks them up. `never` lets tables for
 * different extensions stand in one list, which is why the tests cast the extension when they run
 * a wish.
 */
const lines: [name: string, wishes: Wishes<never>][] = [
  ['LR360', max],
  ['Sablo', sablo],
  ['Fennow Max', fennow],
  ['Gavro', gavro],
];

async function connect(name: string) {
  const { sn, Ext } = laserLines.find((line) => line.name === name)!;
  const machine = machines.machineOf(sn);
  const ext = createExtension<AnyLaser>(Ext);
  vi.spyOn(ext, 'setKeepAliveMsg').mockReturnValue();
  const link = await linkForTest(ext as never, machine);
  return { ext, machine, link };
}

// Tries each ordered pair twice, with the second wish sent at once and after the first was heard.
// A reset is never first, and second only when late. The six wishes of Gavro thus give 5 × (4 × 2
// + 1) = 45 rounds.
test.each(lines)('the %s does one thing at a time', async (name, wishes) => {
  const { ext, machine } = await connect(name);
  const names = Object.keys(wishes);
  const faults: string[] = [];
  for (const first of names) {
    for (const second of names) {
      for (const isLate of [false, true]) {
        // A machine that was reset has forgotten this phone.
        if (first === second || first === 'a reset' || (second === 'a reset' && !isLate)) continue;
        const heard: string[] = [];
        let hearFirst = () => {};
        const isHeard = new Promise<void>((resolve) => {
          hearFirst = resolve;
        });
        const listen = (request: MachineRequest) => {
          const wish = [first, second].find((wanted) => wishes[wanted]!.isBegun(request));
          if (wish) heard.push(wish);
          if (wish === first) hearFirst();
        };
        machine.on('command', listen);
        const run = async (wish: string) => {
          // A failure is an end like any other, so a wish that the app or the machine refuses is
          // no fault in itself. Its code or text is kept to explain a fault in the list.
          const end = await wishes[wish]!.run(ext as never).then(
            () => 'done',
            (error) => String(error?.code ?? error?.toast?.text ?? error),
          );
          heard.push(`${wish}: ${end}`);
        };
        const running = run(first);
        // A first wish that ends without being heard would leave `isHeard` open for good, so its
        // end releases the second one too.
        if (isLate) await Promise.race([isHeard, running]);
        await Promise.all([running, run(second)]);
        machine.off('command', listen);
        // A set keeps the order of arrival and drops repeated requests, and the filter leaves out
        // ends such as 'a job: done'. What remains is the wish that began first, whichever was
        // ordered first, and the one after it.
        const [begun, next] = new Set(heard.filter((entry) => Object.hasOwn(wishes, entry)));
        const end = heard.findIndex((entry) => entry.startsWith(`${begun}: `));
        // In 'a frame, a job, a frame: done' the job stands at 1, before the end at 2, which is a
        // fault. In 'a frame, a frame: done, a job' it stands at 2, after the end at 1. A round in
        // which nothing began is a fault as well.
        if (!begun || (next && heard.indexOf(next) < end)) faults.push(heard.join(', '));
        machine.job.stop();
        // The extension learns of the stop later than the machine, and the next pair must not meet
        // the remains of this one.
        await vi.waitFor(() => expect(ext.isInProcessing || ext.frame!.isRunning).toBe(false));
      }
    }
  }
  expect(faults).toEqual([]);
});

type Connection = Awaited<ReturnType<typeof connect>>;
const cuts: ((connection: Connection) => unknown)[] = [
  ({ ext }) => ext.runs.cancel(new Error('cancelled')),
  ({ ext }) => ext.endFrameAndRuns(),
  ({ ext }) => ext.frame!.end(),
  ({ machine }) => machine.job.stop(),
  async ({ link, machine }) => {
    machine.setSwitches({ silent: true });
    await sleep(200);
    link.loseLink();
    // The switch goes back before the link is sought, so that the machine is its usual self when
    // the extension returns.
    machine.setSwitches({ silent: false });
    await link.findLink();
  },
];

test.each(lines)('the %s is free again, whatever was begun and cut off', async (name, wishes) => {
  const connection = await connect(name);
  const { ext, machine } = connection;
  // The reset is kept for the very end, because the machine forgets the phone with it.
  const { 'a reset': lastWish, ...others } = wishes;
  const roll = createDice(1);
  for (let round = 0; round < 8; round++) {
    const begun: Promise<unknown>[] = [];
    for (let left = 3; left > 0; left--) {
      const wanted = Object.values(others);
      begun.push(wanted[roll(wanted.length)]!.run(ext as never).catch(() => undefined));
      await sleep([0, 50, 500][roll(3)]!);
    }
    // The cut comes while up to three wishes may still be under way. Those it breaks off may fail,
    // but all must settle before the next round.
    await Promise.allSettled([cuts[roll(cuts.length)]!(connection), ...begun]);
  }
  machine.job.stop();
  await vi.waitFor(() => expect(ext.isInProcessing || ext.frame!.isRunning).toBe(false));
  // Now each wish runs alone and has to succeed, which shows that no lock or unfinished run was
  // left over from the cuts.
  for (const wish of [...Object.values(others), lastWish!]) {
    // The app may still be asking where a homed head stands.
    await vi.waitFor(() => wish.run(ext as never), PATIENCE);
    machine.job.stop();
    await vi.waitFor(() => expect(ext.isInProcessing || ext.frame!.isRunning).toBe(false));
  }
});

async function leaveFrame(name: string): Promise<Connection> {
  const connection = await connect(name);
  const { ext, link } = connection;
  await ext.frame!.start(PROGRAM);
  await vi.waitFor(() => expect(ext.delivery.frames.isAtWork).toBe(true));
  // The link goes before the extension is left, so that no stop can reach the machine and the
  // frame runs on.
  link.loseLink();
  ext.onInactivate();
  return connection;
}

test.each(lines)('a frame of the %s that was left without a link ends once there is one', async (name) => {
  const { machine, link } = await leaveFrame(name);
  // Without this check, the test would also pass if the frame had ended before the link came back.
  expect(machine.job.phase).not.toBe('idle');
  await link.findLink();
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
});

test('a frame that the machine begins only after the connection is back ends, too', async () => {
  const { ext, machine, link } = await connect('Gavro');
  machine.setSwitches({ orderDelay: 8000 });
  onTestFinished(() => void machine.setSwitches({ orderDelay: 0 }));
  const begun = vi.fn();
  machine.on('report', ({ type }) => type === 'WORK_STARTED' && begun());
  const started = ext.frame!.start(PROGRAM).catch(() => undefined);
  await sleep(2000);
  link.loseLink();
  ext.onInactivate();
  await started;
  await link.findLink();
  // The phase can be idle before the delayed frame begins, so the last check would prove nothing
  // without waiting for the start first.
  await vi.waitFor(() => expect(begun).toHaveBeenCalled());
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
});

test.each(lines)('a job that another phone has sent to the %s since goes on', async (name) => {
  const { machine, link } = await leaveFrame(name);
  machine.job.stop();
  // The id is set in the settings and in the job alike, as `takeJob` does for a job that arrives
  // from an app.
  machine.configs.taskId = 'of another phone';
  machine.job.prepare({ kind: 'processing', taskId: 'of another phone' });
  await link.findLink();
  // A wrong stop would need some time to arrive, so looking at the phase at once could miss it.
  await sleep(2000);
  expect(machine.job.phase).toBe('ready');
});
