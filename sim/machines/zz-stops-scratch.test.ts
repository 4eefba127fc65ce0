/*
 * Breaks laser runs off at one request after another and records what the simulated machine and
 * the extension are left with. A run is begun on a freshly connected extension, its requests are
 * counted, and at the chosen one an end such as a lost link or an opened lid sets in. The machine
 * must then return to the state found before, and, except after inactivation, the run must succeed
 * a second time. The simulated machines are shared by all tests, so settings, job, mode and
 * connections are reset between steps. Faults are collected and printed to stderr; they do not
 * fail the test.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { pickFields } from '@/common/plain-data';
import { LR330Ext } from '@/exts/LR330/lr330-ext';
import { LR360Ext } from '@/exts/LR360/lr360-ext';
import { Lr390Ext } from '@/exts/LR390/lr390-ext';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '@/exts/laser/fake-laser';
import { readSpot } from '../phone/kit/height-spot';
import { decodePng } from '../phone/kit/png';
import { startFastClock } from './fast-clock';
import { joinExtension } from './join-extension';
import type { SimulatedMachine } from './simulated-machine';
import { startTestMachines } from './test-machines';

const machines = await startTestMachines();
useFakePage({ isNative: true });
beforeEach(() => startFastClock(10));

/**
 * Finds a machine by model code and protocol, since the same code can occur with new and with old
 * firmware. The cast hides a miss: with no match the result is undefined and fails at its first
 * use.
 */
const machineOf = (id: string, protocol = 'new') =>
  machines.list.find(
    ({ model }) => model.deviceCode === id && model.protocol === protocol,
  ) as SimulatedMachine;

/** What a phone keeps when its app is started anew. */
function createPhone() {
  // Values are cloned when stored, so later changes to the caller's object do not reach the store.
  // A stored null reads as the fallback, just like a missing name.
  const stored = new Map<string, unknown>();
  const storage = {
    get: (name: string, fallback: unknown) => stored.get(name) ?? fallback,
    set: (name: string, value: unknown) => void stored.set(name, structuredClone(value)),
    remove: (name: string) => void stored.delete(name),
  };
  return { storage, dialog: { warning: vi.fn() }, kit: { isBroken: false } };
}

/**
 * Builds an extension with fake file, measuring and network helpers and joins it to the machine. A
 * phone can be passed in to keep its storage from one connection to the next.
 */
