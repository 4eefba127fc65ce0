/*
 * Runs the extensions of several lasers against simulated machines and checks that nothing a run
 * has changed there outlives it. A table of runs is crossed with a table of ways to end them, and
 * the state of the machine is compared before and after. The tests below the tables replay single
 * races: two phones at one machine, a link that drops between two commands, a stop that is refused
 * or late. Every scene comes from connect, which also registers its own cleanup. The machines are
 * started once and shared, so a test that changes more than connect and beforeEach reset has to
 * undo that itself.
 */
import { beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { pickFields } from '@/common/plain-data';
import { sleep } from '@/common/timing';
import { NOT_STOPPED } from '@/ext-framework/core/messages/native-warning';
import { LR330Ext } from '@/exts/LR330/lr330-ext';
import { LR360Ext } from '@/exts/LR360/lr360-ext';
import { Lr390Ext } from '@/exts/LR390/lr390-ext';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { useFakePage } from '@/exts/laser/fake-laser';
import { decodePng } from '../phone/kit/png';
import { sleepPhone, startFastClock } from './fast-clock';
import { beginRest, leaveLan, loseWork } from './join-extension';
import { createLaserOnPhone, createPhone, joinLaser } from './laser-phone';
import type { MachineRequest } from './request';
import type { SimulatedMachine } from './simulated-machine';
import { startTestMachines } from './test-machines';

/**
 * Awaited at the top level because the tables below look up their machines while the module loads,
 * which is before any hook runs.
 */
const machines = await startTestMachines();
useFakePage({ isNative: true });
beforeAll(() => startFastClock(10));

/**
 * Finds a machine by its code and its protocol; old firmware has to be asked for, since the
 * protocol defaults to 'new'. Each call gives the same shared object, so machineOf('LR320') in a
 * test is the very machine that is called sablo below. The cast hides a miss: an unknown code
 * gives undefined and fails only where it is first used.
 */
const machineOf = (id: string, protocol = 'new') =>
  machines.list.find(
    ({ model }) => model.deviceCode === id && model.protocol === protocol,
  ) as SimulatedMachine;

/**
 * Builds an extension on a phone and joins it to the machine. Without a phone argument it stands
 * for a new phone with empty storage, so two calls for one machine make two users at once. Handing
 * over the phone of an earlier call stands for the same phone after a restart of its app.
 */
async function connect(machine: SimulatedMachine, Laser: typeof SabloMaxDevice, phone = createPhone()) {
  const { ext, lastPhoto } = createLaserOnPhone(Laser, phone);
  // A holder, because each attach brings a new function that disconnects, and lose has to call the
  // latest one.
  const link = { part: () => {} };
  const attach = async () => {
    link.part = await joinLaser(ext, machine);
  };
  await attach();
  // Cuts the link first and then tells the extension, by its event and by its hook. Nothing is
  // awaited, so whatever the extension does in response goes on beside the test.
  const lose = () => {
    link.part();
    ext.emit('disconnect');
    ext.onDisconnect();
  };
  // The next test gets the same machine, so this closes the link if it is still open, takes back
  // the switches, drops any job and waits until the machine counts no connection. Switches that
  // are not named here, such as the delays or the emergency stop, have to be taken back by the
  // test that sets them.
  onTestFinished(async () => {
    if (ext.connected) lose();
    machine.setSwitches({ usb: false, refuses: false, lidOpen: false });
    machine.job.stop();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  // The class and the phone are handed back too, so that an end can start the app anew with what
  // the phone has kept.
  return { ext, machine, phone, attach, lose, Laser, lastPhoto };
}
type Scene = Awaited<ReturnType<typeof connect>>;

/** The highest power of the blue laser while it stands still. */
const POINTER = 10;

/**
 * The offsets of an aligned machine. A successful alignment stores the same numbers further down:
 * redX 0.4 and redY -0.3 give M531X0.4Y-0.3R, blueX -0.2 and blueY 0.5 give M531X-0.2Y0.5B. Only
 * therefore can even a success be compared with the state before it. Whoever changes one place
 * must change the other.
 */
const ALIGNED = { laserOffsetRed: 'M531X0.4Y-0.3R', laserOffsetBlue: 'M531X-0.2Y0.5B' };

/**
 * The settings that stateOf compares. A setting that a new run changes has to be added here, or
 * nobody notices that it was not put back.
 */
const SETTINGS = [
  ...['laserOffsetRed', 'laserOffsetUv', 'laserOffsetBlue'],
  ...['flameAlarm', 'secondOffsetFlag', 'globalOffsetZ'],
];

/** Everything that a run can change in a machine. */
function stateOf({ configs, mode, job, ways }: SimulatedMachine) {
  // The blue laser and the red pointer are taken out because they are not compared as they are.
  // The rest, such as the front and the back light, goes into the state with its exact value.
  const { blueLaser, redPointer, ...lights } = ways.shines!();
  const settings = pickFields(configs, SETTINGS);
  return {
    ...settings,
    ...lights,
    redPointer,
    mode,
    phase: job.phase,
    isBurning: Number(blueLaser) > POINTER,
  };
}

// Gives every machine the same aligned settings again, whatever the test before has left. The
// offset of the UV light is set only where the machine already has that setting; elsewhere uv is
// false, which Object.assign ignores, so no machine gains a setting that it doesn't know.
beforeEach(() => {
  for (const { configs } of machines.list) {
    const uv = 'laserOffsetUv' in configs && { laserOffsetUv: 'M531X0.4Y-0.3P' };
    Object.assign(configs, ALIGNED, uv, { globalOffsetZ: 0.7, secondOffsetFlag: true, flameAlarm: true });
  }
});

/**
 * One row of the table. The test calls begin, polls isAtIt until the machine is in the middle of
 * the run, lets one of the ends strike and then compares the machine with its former state.
 */
interface Run {
  name: string;
  machine: SimulatedMachine;
  /**
   * Unknown because the classes differ in type; the test casts it when it connects.
   */
  Laser: unknown;
  /** Begins the run. The promise may last until the run has ended. */
  begin(ext: SabloMaxDevice, machine: SimulatedMachine): Promise<unknown> | undefined;
  /**
   * Asks the machine and not the app, so that the end strikes when something is there to be
   * undone. It has to be false on an idle machine, or else the end would come before the run has
   * begun.
   */
  isAtIt(machine: SimulatedMachine): boolean;
  /** Ends the run like the user on the screen where he has begun it. */
  leave(ext: SabloMaxDevice): unknown;
  /**
   * Whatever the user and the machine do to complete the run. A run without it must complete by
   * itself, for then 'a success' does nothing and the test just waits for the promise of begin.
   */
  succeed?(ext: SabloMaxDevice, machine: SimulatedMachine): Promise<unknown>;
  /** After a run that was broken off, the pointers stay off. */
  endsDark?: boolean;
}

/**
 * Compares with false, so a machine that reports no pointer at all does not count as unlit.
 */
const isUnlit = ({ ways }: SimulatedMachine) => ways.shines!().redPointer === false;
/**
 * Makes the row for a focus. It needs no succeed, as autoFocus settles by itself when the height
 * has been found.
 */
const focus = (machine: SimulatedMachine, Laser: unknown, name: string): Run => ({
  name: `focusing a ${name}`,
  machine,
  Laser,
  begin: (ext) => ext.autoFocus(),
  isAtIt: ({ mode }) => mode === 'P_AUTOFOCUS',
  leave: (ext) => ext.control.stopZ(),
});

/**
 * Each row names its machine directly, and several rows share one, so these tests can't run side
 * by side.
 */
const runs: Run[] = [
  {
    name: 'aligning the lights',
    machine: machineOf('LR320'),
    Laser: SabloMaxExt,
    // The preparation clears the offsets, and the engraving then sends the marks and switches the
    // flame alarm off. Both are needed to have all the changes in place that isAtIt waits for.
    async begin(ext) {
      await ext.redBlueCalibration.resetToReady();
      await ext.redBlueCalibration.startEngraving();
    },
    // Waits for all three changes. If it were content with the waiting job alone, an end could
    // strike while a setting was still unchanged, and its restoring would go untested.
    isAtIt: ({ configs, job }) => job.phase === 'ready' && !configs.flameAlarm && !configs.secondOffsetFlag,
    leave: (ext) => ext.redBlueCalibration.clearCalibration(),
    endsDark: true,
    // The button starts the waiting marks and finish completes them. The app has to have heard of
    // that before offsets are stored, hence the wait for 'finished'. The stored numbers are those
    // of ALIGNED, so the machine ends as it was found.
    async succeed(ext, machine) {
      machine.pressButton();
      machine.job.finish();
      await vi.waitFor(() => expect(ext.redBlueCalibration.engraving.state.value).toBe('finished'));
      await ext.redBlueCalibration.setLaserOffset({ redX: 0.4, redY: -0.3, blueX: -0.2, blueY: 0.5 });
      await ext.redBlueCalibration.finishCalibration();
    },
  },
  focus(machineOf('LR360'), LR360Ext, 'LR360'),
  focus(machineOf('LR320', 'old'), SabloMaxExt, 'Sablo Max with old firmware'),
  focus(machineOf('LR390', 'old'), Lr390Ext, 'LR390 with old firmware'),
  {
    name: 'measuring the zero of the height',
    machine: machineOf('LR390-CLASS-1'),
    Laser: Lr390Ext,
    // A new zero is the result of this run and not a leftover. It is therefore set back to the 0.7
    // of beforeEach as soon as the measuring has settled, well or badly, before the states are
    // compared.
    begin: (ext) =>
      ext.camera.zCalibrationCore().finally(() => {
        machineOf('LR390-CLASS-1').configs.globalOffsetZ = 0.7;
      }),
    isAtIt: isUnlit,
    // Nothing is called here, so after 'a cancel' the measuring just runs to its end and must
    // still leave the machine as it was.
    leave: () => undefined,
  },
  {
    name: 'framing the marks of the focus',
    machine: machineOf('LR330'),
    Laser: LR330Ext,
    // Returns undefined instead of the promise, so the test does not wait for the frame to settle.
    // A rejection is swallowed, because most ends break the frame off.
    begin: (ext) => void ext.focusCalibration.walkBorder().catch(() => undefined),
    isAtIt: ({ job }) => job.current?.kind === 'frame' && job.phase === 'running',
    leave: (ext) => ext.focusCalibration.abandon(),
    // A second call while the frame is running has to end it, for the comparison afterwards
    // expects an idle machine. The wait comes first because the machine may be framing before the
    // app knows it.
    async succeed({ focusCalibration }) {
      await vi.waitFor(() => expect(focusCalibration.isFraming).toBe(true));
      await focusCalibration.walkBorder();
    },
  },
  {
    name: 'photographing material',
    machine: machineOf('LR360'),
    Laser: LR360Ext,
    begin: (ext) => ext.takePhotoForSmartPaper({ thickness: 3 }),
    // Any back light other than 138 counts as the photo at work. The machine therefore has to
    // stand at 138 before the run, or the end would strike too early.
    isAtIt: ({ configs }) => configs.fillLightBrightBack !== 138,
    leave: (ext) => ext.cancelTakePhoto(),
  },
  {
    name: 'photographing the trace of the blue laser',
    machine: machineOf('LR390-CLASS-1'),
    Laser: Lr390Ext,
    // The program is given, so that the run does not depend on how the app makes one. It moves to
    // X110 Y98 and draws a line of 2 to X112 at S10.
    begin({ redBlueCalibrationV2: service }) {
      vi.spyOn(service, 'ensureWalkBorderGcode').mockResolvedValue('G0X110Y98\nG1X112Y98S10\n');
      return service.takeBluePassThroughPhoto();
    },
    isAtIt: ({ job }) => job.current?.kind === 'frame' && job.phase === 'running',
    leave: (ext) => ext.redBlueCalibrationV2.clear(),
    endsDark: true,
  },
];

/**
 * Gets the scene and the row of the table, and may return a promise, which the test awaits.
 */
type End = (scene: Scene, run: Run) => unknown;

/**
 * The ways in which a run can end. The key becomes a part of the test's title. Some ends call the
 * run's own leave, while others never touch the run and so rely on what the app does by itself.
 */
const ends: Record<string, End> = {
  'a success': ({ ext, machine }, { succeed }) => succeed?.(ext, machine),
  // The kit now answers its measurements with code 1, and the machine refuses while the user
  // leaves. That leave may fail, so its error is dropped. Once the machine accepts commands again,
  // settle gives the app the chance to complete what was refused. Promise.resolve is needed
  // because leave may return no promise.
  async 'a failure'({ ext, phone, machine }, { leave }) {
    phone.kit.isBroken = true;
    machine.setSwitches({ refuses: true });
    await Promise.resolve(leave(ext)).catch(() => undefined);
    machine.setSwitches({ refuses: false });
    await ext.runs.settle();
  },
  'a cancel': ({ ext }, { leave }) => leave(ext),
  // The user leaves as well after the lid has opened. The lid is closed again only in the test
  // itself, just before the states are compared.
  async 'an opened lid'({ ext, machine }, { leave }) {
    machine.setSwitches({ lidOpen: true });
    await leave(ext);
  },
  // Nobody leaves the run here: the same extension has to put everything back when it is connected
  // again.
  async 'a lost link'({ lose, attach }) {
    lose();
    await attach();
  },
  // The order counts: the power goes before the link, and the phone comes back only after the
  // machine is ready again.
  async 'a loss of power'({ lose, attach, machine }) {
    machine.setSwitches({ power: false });
    lose();
    machine.setSwitches({ power: true });
    await machine.ready;
    await attach();
  },
  // The old extension is dropped and a new one is built on the same phone. All it can know of the
  // run is what the phone's storage has kept and what the machine reports.
  async 'a new start of the app'({ lose, machine, Laser, phone }) {
    lose();
    await connect(machine, Laser, phone);
  },
  'the choice of another machine': ({ ext }) => ext.onInactivate(),
  // The runs are ended while the link still stands, since no command could reach the machine after
  // lose.
  async 'a disconnect for good'({ ext, lose }) {
    await ext.endFrameAndRuns();
    lose();
  },
};

// Each of the 8 runs meets each of the 9 ends, which makes 72 tests. A new row in either table is
// therefore combined with the whole other table.
describe.each(runs)('$name', (run) => {
  test.each(Object.entries(ends))('leaves the machine as it was after %s', async (_, end) => {
    const { machine } = run;
    const scene = await connect(machine, run.Laser as never);
    const found = stateOf(machine);
    // Makes sure that the comparison means something. If an earlier test had left the machine busy
    // or dark, the same state afterwards would prove nothing.
    expect(found).toMatchObject({ mode: 'P_IDLE', phase: 'idle', redPointer: true, isBurning: false });
    // A failure becomes a plain value at once, because most ends make the run reject long before
    // it is awaited below. Awaiting it there also proves that the run settles: one that hangs lets
    // the test time out.
    const running = Promise.resolve(run.begin(scene.ext, machine)).catch((error) => error);
    await vi.waitFor(() => expect(run.isAtIt(machine)).toBe(true));
    await end(scene, run);
    await running;
    machine.setSwitches({ lidOpen: false });
    // Polled, because the app may still be restoring after the run has settled. The red pointer is
    // judged apart from the rest: it has to be on again unless the run is marked with endsDark,
    // while all other fields must equal those from before.
    await vi.waitFor(() => {
      const { redPointer, ...state } = stateOf(machine);
      const { redPointer: _, ...before } = found;
      expect(state).toEqual(before);
      expect(redPointer || run.endsDark).toBe(true);
    });
  });
});

const sablo = machineOf('LR320');
const oldSablo = machineOf('LR320', 'old');

// The second connect gets the same phone, so the app knows of the frame that it has left running.
// Whether it is connected is checked at once and without polling; only the end of the frame may
// take a while.
test('old firmware is connected at the first try, though a frame of the app before its restart has to be stopped first', async () => {
  const { ext, lose, phone } = await connect(oldSablo, SabloMaxExt);
  await ext.focusCalibration.walkBorder();
  lose();
  const { ext: next } = await connect(oldSablo, SabloMaxExt, phone);
  expect(next.connected).toBe(true);
  await vi.waitFor(() => expect(oldSablo.job.phase).toBe('idle'));
});

// Follows one setting through three owners. The marks of the first phone have switched the alarm
// off, and that phone is gone before it could switch it on again.
test('the next phone asks whether to switch the flame alarm on, and never decides by itself that the user wants it off', async () => {
  const { ext: first, lose } = await connect(sablo, SabloMaxExt as never);
  await first.redBlueCalibration.resetToReady();
  await first.redBlueCalibration.startEngraving();
  lose();
  // Another phone with empty storage, which can only see that the alarm is off. It stays silent
  // while the marks still wait at the machine and asks once they are cancelled.
  const { ext, phone } = await connect(sablo, SabloMaxExt as never);
  expect(phone.dialog.warning).not.toHaveBeenCalled();
  await ext.processManager.cancel();
  await vi.waitFor(() => expect(phone.dialog.warning).toHaveBeenCalled());
  // The alarm is off when this calibration starts, yet it has to be on afterwards: a value that
  // was merely found must not be taken for the wish of the user.
  await ext.redBlueCalibration.startEngraving();
  await ext.redBlueCalibration.clearCalibration();
  expect(sablo.configs.flameAlarm).toBe(true);

  // Switched off behind the app's back, so that the click on the question above has a visible
  // effect.
  sablo.configs.flameAlarm = false;
  phone.dialog.warning.mock.lastCall![0].onPositiveClick();
  await vi.waitFor(() => expect(sablo.configs.flameAlarm).toBe(true));
  // This time the user himself switches the alarm off through the app, so the next calibration has
  // to leave it off.
  await ext.setFlameAlarm(false);
  await ext.redBlueCalibration.startEngraving();
  await ext.redBlueCalibration.clearCalibration();
  expect(sablo.configs.flameAlarm).toBe(false);
});

test('the next user is told that the last one has left the flame alarm off', async () => {
  const { ext, lose, attach, phone } = await connect(sablo, SabloMaxExt as never);
  await ext.setFlameAlarm(false);
  // Gives the number of warnings so far. It waits a while first, because a warning that stays out
  // can't be polled for. For the user who switched the alarm off the count stays 0; under another
  // uid it becomes 1.
  const comeBack = async () => {
    lose();
    await attach();
    await sleep(500);
    return phone.dialog.warning.mock.calls.length;
  };
  expect(await comeBack()).toBe(0);
  Object.assign(ext.appContext, { userInfo: { uid: 'next' } });
  expect(await comeBack()).toBe(1);
  await ext.setFlameAlarm(true);
});

test('marks that are engraved after a lost link are made without the offsets that were restored meanwhile', async () => {
  const { ext, lose, attach } = await connect(sablo, SabloMaxExt as never);
  await ext.redBlueCalibration.resetToReady();
  lose();
  await attach();
  // Shows that the connection has brought the offsets back. Without this check, the zeros below
  // might just be left over from the preparation, and nothing would prove that startEngraving
  // clears them again.
  expect(sablo.configs).toMatchObject(ALIGNED);
  await ext.redBlueCalibration.startEngraving();
  expect(sablo.configs).toMatchObject({ laserOffsetRed: 'M531X0Y0R', laserOffsetBlue: 'M531X0Y0B' });
  await ext.redBlueCalibration.clearCalibration();
  expect(sablo.configs).toMatchObject(ALIGNED);
});

// The two cases differ in the moment at which the user gives up: while there is no link, or after
// it is back.
test.each(['is lost', 'was lost'])(
  'a calibration that is given up when the link %s leaves no marks',
  async (when) => {
    const { ext, lose, attach } = await connect(sablo, SabloMaxExt as never);
    await ext.redBlueCalibration.startEngraving();
    await vi.waitFor(() => expect(sablo.job.phase).toBe('ready'));
    lose();
    const giveUp = () => ext.redBlueCalibration.clearCalibration();
    // The rejection only says that the command could not be sent. The app has to remember the wish
    // all the same, since nobody gives up a second time in this case and the marks must still be
    // gone after attach.
    if (when === 'is lost') await expect(giveUp()).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
    await attach();
    if (when === 'was lost') await giveUp();
    await vi.waitFor(() => expect([sablo.job.phase, sablo.configs.flameAlarm]).toEqual(['idle', true]));
  },
);

test.each<[string, (scene: Scene) => unknown]>([
  // The first command switches the flame alarm off for the marks.
  ['is lost before them', ({ machine, lose }) => machine.once('command', lose)],
  [
    'is lost for a moment while they are sent',
    ({ ext, lose, attach }) => {
      const { uploadGcode } = ext.apis!;
      // Resolves when the delayed upload has settled, well or badly, so the test can wait until
      // the marks had their chance to arrive. The link is already back when the original upload is
      // called, so a working link alone must not be enough to send them.
      return new Promise<void>((resolve) => {
        vi.spyOn(ext.apis!, 'uploadGcode').mockImplementationOnce(async (request) => {
          lose();
          await attach();
          return uploadGcode!(request).finally(resolve) as never;
        });
      });
    },
  ],
])('marks whose link %s are not sent afterwards', async (_, cut) => {
  const scene = await connect(machineOf('LR320', 'old'), SabloMaxExt as never);
  const { ext, machine } = scene;
  // Set up before the engraving starts, or the first command would already have passed.
  const isCut = cut(scene);
  await expect(ext.redBlueCalibration.startEngraving()).rejects.toBeDefined();
  await isCut;
  // Time for marks that might still arrive late; their absence can't be polled for.
  await sleep(200);
  expect([machine.job.phase, ext.runs.isUnderWay('marks')]).toEqual(['idle', false]);
});

// The extension is told of a job that waits and, right after the marks were started, of the end of
// that job. This late report must not be taken for the end of the marks, or the app would no
// longer feel responsible for them when the lid opens.
test('marks that are started as a job ends at the machine are still ended by an opened lid', async () => {
  const { ext, machine } = await connect(sablo, SabloMaxExt as never);
  ext.updateDeviceInfo({ currentStatus: 'BEFORE_START' });
  const started = ext.redBlueCalibration.startEngraving();
  ext.updateDeviceInfo({ currentStatus: 'CANCEL_PROCESS' });
  await started;
  await vi.waitFor(() => expect(machine.job.phase).toBe('ready'));
  machine.setSwitches({ lidOpen: true });
  await vi.waitFor(() => expect([machine.job.phase, machine.configs.flameAlarm]).toEqual(['idle', true]));
});

// The phone remembers marks that it has started, and the restarted app finds a waiting job without
// a task id, which is how marks look too. It must not stop that job on a mere resemblance.
test('a job without a task id that waits after engraved marks is not taken for those marks', async () => {
  const { ext, machine, phone, lose } = await connect(sablo, SabloMaxExt as never);
  await ext.redBlueCalibration.startEngraving();
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  lose();
  machine.job.prepare({ kind: 'processing' });
  const { ext: next } = await connect(machine, SabloMaxExt as never, phone);
  await next.runs.settle();
  expect(machine.job.phase).toBe('ready');
});

test('after cancelled marks another phone can burn its job', async () => {
  const { ext, machine } = await connect(machineOf('LR360'), LR360Ext);
  // Two rounds, so that leftovers of the first set of cancelled marks would show in the second or
  // in the job of the other phone.
  for (const _try of [1, 2]) {
    await ext.redBlueCalibration.startEngraving();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
    await ext.redBlueCalibration.clearCalibration();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).not.toBe('BEFORE_START'));
  }
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'of another phone' });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  // Leaves time for a belated stop of the cancelled marks, which would hit the foreign job.
  await sleep(2000);
  expect(machine.job.phase).toBe('ready');
});

// After the refusal the marks still wait at the machine. Either a second tap ends them or the app
// does so by itself, which settle waits for.
test.each<[string, (ext: SabloMaxDevice) => Promise<unknown>]>([
  ['by the next tap', (ext) => ext.redBlueCalibration.clearCalibration()],
  ['though nobody taps again', (ext) => ext.runs.settle()],
])('marks whose end the machine has refused are ended %s', async (_, end) => {
  const { ext, machine } = await connect(sablo, SabloMaxExt as never);
  await ext.redBlueCalibration.startEngraving();
  await vi.waitFor(() => expect(machine.job.phase).toBe('ready'));
  machine.setSwitches({ refuses: true });
  await expect(ext.redBlueCalibration.clearCalibration()).rejects.toBeDefined();
  machine.setSwitches({ refuses: false });
  await end(ext);
  expect(machine.job.phase).toBe('idle');
});

// The marks are stopped while no phone is connected. From then on every stop is refused with 503,
// as there is nothing to stop, and clearCalibration must resolve in spite of it; otherwise the
// user could never leave the calibration.
test('a calibration whose marks have ended with the link is given up, though an idle machine refuses a stop', async () => {
  const { ext, machine, lose, attach } = await connect(sablo, SabloMaxExt as never);
  await ext.redBlueCalibration.startEngraving();
  await vi.waitFor(() => expect(machine.job.phase).toBe('ready'));
  lose();
  machine.job.stop();
  await attach();
  vi.spyOn(ext.apis!, 'cancelPrint').mockRejectedValue({ code: 503, msg: 'nothing to stop' });
  await ext.redBlueCalibration.clearCalibration();
});