async function connect(machine: SimulatedMachine, Laser: typeof SabloMaxDevice, phone = createPhone()) {
  let photo: Blob | undefined;
  // Reads the height out of the last photo that writeData received, so a photo has to be written
  // before the first measurement. The code becomes 1 when isBroken is set at the moment of the
  // call, otherwise 0.
  const measure = async () => {
    const height = readSpot(await decodePng(Buffer.from(await photo!.arrayBuffer())));
    return { code: Number(phone.kit.isBroken), data: { measure_z: height } };
  };
  const ok = async () => ({ code: 0 });
  const ext = createFakeLaser(Laser, {
    deviceContext: {
      appDataPath: '/data',
      fileHelper: {
        exists: async () => false,
        // Blobs are kept as the latest photo, for readBlob and measure to use; other data is
        // dropped.
        writeData: async (_: string, data: unknown) => {
          if (data instanceof Blob) photo = data;
        },
        readGcode: async () => 'G0X1Y1\nG1X2Y2S10',
        copyFileToNewFile: ok,
        resizeAndSaveImage: ok,
        removeSync: ok,
        readBlob: async () => photo,
      },
      zqm: {
        lr320CoincideMeasure: ok,
        lr340AutoFocusSync: ok,
        lr320Measure: measure,
        lr340MeasureLOCALSync: measure,
        lr360MeasureLOCALSync: measure,
        smartCardRecognitionCorrectImageSync: ok,
      },
      uploadGcode: async ({ url, options }: { url: string; options: { content: string } }) =>
        (await fetch(url, { method: 'POST', body: options.content })).json(),
    },
    appContext: {
      dialog: phone.dialog,
      updateBackImg() {},
      utils: {
        storage: () => phone.storage,
        gtmDeviceException() {},
        taskManager: { tempTask: {}, getTask: () => ({ id: '' }) },
      },
    },
  });
  // Holds the way out of the current connection. Attaching again replaces it, so lose parts from
  // the newest connection.
  const link = { part: () => {} };
  const attach = async () => {
    link.part = await joinExtension(ext as never, machine);
    // Only browsers tell how far a download is.
    ext.overrideApis({
      captureGlobalImage: (send, _, request) => send!({ ...request, onDownloadProgress: undefined }),
    });
  };
  await attach();
  // The machine's side goes first; then the extension hears of the loss by the event and by its
  // own hook.
  const lose = () => {
    link.part();
    ext.emit('disconnect');
    ext.onDisconnect();
  };
  // The machine outlives the test, so switches and job are put back, and the wait for zero
  // connections keeps one test from running into the next.
  onTestFinished(async () => {
    if (ext.connected) lose();
    machine.setSwitches({ usb: false, refuses: false, lidOpen: false });
    machine.job.stop();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  return { ext, machine, phone, attach, lose, Laser, lastPhoto: () => photo! };
}
type Scene = Awaited<ReturnType<typeof connect>>;

/** The most that the blue laser has while it stands still. */
const POINTER = 10;

const ALIGNED = { laserOffsetRed: 'M531X0.4Y-0.3R', laserOffsetBlue: 'M531X-0.2Y0.5B' };

/**
 * The settings compared before and after a run. Not every model has laserOffsetUv.
 */
const SETTINGS = [
  ...['laserOffsetRed', 'laserOffsetUv', 'laserOffsetBlue'],
  ...['flameAlarm', 'secondOffsetFlag', 'globalOffsetZ'],
];

/** All that a run can change in a machine. */
function stateOf({ configs, mode, job, ways }: SimulatedMachine) {
  // The blue laser is taken out of the other lights because its level is reduced to a yes or no:
  // 10 still counts as standing still, 11 as burning.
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

beforeEach(() => {
  for (const { configs } of machines.list) {
    // Models without the UV offset yield false here, which Object.assign ignores, so the key is
    // not added to them.
    const uv = 'laserOffsetUv' in configs && { laserOffsetUv: 'M531X0.4Y-0.3P' };
    Object.assign(configs, ALIGNED, uv, { globalOffsetZ: 0.7, secondOffsetFlag: true, flameAlarm: true });
  }
});

interface Run {
  name: string;
  machine: SimulatedMachine;
  Laser: unknown;
  /** Until the machine is at it; what it then waits for is the end of the run. */
  begin(ext: SabloMaxDevice, machine: SimulatedMachine): Promise<unknown> | undefined;
  isAtIt(machine: SimulatedMachine): boolean;
  /** As the user ends it on the screen where he has begun it. */
  leave(ext: SabloMaxDevice): unknown;
  succeed?(ext: SabloMaxDevice, machine: SimulatedMachine): Promise<unknown>;
  /** Who breaks it off leaves the laser with its pointers off. */
  endsDark?: boolean;
}

const isUnlit = ({ ways }: SimulatedMachine) => ways.shines!().redPointer === false;
/**
 * Builds a run that starts the autofocus and is left by stopping the Z axis.
 */
const focus = (machine: SimulatedMachine, Laser: unknown, name: string): Run => ({
  name: `focusing a ${name}`,
  machine,
  Laser,
  begin: (ext) => ext.autoFocus(),
  isAtIt: ({ mode }) => mode === 'P_AUTOFOCUS',
  leave: (ext) => ext.control.stopZ(),
});

const runs: Run[] = [
  {
    name: 'aligning the lights',
    machine: machineOf('LR320'),
    Laser: SabloMaxExt,
    // The reset comes first, as the engraving starts out from the ready state.
    async begin(ext) {
      await ext.redBlueCalibration.resetToReady();
      await ext.redBlueCalibration.startEngraving();
    },
    isAtIt: ({ configs, job }) => job.phase === 'ready' && !configs.flameAlarm && !configs.secondOffsetFlag,
    leave: (ext) => ext.redBlueCalibration.clearCalibration(),
    endsDark: true,
    async succeed(ext, machine) {
      machine.pressButton();
      machine.job.finish();
      await vi.waitFor(() => expect(ext.redBlueCalibration.engraving.state.value).toBe('finished'));
      // These are the numbers already in ALIGNED, so a completed alignment stores the offsets that
      // were there before.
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
    begin: (ext) =>
      ext.camera.zCalibrationCore().finally(() => {
        // Put back after success and failure alike, so that a newly measured zero does not count
        // as a change left behind.
        machineOf('LR390-CLASS-1').configs.globalOffsetZ = 0.7;
      }),
    isAtIt: isUnlit,
    // There is nothing to call here, so the ends that rely on leave let this run go on to its own
    // end.
    leave: () => undefined,
  },
  {
    name: 'framing the marks of the focus',
    machine: machineOf('LR330'),
    Laser: LR330Ext,
    // The promise is not handed on and its failure is swallowed. The sweep therefore sees the run
    // settled at once and counts just the requests made during its first wait of 50 ms.
    begin: (ext) => void ext.focusCalibration.walkBorder().catch(() => undefined),
    isAtIt: ({ job }) => job.current?.kind === 'frame' && job.phase === 'running',
    leave: (ext) => ext.focusCalibration.abandon(),
    async succeed({ focusCalibration }) {
      await vi.waitFor(() => expect(focusCalibration.isFraming).toBe(true));
      await focusCalibration.walkBorder();
    },
  },
  {
    name: 'photographing the trace of the blue laser',
    machine: machineOf('LR390-CLASS-1'),
    Laser: Lr390Ext,
    begin({ redBlueCalibrationV2: service }) {
      // Fixed G-code, a short line from X110 to X112, takes the place of what the service would
      // supply itself.
      vi.spyOn(service, 'ensureWalkBorderGcode').mockResolvedValue('G0X110Y98\nG1X112Y98S10\n');
      return service.takeBluePassThroughPhoto();
    },
    isAtIt: ({ job }) => job.current?.kind === 'frame' && job.phase === 'running',
    leave: (ext) => ext.redBlueCalibrationV2.clear(),
    endsDark: true,
  },
];


/**
 * Narrow a session down: SN is a part of a run's name, ENDS a comma-separated list of keys of
 * ends2, such as leave,lost.
 */
const { SN = '', ENDS = '' } = process.env;
const sabloNew = machineOf('LR320');
const more: Run[] = [
  {
    name: 'engraving the marks of the focus', machine: sabloNew, Laser: SabloMaxExt,
    begin: (ext) => ext.focusCalibration.uploadFocusGcode(10, 0, 3),
    isAtIt: () => true, leave: (ext) => ext.focusCalibration.cancel(),
  },
  {
    name: 'photographing the bed', machine: machineOf('LR320', 'old'), Laser: SabloMaxExt,
    begin: (ext) => ext.setBackGroundImg() as never,
    isAtIt: () => true, leave: (ext) => ext.cancelTakePhoto(),
  },
  {
    name: 'photographing the bed new', machine: sabloNew, Laser: SabloMaxExt,
    begin: (ext) => ext.setBackGroundImg() as never,
    isAtIt: () => true, leave: (ext) => ext.cancelTakePhoto(),
  },
  {
    name: 'storing offsets', machine: sabloNew, Laser: SabloMaxExt,
    async begin(ext) {
      await ext.redBlueCalibration.resetToReady();
      // An offset of 1 differs from every value in ALIGNED, so one that stays in the machine shows
      // up in the comparison.
      await ext.redBlueCalibration.setLaserOffset({ redX: 1, redY: 1, blueX: 1, blueY: 1 });
    },
    isAtIt: () => true, leave: (ext) => ext.redBlueCalibration.clearCalibration(),
  },
  {
    name: 'measuring a thickness', machine: machineOf('LR360'), Laser: LR360Ext,
    begin: (ext) => ext.autoFocus(),
    isAtIt: () => true, leave: (ext) => ext.control.stopZ(),
  },
];

/**
 * Replaces the functions in apis in place, so that call hears the name just before the request
 * goes out. The originals are called without a this. Calling it twice on one extension would
 * report each request twice.
 */
function onRequests({ apis }: SabloMaxDevice, call: (name: string) => void): void {
  for (const [name, run] of Object.entries(apis!)) {
    if (typeof run !== 'function') continue;
    Object.assign(apis!, {
      [name]: (...args: never[]) => {
        call(name);
        return (run as (...args: never[]) => unknown)(...args);
      },
    });
  }
}

/**
 * Swallows thrown errors and rejections alike. Leaving a run that is already broken may fail, and
 * the sweep judges by the state afterwards.
 */
const quiet = async (act: () => unknown) => {
  try { await act(); } catch {}
};

/**
 * The ways in which a run is broken off. Each one gets the live scene and finishes when the
 * interruption itself is over, not when the machine is back at rest.
 */
const ends2: Record<string, (scene: Scene, run: Run) => unknown> = {
  leave: ({ ext }, run) => quiet(() => run.leave(ext)),
  // The second leave starts while the first is still under way.
  twice: async ({ ext }, run) => { await Promise.all([quiet(() => run.leave(ext)), quiet(() => run.leave(ext))]); },
  inactivate: ({ ext }) => ext.onInactivate(),
  // The same extension joins again, so whatever it remembered of the run survives the gap.
  lost: async ({ lose, attach }) => { lose(); await attach(); },
  // The power goes before the link does. Joining waits for machine.ready, because the machine has
  // to start up first.
  power: async ({ lose, attach, machine }) => {
    machine.setSwitches({ power: false });
    lose();
    await new Promise((r) => setTimeout(r, 500));
    machine.setSwitches({ power: true });
    await machine.ready;
    await attach();
  },
  // The lid stays open while the run is left; the sweep closes it afterwards.
  lid: async ({ ext, machine }, run) => { machine.setSwitches({ lidOpen: true }); await quiet(() => run.leave(ext)); },
};

const all = [...runs, ...more].filter(({ name }) => name.includes(SN));
describe.each(all)('$name', (run) => {
  test.each(Object.entries(ends2).filter(([n]) => !ENDS || ENDS.split(',').includes(n)))('%s', { timeout: 600_000 }, async (kind, end) => {
    const { machine } = run;
    const faults: string[] = [];
    // The step is the number of the request at which the end sets in. With STRIDE=5 the steps are
    // 1, 6, 11 and so on up to 56.
    for (let step = 1; step < 60; step += Number(process.env.STRIDE ?? 1)) {
      const scene = await connect(machine, run.Laser as never);
      // Lets requests that follow from connecting pass before the counting starts.
      await new Promise((r) => setTimeout(r, 300));
      // The beforeEach ran once for the whole sweep, so the settings are restored here for every
      // step, before the state to compare with is taken.
      Object.assign(machine.configs, ALIGNED, 'laserOffsetUv' in machine.configs && { laserOffsetUv: 'M531X0.4Y-0.3P' }, { globalOffsetZ: 0.7, secondOffsetFlag: true, flameAlarm: true });
      machine.setSwitches({ orderDelay: Number(process.env.ORDER ?? 0), answerDelay: Number(process.env.ANSWER ?? 0) });
      const found = stateOf(machine);
      let left = step;
      let at = '';
      let ended: Promise<unknown> | undefined;
      onRequests(scene.ext, (name) => {
        // With step 3 the counter goes 2, 1, 0 and the third request triggers the end. Below zero
        // it cannot trigger again.
        if (--left !== 0) return;
        at = name;
        // The end starts in a microtask, so the request that triggered it has been issued by then.
        // Its failure becomes a fault instead of an unhandled rejection.
        ended = Promise.resolve().then(() => end(scene, run)).catch((e) => { faults.push(`${step} ${at}: end failed ${e?.message ?? JSON.stringify(e)}`); });
      });
      let settled = 'pending';
      const running = Promise.resolve(run.begin(scene.ext, machine)).then((v) => { settled = 'done'; }, (e) => { settled = `failed ${e?.code} ${e?.message ?? e}`; });
      const t0 = Date.now();
      while (settled === 'pending' && Date.now() - t0 < 90_000) await new Promise((r) => setTimeout(r, 50));
      const took = Date.now() - t0;
      if (settled === 'pending') faults.push(`${step} ${at}: call never ends`);
      // Requests from the clean-up and the second start must not trigger the end any more.
      left = -1;
      // The run made fewer requests than step, so there is nothing left to break off. The number
      // printed is exact with a stride of 1; with a stride of 5 and 7 requests it says 10.
      if (!ended) { await quiet(() => run.leave(scene.ext)); scene.lose(); process.stderr.write(`${run.name} ${kind}: ${step - 1} steps\n`); break; }
      await ended;
      machine.setSwitches({ lidOpen: false });
      // The red pointer is levelled out on both sides, so its state does not count as a
      // difference.
      const isSame = () => JSON.stringify({ ...stateOf(machine), redPointer: 0 }) === JSON.stringify({ ...found, redPointer: 0 });
      const t1 = Date.now();
      while (!isSame() && Date.now() - t1 < 20_000) await new Promise((r) => setTimeout(r, 50));
      const late = Date.now() - t1;
      const now = stateOf(machine);
      const diff = Object.entries(now).filter(([k, v]) => k !== 'redPointer' && JSON.stringify(v) !== JSON.stringify((found as any)[k]));
      // Coming back is not enough. A machine that needs 4000 ms to recover is a fault even with an
      // empty diff, and so is a call that took over 15,000 ms to settle.
      if (diff.length || late > 3000 || took > 15_000) faults.push(`${step} ${at}: ${settled} after ${took}, back after ${late}: ${JSON.stringify(diff)}`);
      // Brings the machine to rest by hand, so that the second start tests the extension and not
      // the remains of the first run.
      machine.job.stop();
      machine.mode = 'P_IDLE';
      await new Promise((r) => setTimeout(r, 1500));
      // Busy marks that are still set although the run is over. The text 'false' counts as off.
      const flags = Object.entries(scene.ext.deviceInfo).filter(([k, v]) => /loading|isMesure|busy/i.test(k) && v && v !== 'false');
      if (kind !== 'inactivate') {
        // Begins the run once more on the same extension, which shows whether the interruption
        // left it stuck. The race turns a call that hangs for 60,000 ms into 'pending' and thus
        // into a fault.
        const again = await Promise.race([Promise.resolve(run.begin(scene.ext, machine)).then(() => 'done', (e) => `failed ${e?.code} ${e?.message ?? e}`), new Promise((r) => setTimeout(() => r('pending'), 60_000))]);
        if (again !== 'done' || flags.length) faults.push(`${step} ${at}: AGAIN ${again} ${JSON.stringify(flags)}`);
        await quiet(() => run.leave(scene.ext));
        await new Promise((r) => setTimeout(r, 500));
        machine.job.stop();
        machine.mode = 'P_IDLE';
      } else if (flags.length) faults.push(`${step} ${at}: FLAGS ${JSON.stringify(flags)}`);
      if (scene.ext.connected) scene.lose();
      // The next step connects to the same machine, so this connection has to be gone first.
      await vi.waitFor(() => expect(machine.connections).toBe(0));
      scene.phone.storage.remove(`borrowed:${machine.model.sn}`);
    }
    process.stderr.write(`== ${run.name} / ${kind}\n${faults.join('\n')}\n`);
  });
});