// Three sets of offsets are possible here: the zeros of the preparation, the new ones with 1
// everywhere and the former ones. Since storing has failed, the machine must get the former ones.
test('the former offsets come back when the user tries to store new ones while the link is lost', async () => {
  const { ext, machine, lose, attach } = await connect(machineOf('LR320'), SabloMaxExt as never);
  await ext.redBlueCalibration.resetToReady();
  lose();
  const saved = ext.redBlueCalibration.setLaserOffset({ redX: 1, redY: 1, blueX: 1, blueY: 1 });
  await expect(saved).rejects.toBeDefined();
  await attach();
  await vi.waitFor(() => expect(machine.configs).toMatchObject({ ...ALIGNED, secondOffsetFlag: true }));
});

test('marks whose machine is left while the offsets are cleared for them keep nobody waiting', async () => {
  const { ext, lose, attach } = await connect(sablo, SabloMaxExt as never);
  await ext.redBlueCalibration.resetToReady();
  lose();
  await attach();
  let left: Promise<unknown> | undefined;
  const { setUserConfigs: send } = ext.apis!;
  // Leaves the machine during the first change of settings and then sends that change all the
  // same. The offsets may thus be cleared after the leaving has begun, and they have to be
  // restored nevertheless. The promise is kept in left and awaited after the engraving has failed.
  vi.spyOn(ext.apis!, 'setUserConfigs').mockImplementationOnce((request) => {
    left = ext.endFrameAndRuns();
    return send!(request);
  });
  await expect(ext.redBlueCalibration.startEngraving()).rejects.toBeDefined();
  await left;
  expect(ext.runs.isUnderWay()).toBe(false);
  expect(sablo.configs).toMatchObject({ ...ALIGNED, flameAlarm: true });
});

test('marks whose machine is left while its frame ends for them are not engraved', async () => {
  const { ext, machine } = await connect(sablo, SabloMaxExt as never);
  await ext.frame.start('G0X1Y1\nG1X2Y2S10');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('FRAME_WORKING'));
  // The expectation is attached before the user leaves, so the rejection is handled from the
  // start. The marks have first to end the running frame, and the leaving falls into that gap.
  const engraved = expect(ext.redBlueCalibration.startEngraving()).rejects.toBeDefined();
  ext.onInactivate();
  await engraved;
  expect(machine.job.phase).toBe('idle');
});

// The marks are cancelled as if they were an ordinary job, so the calibration is never told to
// restore anything. The upload of the next job has to do it.
test('a job after marks that were cancelled as a job is burnt with the offsets', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await ext.redBlueCalibration.resetToReady();
  await ext.redBlueCalibration.startEngraving();
  await ext.processManager.cancel();
  ext.programs.sent = { folder: 'job/' };
  // Breaks the upload off where the job would be packed. Whatever the app does before that step
  // has been done by then, so the settings can be checked without sending a job. Other tests below
  // use the same trick.
  vi.spyOn(ext.processor, 'createTarFile').mockRejectedValue(new Error('far enough'));
  await expect(ext.processor.uploadGCodeCore()).rejects.toThrow('far enough');
  expect(sablo.configs).toMatchObject({ ...ALIGNED, secondOffsetFlag: true, flameAlarm: true });
});

// Two phones are connected to one machine, and ext has cleared the offsets. Whatever other sends
// now would be burnt in the wrong place, so it must be refused as long as ext is aligning.
test('no job of another phone is burnt while one phone has cleared the offsets to align the lights', async () => {
  const other = await connect(sablo, SabloMaxExt as never);
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await ext.redBlueCalibration.resetToReady();
  other.ext.programs.sent = { folder: 'job/' };
  await expect(other.ext.processor.uploadGCodeCore()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  // Nor after a gap of its link, when the machine reports that it was never aligned.
  other.lose();
  await other.attach();
  await expect(other.ext.processor.uploadGCodeCore()).rejects.toMatchObject({ code: 'COMMON_BUSY' });

  // Nor do the offsets come back in the middle of a job, such as one from a memory stick.
  sablo.program = { motion: '' };
  sablo.job.prepare({ kind: 'processing', taskId: 'T2' });
  await expect(other.ext.processor.startProcessCore('T2')).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  sablo.pressButton();
  await vi.waitFor(() => expect(ext.isInGrave).toBe(true));
  // Giving the offsets back now would shift the rest of the running job, so the calibration can't
  // be left yet and the cleared values stay.
  await expect(ext.redBlueCalibration.clearCalibration()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(sablo.configs).toMatchObject({ laserOffsetBlue: 'M531X0Y0B', secondOffsetFlag: false });
  // Nobody calls clearCalibration again: the end of the job alone has to bring the offsets back.
  sablo.job.stop();
  await vi.waitFor(() => expect(sablo.configs).toMatchObject({ ...ALIGNED, secondOffsetFlag: true }));
});

// The first phone restores the offsets as soon as it is back, without knowing that the second one
// has cleared them for itself. Before its next step the second phone therefore has to look again
// and clear them once more, and at the end it still has to give back the former values.
test.each<[string, (ext: SabloMaxDevice) => Promise<unknown>]>([
  ['the marks', (ext) => ext.redBlueCalibration.startEngraving()],
  ['the next preparation', (ext) => ext.redBlueCalibration.resetToReady()],
])(
  'a phone that was cut off in an alignment gives no offsets to %s of another phone when it is back',
  async (_, goOn) => {
    const { ext: first, lose, attach } = await connect(sablo, SabloMaxExt as never);
    await first.redBlueCalibration.resetToReady();
    lose();
    const { ext } = await connect(sablo, SabloMaxExt as never);
    await ext.redBlueCalibration.resetToReady();
    await attach();
    await vi.waitFor(() => expect(sablo.configs).toMatchObject(ALIGNED));
    await goOn(ext);
    expect(sablo.configs).toMatchObject({ laserOffsetRed: 'M531X0Y0R', laserOffsetBlue: 'M531X0Y0B' });
    await ext.redBlueCalibration.clearCalibration();
    await vi.waitFor(() => expect(sablo.configs).toMatchObject({ ...ALIGNED, secondOffsetFlag: true }));
  },
);

test('a job is not burnt in the wrong place when another phone clears the offsets while it is sent', async () => {
  const other = await connect(sablo, SabloMaxExt as never);
  const { ext } = await connect(sablo, SabloMaxExt as never);
  ext.programs.sent = { folder: 'job/' };
  vi.spyOn(ext.processor, 'createTarFile').mockResolvedValue();
  Object.assign(ext.fileHelper, { readBlob: async () => new Blob(['job']) });
  const order = vi.fn();
  ext.overrideApis({
    // The other phone clears the offsets in the middle of the upload. A check before the upload is
    // thus not enough; the app has to check again before uploadGcodeConfig orders the job, and
    // order must never be called.
    uploadGcode: () => other.ext.redBlueCalibration.resetToReady(),
    uploadGcodeConfig: async () => order(),
  });
  await expect(ext.processor.uploadGCodeCore()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(order).not.toHaveBeenCalled();
});

test('leaving a calibration switches off no light of a job that another phone has begun', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  sablo.program = { motion: '' };
  sablo.job.prepare({ kind: 'processing', taskId: 'T2' });
  sablo.pressButton();
  await vi.waitFor(() => expect(ext.isInGrave).toBe(true));
  // Records each command that reaches the machine while three calibrations are left. Changes of
  // the settings are allowed, but nothing that would touch a light, the head or the job.
  const heard: string[] = [];
  const hear = ({ path }: { path: string }) => void heard.push(path);
  sablo.on('command', hear);
  onTestFinished(() => void sablo.off('command', hear));
  await ext.redBlueCalibration.clearCalibration();
  await ext.redBlueCalibrationV2.clear();
  await ext.focusCalibration.abandon();
  expect(heard.filter((path) => path !== '/device/configs')).toEqual([]);
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
});

test('a job that another phone has begun during an upload burns on', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  ext.programs.sent = { folder: 'job/' };
  vi.spyOn(ext.processor, 'createTarFile').mockResolvedValue();
  Object.assign(ext.fileHelper, { readBlob: async () => new Blob(['job']) });
  ext.overrideApis({
    // By the time this upload ends, the job T2 of another phone is already burning and the app
    // knows it. The upload has to fail as busy, and its cleanup must not stop a job that isn't its
    // own.
    async uploadGcode() {
      sablo.program = { motion: '' };
      sablo.job.prepare({ kind: 'processing', taskId: 'T2' });
      sablo.pressButton();
      await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    },
  });
  await expect(ext.processor.uploadGCodeCore()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(sablo.job).toMatchObject({ phase: 'running', current: { taskId: 'T2' } });
});

// The job strikes at two moments: right after the marks were asked for, or once their delivery has
// begun. In both cases the marks give way, and the job goes on only with the offsets and the alarm
// restored.
test.each(['checked', 'sent'])(
  'a job that follows while the marks are being %s takes their place',
  async (step) => {
    const { ext } = await connect(sablo, SabloMaxExt as never);
    await ext.redBlueCalibration.resetToReady();
    const beginJob = vi.spyOn(ext.delivery, 'beginJob');
    const marks = ext.redBlueCalibration.startEngraving().catch(() => 'not engraved');
    if (step === 'sent') await vi.waitFor(() => expect(beginJob).toHaveBeenCalled());
    ext.programs.sent = { folder: 'job/' };
    vi.spyOn(ext.processor, 'createTarFile').mockRejectedValue(new Error('far enough'));
    const end = await ext.processor.uploadGCodeCore().catch((error: unknown) => error);
    expect(end).toEqual(new Error('far enough'));
    expect(await marks).toBe('not engraved');
    expect(sablo.configs).toMatchObject({ ...ALIGNED, flameAlarm: true });
  },
);

// In the first case the one failed question must not stop the job: the app asks again, restores
// the offsets and gets as far as the packing. In the second the offsets can't be restored, so the
// upload has to fail with 'lost' before it packs anything.
test.each([
  ['does not answer once', 'getConfigs', 1, ALIGNED, 'far enough'],
  ['does not take its offsets', 'setUserConfigs', 99, {}, 'lost'],
] as const)(
  'no job is sent without offsets after an alignment whose machine %s',
  async (_, name, times, offsets, end) => {
    const { ext } = await connect(sablo, SabloMaxExt as never);
    await ext.redBlueCalibration.resetToReady();
    ext.programs.sent = { folder: 'job/' };
    vi.spyOn(ext.processor, 'createTarFile').mockRejectedValue(new Error('far enough'));
    const { [name]: send } = ext.apis!;
    let left: number = times;
    const fails = vi.spyOn(ext.apis!, name).mockImplementation(async (request) => {
      // Counts the failures down. With 1 only the first call throws and the second passes; 99 is
      // more than the upload gets through, so there each call fails until the mock is removed.
      if (left-- > 0) throw new Error('lost');
      return send!(request);
    });
    await expect(ext.processor.uploadGCodeCore()).rejects.toThrow(end);
    expect(sablo.configs).toMatchObject(offsets);
    fails.mockRestore();
    await vi.waitFor(() => expect(sablo.configs).toMatchObject({ ...ALIGNED, secondOffsetFlag: true }));
  },
);

// The app has to know the former offsets before it clears them, or it could never give them back.
// An answer without them must therefore end the preparation with an error and leave the machine
// untouched.
test.each<[string, (settings: object) => object]>([
  ['nothing', () => ({})],
  ['no offsets', (settings) => ({ ...settings, laserOffsetRed: null, laserOffsetBlue: null })],
])('an alignment whose machine answers %s leaves the offsets', async (_, tell) => {
  const { ext, machine } = await connect(sablo, SabloMaxExt as never);
  // Alters only the answer about the settings and passes all others on as they are. The machine is
  // shared, so the distortion is taken away when the test ends.
  machine.distort = (name, answer) => (name === 'GET /device/configs' ? tell(answer as object) : answer);
  onTestFinished(() => void Object.assign(machine, { distort: undefined }));
  await expect(ext.redBlueCalibration.resetToReady()).rejects.toMatchObject({ code: 'LR_CALIB_RESET_FAIL' });
  await ext.redBlueCalibration.clearCalibration();
  expect(machine.configs).toMatchObject({ ...ALIGNED, secondOffsetFlag: true });
});

test('an alignment that is given up at its first question leaves the offsets', async () => {
  const { ext, machine } = await connect(sablo, SabloMaxExt as never);
  const found = stateOf(machine);
  let leaving: Promise<void> | undefined;
  ext.overrideApis({
    getConfigs(send, _, request) {
      // Only the first question gives the alignment up, as ??= keeps the promise of that call. It
      // is not awaited here, so the question is still answered while the alignment is being left.
      leaving ??= ext.redBlueCalibration.clearCalibration();
      return send!(request);
    },
  });
  await expect(ext.redBlueCalibration.resetToReady()).rejects.toMatchObject({ code: 'LR_CALIB_RESET_FAIL' });
  await leaving;
  // Everything is as before except the red pointer, which stays off after an alignment that was
  // given up.
  await vi.waitFor(() => expect(stateOf(machine)).toEqual({ ...found, redPointer: false }));
});

test('an alignment that is given up as it starts again does not block the machine', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  // The expectation is attached at once, because the calibration is given up before the start
  // could get any further.
  const begunAgain = expect(ext.redBlueCalibration.startAgain(false)).rejects.toBeDefined();
  await ext.redBlueCalibration.clearCalibration();
  await begunAgain;
  expect(ext.runs.isUnderWay()).toBe(false);
  expect(sablo.configs).toMatchObject(ALIGNED);
});

// The first case leaves the offsets cleared. The second puts them back as another phone would do,
// so the app has more to ask before it can engrave, and the marks are given up at the second
// answer.
test.each([
  ['is asked for its offsets', 1, {}],
  ['gets those of another phone back', 2, ALIGNED],
])('marks that are given up while the machine %s leave no run open', async (_, question, offsets) => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await ext.redBlueCalibration.resetToReady();
  Object.assign(sablo.configs, offsets);
  const { getConfigs } = ext.apis!;
  let asked = 0;
  vi.spyOn(ext.apis!, 'getConfigs').mockImplementation(async (request) => {
    const answer = await getConfigs!(request);
    // Questions count only while the engraving is under way, because && skips the counter
    // otherwise. The answer is held back until the calibration has been given up, so the app goes
    // on with a reply that is already out of date.
    if (ext.redBlueCalibration.engraving.isUnderWay && ++asked === question)
      await ext.redBlueCalibration.clearCalibration();
    return answer;
  });
  await expect(ext.redBlueCalibration.startEngraving()).rejects.toBeDefined();
  expect(ext.runs.isUnderWay()).toBe(false);
  expect(sablo.configs).toMatchObject({ ...ALIGNED, flameAlarm: true });
});

test('the measuring of the height ends with its calibration', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  const measured = expect(ext.camera.zCalibrationCore()).rejects.toBeDefined();
  await ext.redBlueCalibration.clearCalibration();
  await measured;
});

test.each<[string, (service: Lr390Ext['redBlueCalibrationV2']) => unknown, object]>([
  ['a cancel', (service) => service.clear(), { code: expect.anything() }],
  ['a sleep', () => sleepPhone(45), { message: expect.stringContaining('asleep') }],
])(
  'no blue light traces its cross after %s while the phone was still writing the program',
  async (_, end, told) => {
    const machine = machineOf('LR390-CLASS-1');
    const { ext } = await connect(machine, Lr390Ext as never);
    const { redBlueCalibrationV2: service } = ext as unknown as Lr390Ext;
    // Replaced by the real resolve as soon as the promise below is made, which happens
    // synchronously. The test can then decide when the program is written.
    let write = (_: string) => {};
    const written = new Promise<string>((resolve) => {
      write = resolve;
    });
    vi.spyOn(service, 'ensureWalkBorderGcode').mockReturnValue(written);
    const photo = service.takeBluePassThroughPhoto().catch((error) => error);
    await vi.waitFor(() => expect(service.ensureWalkBorderGcode).toHaveBeenCalled());
    await end(service);
    // Watched only from here on, after the end has struck, so that just the orders caused by the
    // late program count.
    const order = vi.spyOn(ext.apis!, 'uploadWalkBorder' as never);
    write('G0X110Y98\nG1X112Y98S10\n');
    expect(await photo).toMatchObject(told);
    expect(order).not.toHaveBeenCalled();
  },
);

test('the light of a step goes out when the user leaves, and a head that moves since is not stopped', async () => {
  const { ext, machine } = await connect(sablo, SabloMaxExt as never);
  const { command } = ext.apis!;
  let letPass = () => {};
  const isPassing = new Promise<void>((resolve) => {
    letPass = resolve;
  });
  const light = vi.fn();
  // Holds each command that begins with M3 until letPass is called, and lets the others through.
  // The command for the light is thus still on its way when the user leaves.
  vi.spyOn(ext.apis!, 'command').mockImplementation(async (request) => {
    if (String(request?.params?.cmd).startsWith('M3')) {
      light();
      await isPassing;
    }
    return command!(request);
  });
  const parking = ext.redBlueCalibration.storeOffsets().catch(() => 'left');
  await vi.waitFor(() => expect(light).toHaveBeenCalled());
  await ext.redBlueCalibration.abandon();
  expect(await parking).toBe('left');
  await sleep(500);
  // A new movement of the head starts before the late light command gets through. What follows
  // must put out the light but not stop this movement, so handFocus has to end with true.
  const focusing = ext.control.handFocus(5, false);
  await vi.waitFor(() => expect(ext.control.isMoving).toBe(true));
  letPass();
  expect(await focusing).toBe(true);
  await vi.waitFor(() => expect(machine.ways.shines!().blueLaser).toBe(0));
});

test('a calibration leaves the flame alarm on that another phone has switched on again', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await ext.deviceSettings.setFlameAlarm(false);
  // The app has switched the alarm off, and then another phone switches it on. The app must
  // neither repeat its own old value here nor restore it after the next calibration, but go by
  // what the machine says at that time.
  sablo.configs.flameAlarm = true;
  await ext.redBlueCalibration.clearCalibration();
  expect(sablo.configs.flameAlarm).toBe(true);
  await ext.redBlueCalibration.startEngraving();
  expect(sablo.configs.flameAlarm).toBe(false);
  await ext.redBlueCalibration.clearCalibration();
  expect(sablo.configs.flameAlarm).toBe(true);
});

test('a laser that still reports its former settings gets its offsets and its flame alarm back', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  const before = pickFields(sablo.configs, SETTINGS);
  onTestFinished(() => sablo.setSwitches({ settingsDelay: 0 }));
  sablo.setSwitches({ settingsDelay: 700 });
  // With the delay the machine goes on reporting old settings after a change. The second round is
  // the harder one: a reading from the first might show cleared offsets or a disabled alarm, and
  // the app must not keep those as the state to return to.
  for (const _ of ['once', 'and once more']) {
    await ext.redBlueCalibration.resetToReady();
    await ext.redBlueCalibration.startEngraving();
    expect(sablo.configs.flameAlarm).toBe(false);
    await ext.redBlueCalibration.clearCalibration();
    expect(pickFields(sablo.configs, SETTINGS)).toEqual(before);
  }
});

test('a focus whose phone is gone can be ended by another phone that wants to send a job', async () => {
  const { ext, phone } = await connect(sablo, SabloMaxExt as never);
  // The mode is set at the machine itself, so the focus belongs to no phone that could end it. The
  // app must refuse to focus but ask its user, and only the confirmed question ends the foreign
  // focus.
  sablo.setMode('P_AUTOFOCUS');
  await ext.camera.showBed('spot');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('AUTOFOCUS'));
  await expect(ext.autoFocus()).rejects.toMatchObject({ code: 'LR_FOCUSING' });
  expect(sablo.mode).toBe('P_AUTOFOCUS');
  phone.dialog.warning.mock.lastCall![0].onPositiveClick();
  await vi.waitFor(() => expect([ext.deviceInfo.currentStatus, sablo.mode]).toEqual(['IDLE', 'P_IDLE']));
  await vi.waitFor(() => expect(isUnlit(sablo)).toBe(false));
});

test('an old question whether to end a focus does not affect the job that has begun since', async () => {
  const { ext, phone } = await connect(sablo, SabloMaxExt as never);
  sablo.setMode('P_AUTOFOCUS');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('AUTOFOCUS'));
  await expect(ext.autoFocus()).rejects.toMatchObject({ code: 'LR_FOCUSING' });
  sablo.setMode('P_IDLE');
  sablo.program = { motion: '' };
  sablo.job.prepare({ kind: 'processing', taskId: 't1' });
  onTestFinished(() => sablo.job.stop());
  sablo.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  // Watched from after the job has begun. The old question is answered now, and a late change of
  // mode would break into that job.
  const changeMode = vi.spyOn(sablo, 'setMode');
  phone.dialog.warning.mock.lastCall![0].onPositiveClick();
  await sleep(500);
  expect(changeMode).not.toHaveBeenCalled();
});

// The user is asked about t1, and while the question is open t2 takes its place. The start that is
// then confirmed must fail as busy instead of starting t2.
test('an old question before a start does not begin the job that another phone has sent since', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  const send = async (taskId: string) => {
    sablo.job.stop();
    sablo.program = { motion: '' };
    sablo.job.prepare({ kind: 'processing', taskId });
    await vi.waitFor(() => expect(ext.delivery).toMatchObject({ taskAtWork: taskId, isJobWaiting: true }));
  };
  await send('t1');
  const answerLate = async (start: () => Promise<void>) => {
    await send('t2');
    await expect(start()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  };
  // Wrapped in a mock so that its promise can be awaited below; otherwise a failed expectation
  // inside it could go unnoticed.
  const onPass = vi.fn(answerLate);
  await ext.startProcess(onPass, () => undefined);
  await onPass.mock.results[0]!.value;
  expect(sablo.job.phase).toBe('ready');
});

// The three delays let the cancel fall into different stages of the photo. Each time it has to
// resolve with undefined, and neither a message nor a new background may appear.
test.each([50, 300, 700])('a photo that is cancelled after %i ms is not delivered', async (ms) => {
  const { ext, machine } = await connect(sablo, SabloMaxExt as never);
  const tell = vi.spyOn(ext, 'showMessage');
  const show = vi.spyOn(ext, 'updateCanvasBackImg');
  machine.setSwitches({ answerDelay: 80 });
  onTestFinished(() => machine.setSwitches({ answerDelay: 0 }));
  const photo = ext.setBackGroundImg();
  await new Promise((resolve) => setTimeout(resolve, ms));
  ext.cancelTakePhoto();
  expect(await photo).toBeUndefined();
  expect([tell.mock.calls.length, show.mock.calls.length]).toEqual([0, 0]);
});

/**
 * Judged by the size of the picture and not by its brightness: one that is less than 100 high
 * counts as black.
 */
const isBlack = async (photo: Blob) => (await decodePng(Buffer.from(await photo.arrayBuffer()))).height < 100;

test('a focus that begins during a photo waits for its light', async () => {
  const { ext, lastPhoto } = await connect(oldSablo, SabloMaxExt as never);
  // Starts as true, so the test also fails if the photo never gets as far as the step that is
  // replaced below.
  let isDark = true;
  vi.spyOn(ext.camera, 'resizeIfNeeded').mockImplementation(async () => {
    isDark = await isBlack(lastPhoto());
  });
  const photo = ext.setBackGroundImg();
  await new Promise((resolve) => setTimeout(resolve, 400));
  const focused = ext.autoFocus();
  await photo;
  expect(isDark).toBe(false);
  expect(await focused).toBeCloseTo(0);

  // A focus that is broken off leaves its last picture on the machine.
  const stopped = ext.autoFocus().catch(() => undefined);
  // Polled every 2 ms, because the light is out only for a short time during the focus. The button
  // at the machine then breaks the focus off in that very phase.
  await vi.waitFor(() => expect(isUnlit(oldSablo)).toBe(true), { interval: 2 });
  ext.emit('FOCUS_STOPED', { info: 'Button' });
  await stopped;
  await ext.setBackGroundImg();
  expect(isDark).toBe(false);
});

test('a focus that is stopped before its order is sent does not begin', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  const { controlLed: light } = ext.apis!;
  const begin = vi.spyOn(ext.apis!, 'startAutoFocus');
  // Stops the focus while its first light command is on the way. After it the app has to look
  // again whether it is still wanted, before it orders the focus.
  vi.spyOn(ext.apis!, 'controlLed').mockImplementationOnce(async (request) => {
    void ext.control.stopZ();
    return light!(request);
  });
  await expect(ext.autoFocus()).rejects.toBeDefined();
  expect(begin).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(sablo.mode).toBe('P_IDLE'));
});

test('a focus is over at once when it is stopped while the machine does not tell its height', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  // A question for the height that is never answered. The stop has to settle the focus by itself,
  // or the user would wait for ever.
  vi.spyOn(ext.apis!, 'focusParameter').mockReturnValue(new Promise(() => {}));
  const focused = ext.autoFocus().catch(({ code }) => code);
  await new Promise<void>((resolve) => ext.on('FOCUS_FINISHED', () => resolve()));
  await sleep(100);
  await ext.control.stopZ();
  expect(await focused).toBe('LR_FOCUS_INTERRUPT');
});

test('a frame after a focus whose stop is confirmed late ends when its user leaves', async () => {
  const { ext, machine } = await connect(machineOf('LR360'), LR360Ext);
  const { focusControl } = ext.apis!;
  const focusing = ext.control.handFocus(5, false).catch(() => 'stopped');
  await vi.waitFor(() => expect(ext.control.isMoving).toBe(true));
  // The machine stops at once, but the phone hears of it only after a wait of 3000. The frame is
  // started in between, so the late confirmation must not make the app forget that a frame has to
  // be ended.
  vi.spyOn(ext.apis!, 'focusControl').mockImplementation(async (request) => {
    const answer = await focusControl!(request);
    await sleep(3000);
    return answer;
  });
  const stopping = ext.control.endFocus();
  expect(await focusing).toBe('stopped');
  await ext.frame.start('G0X1Y1\nG1X2Y2S10');
  await stopping;
  await sleep(500);
  await ext.endFrameAndRuns();
  expect(machine.job.phase).toBe('idle');
});

// The two cases differ only in the task id, which is empty for marks. In both the app has to take
// the warming up for a job under way.
test.each([
  ['its job', 'T1'],
  ['marks', ''],
])('a laser that warms up for %s accepts nothing else, and its key ends them', async (_, taskId) => {
  const { ext, machine, lose, attach } = await connect(machineOf('LR360'), LR360Ext);
  // Long enough for all the checks to fall into the warming up. The entry is deleted afterwards,
  // as it would slow down later tests of this shared machine.
  machine.times.heat = 120_000;
  onTestFinished(() => void delete machine.times.heat);
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId, warmsUp: true });
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('HEAT_STARTED'));
  const busy = { code: 'COMMON_BUSY' };
  await expect(ext.autoFocus()).rejects.toMatchObject(busy);
  await expect(ext.redBlueCalibration.resetToReady()).rejects.toMatchObject(busy);
  lose();
  await attach();
  expect(ext.deviceInfo.currentStatus).toBe('HEAT_STARTED');
  // The refused preparation and the new connection have left the settings alone.
  expect(machine.configs).toMatchObject({ ...ALIGNED, secondOffsetFlag: true });
  machine.setSwitches({ keyInserted: false });
  onTestFinished(() => machine.setSwitches({ keyInserted: true }));
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
});

test('a laser that warms up before it gets its job accepts that, even after a job whose end was not reported', async () => {
  const { ext, machine, lose, attach } = await connect(machineOf('LR360'), LR360Ext);
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'T0' });
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  lose();
  // The job T0 ends while no phone is connected, so the app never hears of it and could take the
  // next warming up for a part of that job.
  machine.job.stop();
  await attach();
  ext.programs.sent = { folder: 'job/' };
  vi.spyOn(ext.processor, 'createTarFile').mockResolvedValue();
  Object.assign(ext.fileHelper, { readBlob: async () => new Blob(['job']) });
  ext.overrideApis({
    async uploadGcode() {
      // The machine reports the warming up during the upload, before it has any job. That must not
      // make the app believe that the machine is busy with something else; the order for T1 has to
      // follow.
      machine.notice('STATUS_CONTROLLER', 'HEAT_STARTED', {});
      await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('HEAT_STARTED'));
    },
    uploadGcodeConfig: async () => machine.job.prepare({ kind: 'processing', taskId: 'T1' }),
  });
  await ext.processor.uploadGCodeCore();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
});

test('a machine that reports an unknown mode during its paused job still has the job', async () => {
  const { ext, machine } = await connect(machineOf('LR360'), LR360Ext);
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'T1' });
  machine.pressButton();
  // The first press has started the job, and this one pauses it.
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('PAUSE_PROCESS'));
  // When the app asks for the mode, it gets one that it can't assign to any status. The known
  // status of the paused job then has to stand.
  machine.distort = (name, answer) =>
    name === 'GET /device/runtime-infos' ? { curMode: { mode: 'P_USB_KEY_LOCK' } } : answer;
  onTestFinished(() => void Object.assign(machine, { distort: undefined }));
  await ext.initDeviceInfo();
  expect(ext.deviceInfo.currentStatus).toBe('PAUSE_PROCESS');
});

test('a focus that is stopped as it has measured leaves the head where it is', async () => {
  const { ext, machine } = await connect(oldSablo, SabloMaxExt as never);
  const orders: string[] = [];
  const hear = ({ path, data }: MachineRequest) =>
    void (path === '/focus/control' && orders.push(data.action));
  machine.on('command', hear);
  // The stop falls right behind the measured height, when the order to move there would be next.
  // The list of orders must therefore end with 'stop' and contain no 'goTo'.
  machine.distort = (_, answer, { data }) => {
    if (data?.action === 'coord') void ext.control.stopZ();
    return answer;
  };
  onTestFinished(() => {
    machine.off('command', hear);
    machine.distort = undefined;
  });
  await expect(ext.autoFocus()).rejects.toMatchObject({ code: 'LR_FOCUS_INTERRUPT' });
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect(orders).toEqual(['coord', 'stop']);
});

test.each<[string, (ext: SabloMaxDevice) => Promise<unknown>]>([
  ['a move', (ext) => ext.handFocus(5)],
  ['a homing', (ext) => ext.reset()],
])('%s that takes the place of a focus does not begin once the head is stopped', async (_, move) => {
  const { ext, machine } = await connect(oldSablo, SabloMaxExt as never);
  const focused = ext.autoFocus().catch(() => undefined);
  await vi.waitFor(() => expect(machine.mode).toBe('P_AUTOFOCUS'));
  // Recorded only once the focus is under way. The new movement first has to end that focus, and
  // the stop comes while it still waits for that, so no 'goTo' may follow.
  const orders: string[] = [];
  const hear = ({ path, data }: MachineRequest) =>
    void (path === '/focus/control' && orders.push(data.action));
  machine.on('command', hear);
  onTestFinished(() => void machine.off('command', hear));
  const moved = move(ext).catch(() => undefined);
  await sleep(20);
  await ext.control.stopZ();
  await Promise.all([focused, moved]);
  expect(orders).not.toContain('goTo');
});

test.each([
  ['in place of a focus', false],
  ['after one that was stopped', true],
])(
  "a height that is set %s, while the phone's kit leads the head on, holds without a measuring light",
  async (_, isStopped) => {
    const machine = machineOf('LR390', 'old');
    const { ext } = await connect(machine, Lr390Ext as never);
    const lead = (z: number) =>
      fetch(`http://${machine.address}:8080/focus/control`, {
        method: 'POST',
        body: JSON.stringify({ action: 'goTo', z }),
      });
    // Stands for a kit that sends its orders straight to the machine, past the extension, so the
    // app can't hold them back. It sends 60, 50 and 40 with a pause of 1000 after each.
    ext.zqm.lr340AutoFocusSync = async () => {
      for (const z of [60, 50, 40]) {
        await lead(z);
        await sleep(1000);
      }
    };
    const light = vi.spyOn(ext.apis!, 'controlLaserHead');
    const focused = ext.autoFocus().catch((error) => error);
    // The machine reports each of these moves as a focus.
    await vi.waitFor(() =>
      expect([machine.mode, ext.deviceInfo.currentStatus]).toEqual(['P_AUTOFOCUS', 'IDLE']),
    );
    if (isStopped) await ext.control.endFocus();
    await ext.handFocus(5);
    expect(await focused).toMatchObject({ code: 'LR_FOCUS_INTERRUPT' });
    // Longer than the three pauses of the kit together, so its last order has been sent. The head
    // still has to stand where handFocus has put it, and the measuring light was never asked for.
    await sleep(4000);
    expect([await ext.control.getZ(), light.mock.calls.length]).toEqual([11, 0]);
  },
);

test('the blue laser that measures a height goes out, though the LAN has fallen silent', async () => {
  const { ext, machine } = await connect(machineOf('LR390-CLASS-1'), Lr390Ext as never);
  void ext.camera.zCalibrationCore().catch(() => undefined);
  const power = () => machine.ways.shines!().blueLaser;
  await vi.waitFor(() => expect(power()).toBeGreaterThan(POINTER), { interval: 5 });
  leaveLan(ext, machine);
  // The LAN is gone, but the extension still believes in it, and the command for the laser head
  // gets no answer. The app must not wait for that answer for ever, but get the light out in
  // another way within 30 seconds.
  ext.connector = { ...ext.connector!, isLocalConnected: true };
  vi.spyOn(ext.apis!, 'controlLaserHead').mockReturnValue(new Promise(() => undefined));
  const start = Date.now();
  await vi.waitFor(() => expect(power()).toBe(0));
  expect(Date.now() - start).toBeLessThan(30_000);
});

test.each<[string, (ext: SabloMaxDevice, machine: SimulatedMachine) => unknown]>([
  ['its focus is stopped', (ext) => ext.control.endFocus()],
  ['its user leaves', (ext) => ext.endFrameAndRuns()],
  ['its lid is opened', (_, machine) => machine.setSwitches({ lidOpen: true })],
])(
  'the blue laser that measures a height does not burn on until the photo has arrived when %s',
  async (_, end) => {
    const { ext, machine } = await connect(machineOf('LR390', 'old'), Lr390Ext as never);
    // The photo takes 20,000 and then fails. The light has to be out in less than 10,000, which is
    // possible only if the app does not wait for the photo.
    vi.spyOn(ext.apis!, 'captureGlobalImage').mockImplementation(async () => {
      await sleep(20_000);
      throw new Error('timeout');
    });
    const focused = ext.autoFocus().catch(() => 'stopped');
    const power = () => machine.ways.shines!().blueLaser;
    await vi.waitFor(() => expect(power()).toBeGreaterThan(POINTER), { interval: 5 });
    const start = Date.now();
    const ended = end(ext, machine);
    await vi.waitFor(() => expect(power()).toBe(0), { interval: 5 });
    expect(Date.now() - start).toBeLessThan(10_000);
    await Promise.all([ended, focused]);
  },
);

// A photo is already being taken, so the measuring has to wait for its turn, and the lid opens
// meanwhile. The focus then gives null and the zero of the height 'LR_GAP_OPEN'.
test.each<[string, (ext: SabloMaxDevice) => Promise<unknown>, unknown]>([
  ['a focus', (ext) => ext.autoFocus(), null],
  ['the zero of the height', (ext) => ext.camera.zCalibrationForBridge(), 'LR_GAP_OPEN'],
])('%s is not measured if the lid is opened during the photo', async (_, measure, outcome) => {
  const { ext, machine } = await connect(machineOf('LR390', 'old'), Lr390Ext as never);
  const light = vi.spyOn(ext.control, 'setBlueLaserHeadPower');
  vi.spyOn(ext, 'showGapModal').mockImplementation(() => undefined);
  const photo = ext.camera.calibrationCompose(undefined, false);
  const measured = measure(ext).catch(({ code }) => code);
  await sleep(100);
  machine.setSwitches({ lidOpen: true });
  expect(await measured).toBe(outcome);
  await photo;
  // The blue laser may be set as a pointer, up to 10, but not with the power for measuring. If it
  // was never set at all, the list is empty and the check holds too.
  expect(light.mock.calls.flat().every((power) => power! <= POINTER)).toBe(true);
});

const pressStop = (machine: SimulatedMachine) => machine.setSwitches({ emergencyStop: true });

test.each<[string, SimulatedMachine, unknown, (machine: SimulatedMachine) => void]>([
  ['the emergency stop of a Sablo Max', sablo, SabloMaxExt, pressStop],
  ['the emergency stop of an LR360', machineOf('LR360'), LR360Ext, pressStop],
  [
    'the alarm of an LR330 that was moved',
    machineOf('LR330'),
    LR330Ext,
    (machine) => machine.report({ level: 'warning', module: 'GYRO_SENSOR', type: 'MACHINE_TILTED' }),
  ],
  [
    'a flame in an LR330',
    machineOf('LR330'),
    LR330Ext,
    (machine) => machine.report({ level: 'fatal', module: 'FIRE_RECOGNITION', type: 'FIND_EXCEPTION' }),
  ],
])('after %s the app does not move the head any further', async (_, machine, Laser, stop) => {
  const { ext } = await connect(machine, Laser as never);
  const moves: string[] = [];
  const hear = ({ path }: MachineRequest) => {
    if (!/focus\/control|cnc\/cmd/.test(path)) return;
    // push returns the new length, so the machine is stopped exactly at the first movement.
    // Commands that follow under cnc/cmd would move the head after the stop, and none may arrive.
    if (moves.push(path) === 1) stop(machine);
  };
  machine.on('command', hear);
  onTestFinished(() => {
    machine.off('command', hear);
    machine.setSwitches({ emergencyStop: false });
  });
  await expect(ext.redBlueCalibration.resetToReady()).rejects.toMatchObject({ code: 'LR_CALIB_RESET_FAIL' });
  expect(moves.filter((path) => path.includes('cmd'))).toEqual([]);
});

test('marks that end with an emergency stop, after which the laser refuses everything, cause no false warning', async () => {
  const { ext, machine } = await connect(sablo, SabloMaxExt as never);
  onTestFinished(() => machine.setSwitches({ emergencyStop: false }));
  await ext.redBlueCalibration.startEngraving();
  const tell = vi.spyOn(ext, 'showMessage');
  machine.setSwitches({ refuses: true, emergencyStop: true });
  // Long enough for the app to try its stops and be refused. The emergency stop has already ended
  // the marks, so a warning that they could not be stopped would be false.
  await sleep(8000);
  expect(ext.runs.isUnderWay()).toBe(false);
  expect(tell).not.toHaveBeenCalledWith(expect.objectContaining({ key: NOT_STOPPED }));
  machine.setSwitches({ refuses: false, emergencyStop: false });
  await vi.waitFor(() => expect(machine.configs).toMatchObject({ ...ALIGNED, flameAlarm: true }));
});

// The app has to light the marks for the photo without leaving the front light on: afterwards it
// must be at 0 again and the back light at 138.
test('an LR360 whose front light is off still sees its marks', async () => {
  const machine = machineOf('LR360');
  const { ext, lastPhoto } = await connect(machine, LR360Ext as never);
  await ext.setFillLightBrightFront(0);
  await ext.camera.calibrationCompose(undefined, false);
  expect(await isBlack(lastPhoto())).toBe(false);
  expect(machine.ways.shines!()).toMatchObject({ front: 0, back: 138 });
  // Set back by hand, since beforeEach restores only the offsets, the flag and the alarm, not the
  // lights.
  await ext.setFillLightBrightFront(50);
});

test('each focus pattern begins at the surface of the material', async () => {
  const { ext, machine } = await connect(sablo, SabloMaxExt as never);
  // The pattern is cancelled at its first mark.
  vi.spyOn(machine.job, 'progress', 'get').mockReturnValue(0.05);
  // The second round shows what matters. The first begins at 11 and leaves the head at 6 when it
  // is cancelled; a pattern that started from where the head stands would then begin too low, but
  // it has to begin at 11 again.
  for (const _ of [1, 2]) {
    await ext.focusCalibration.uploadFocusGcode(10, 0, 3);
    expect(await ext.control.getZ()).toBe(11);
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    await ext.focusCalibration.cancel();
    expect(await ext.control.getZ()).toBe(6);
  }
});

test('a laser that is connected again between two steps of its job refuses a reset', async () => {
  const { ext, machine, lose, attach } = await connect(machineOf('LR360'), LR360Ext);
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'T1' });
  machine.job.start();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  lose();
  // The machine now rests between two steps and reports itself idle, though its job is not over.
  // The app has connected anew and can't go by that status alone when it is asked for a factory
  // reset.
  const goOn = beginRest(machine);
  await attach();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  await expect(ext.resetFactory()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  goOn();
});

test('leaving a machine whose link was lost during a frame shows no failed stop', async () => {
  const { ext, lose } = await connect(machineOf('LR360'), LR360Ext);
  await ext.frame.start('G0X1Y1\nG1X2Y2S10');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('FRAME_WORKING'));
  lose();
  // Watched only after the link is lost. No stop can be sent any more, and that alone must not be
  // shown to the user as a failure.
  const tell = vi.spyOn(ext, 'showMessage');
  await ext.endFrameAndRuns();
  expect(tell).not.toHaveBeenCalled();
});

test.each([1, 4])('a frame ends when its user leaves, even after %i refusals', async (times) => {
  const { ext, machine } = await connect(machineOf('LR360'), LR360Ext);
  await ext.frame.start('G0X1Y1\nG1X2Y2S10');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('FRAME_WORKING'));
  const stop = vi.spyOn(ext.apis!, 'stopWalkBorder');
  // Refuses the first stops and lets the next one through: with 4 refusals the fifth attempt is
  // the first to reach the machine. The app has to be that patient, as nobody taps again.
  for (let refusal = 0; refusal < times; refusal++) stop.mockRejectedValueOnce({ code: 503, msg: 'busy' });
  void ext.endFrameAndRuns();
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
});

test.each([1500, 9000])('a frame that begins %i ms late ends if its user has left', async (orderDelay) => {
  const { ext, machine, lose } = await connect(machineOf('LR360'), LR360Ext);
  machine.setSwitches({ orderDelay });
  onTestFinished(() => machine.setSwitches({ orderDelay: 0 }));
  // The machine is shared, so calls that an earlier spy may have counted are cleared. The first
  // call from here on is the delayed order for the frame.
  const takesUp = vi.spyOn(machine.job, 'prepare').mockClear();
  const framing = ext.frame.start('G0X1Y1\nG1X2Y2S10').catch(() => 'not framed');
  await vi.waitFor(() => expect(ext.frame.isRunning).toBe(true), { interval: 1 });
  // The app already considers the frame begun, while the machine still knows nothing of it. The
  // user leaves in this gap, and there is not yet a frame that could be stopped.
  expect(ext.deviceInfo.currentStatus).toBe('IDLE');
  await ext.endFrameAndRuns();
  lose();
  await framing;
  await vi.waitFor(() => expect(takesUp).toHaveBeenCalled());
  expect(machine.job.phase).toBe('idle');
});

/**
 * Brings a machine to the point where its power has come back after a cut in the middle of a job,
 * with the phone connected again. goOn asks for the resumption only when it is called, so each
 * test can place the cancel before or after it.
 */
async function cutOffJob() {
  const { ext, machine, attach, lose } = await connect(machineOf('LR320'), SabloMaxExt);
  machine.job.prepare({ kind: 'processing', taskId: 'LR320_1_2000' });
  machine.program = { motion: 'G1X1Y1\n' };
  machine.job.start();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  machine.setSwitches({ power: false });
  lose();
  machine.setSwitches({ power: true });
  await attach();
  return { ext, machine, goOn: () => ext.apis!.setPowerResume!({ params: { action: 'start' } }) };
}

test('a job that a loss of power has cut off can be resumed, even if the user has cancelled it right before', async () => {
  const { ext, machine, goOn } = await cutOffJob();
  // The cancel comes first and the resumption second, so the later wish counts. The pause of 1000
  // further down would reveal a cancel that takes effect too late.
  await ext.processManager.cancel();
  await goOn();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('PAUSE_PROCESS'));
  await sleep(1000);
  expect(machine.job.phase).toBe('paused');
});

test('it is not resumed if the user cancels while the machine is still being asked for its last job', async () => {
  const { ext, machine, goOn } = await cutOffJob();
  // Here the order is reversed: the resumption has been asked for but is not through yet when the
  // user cancels. It has to be given up, and the job must not come back.
  const going = expect(goOn()).rejects.toThrow();
  await ext.processManager.cancel();
  await going;
  expect(machine.job.phase).toBe('idle');
});

// The waiting job has vanished with the power, and no report of its end ever came. The two cases
// differ in how the app gets to ask again: by a mere query or by a whole new connection.
test.each(['the LAN', 'every link'])(
  'a waiting job that went with the power is not shown for ever by an app that lost %s and asks while the laser starts up',
  async (lost) => {
    const { ext, machine, attach, lose } = await connect(machineOf('LR360'), LR360Ext);
    machine.job.prepare({ kind: 'processing', taskId: 'LR360_1_2000' });
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
    loseWork(machine);
    // Written straight into the machine, so the app learns of the start-up only by asking. The
    // change to 'P_IDLE' below goes through setMode, and after it the status of the vanished job
    // has to give way to 'IDLE'.
    machine.mode = 'P_BOOT';
    if (lost === 'the LAN') await ext.initDeviceInfo();
    else {
      lose();
      await attach();
    }
    machine.setMode('P_IDLE');
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'), { timeout: 10_000 });
  },
);
