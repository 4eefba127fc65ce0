/*
 * Breaks off measuring, near photos and framing on the simulated CM420 at one request after
 * another, and checks that the machine becomes free again. For each step a new extension connects,
 * its requests are counted, and the chosen end sets in at the request with that number. Afterwards
 * the status must equal FREE and the job must be at rest. All steps share one machine, so each
 * waits until its connection is gone. Faults are printed to stderr and do not fail the test.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { Ext } from '@/exts/CM420';
import { joinExtension } from './join-extension';
import type { SimulatedMachine } from './simulated-machine';
import { startTestMachines } from './test-machines';

const machines = await startTestMachines();
const machine = machines.list.find(({ model }) => model.deviceCode === 'CM420') as SimulatedMachine;
// Gives the extension the browser globals it runs with. The returned function is run by Vitest
// after the test and takes them away again.
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined });
  vi.stubGlobal('KWS', {});
  return () => vi.unstubAllGlobals();
});

type Gavro = InstanceType<typeof Ext>;

/**
 * The map holds what the extension stores; passing the same one to a later call carries it over to
 * a new extension.
 */
async function connect(stored = new Map<string, unknown>()) {
  const storage = {
    get: (name: string) => stored.get(name),
    set: (name: string, value: unknown) => void stored.set(name, value),
  };
  const utils = { storage: () => storage, gtmDeviceException() {}, taskManager: { getTask: () => ({}) } };
  const done = async () => undefined;
  const fileHelper = { exists: async () => false, writeData: done, removeSync: done, emptyAppDirSync: done };
  const deviceContext = { appDataPath: '/AppData', fileHelper };
  const ext: Gavro = new Ext(fakeContexts({ appContext: { utils }, deviceContext }), 'Mobile');
  // Correcting the picture is replaced by a fixed file name, so the near photo goes on without
  // real image data.
  vi.spyOn(ext.camera, 'correctOrFallback').mockResolvedValue('near.jpg');
  // Replaced at each attach, so that lose parts from the connection that is current.
  const link = { part: () => {} };
  const attach = async () => {
    link.part = await joinExtension(ext as never, machine);
  };
  await attach();
  // Parts from the machine first, then tells the extension by its event, its status change and its
  // disconnect hook.
  const lose = () => {
    link.part();
    ext.emit('disconnect');
    ext.onConnectStatusChange(false, false);
    ext.onDisconnect();
  };
  onTestFinished(async () => {
    if (ext.connected) lose();
    machine.setSwitches({ lidOpen: false, refuses: false, usb: false });
    machine.job.stop();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  // Joining is not enough: the scene is handed out once the machine has named a laser head, with
  // up to 3000 ms for it.
  await vi.waitFor(async () => expect((await ext.getLaserHeadInfo()).type).toMatch(/LASER/), 3000);
  return { ext, stored, attach, lose };
}
type Scene = Awaited<ReturnType<typeof connect>>;

/**
 * Reduces the machine's status to the three values that the runs change.
 */
const status = () => {
  const { state, lights, aimingLaser } = machine.ways.status!() as Record<string, unknown>;
  return { state, near: (lights as { near: number }).near, aimingLaser };
};
/**
 * The keys stand in the same order as in status, because the two are compared as JSON text.
 */
const FREE = { state: 'Idle', near: 0, aimingLaser: false };

interface Run {
  name: string;
  begin(ext: Gavro): Promise<unknown>;
  /** What shows that the machine is at it. */
  at: Partial<typeof FREE> | { near: number; aimingLaser: boolean };
  leave(ext: Gavro): unknown;
}

const runs: Run[] = [
  {
    name: 'a measurement',
    begin: (ext) => ext.accurateMeasure({ x: 50, y: 60 }),
    at: { state: 'Measure' },
    leave: (ext) => ext.cancelActiveOperation(),
  },
  {
    name: 'a photo from near',
    begin: (ext) => ext.fetchMultiple({ x: 80, y: 60, width: 40, height: 40 }),
    at: { near: 200 },
    leave: (ext) => ext.cancelActiveOperation(),
  },
  {
    name: 'a frame',
    begin: (ext) => ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n'),
    at: { aimingLaser: true },
    leave: (ext) => ext.stopWalkBorder(),
  },
];

const { SN = '', ENDS = '' } = process.env;
const pause = (ms: number) => new Promise((r) => setTimeout(r, ms));
const quiet = async (act: () => unknown) => { try { await act(); } catch {} };
/**
 * The ways to break a run off. Each resolves once the interruption is done; whether the machine
 * recovers is checked afterwards.
 */
const ends2: Record<string, (scene: Scene, run: Run) => unknown> = {
  leave: ({ ext }, run) => quiet(() => run.leave(ext)),
  // Both calls are started before either is awaited, so the second meets a leave still in
  // progress.
  twice: async ({ ext }, run) => { await Promise.all([quiet(() => run.leave(ext)), quiet(() => run.leave(ext))]); },
  inactivate: ({ ext }) => ext.onInactivate(),
  lost: async ({ lose, attach }) => { lose(); await attach(); },
  // The link is dropped while the power is off, and joining again waits until the machine has
  // started.
  power: async ({ lose, attach }) => {
    machine.setSwitches({ power: false }); lose(); await pause(300);
    machine.setSwitches({ power: true }); await machine.ready; await attach();
  },
  // The lid is still open while the run is being left, and is closed by the sweep later.
  lid: async ({ ext }, run) => { machine.setSwitches({ lidOpen: true }); await quiet(() => run.leave(ext)); },
};
describe.each(runs.filter(({ name }) => name.includes(SN)))('after $name', (run) => {
  test.each(Object.entries(ends2).filter(([n]) => !ENDS || ENDS.split(',').includes(n)))('%s', { timeout: 400_000 }, async (kind, end) => {
    const faults: string[] = [];
    // The step tells which request is interrupted. The loop ends early once a run makes fewer
    // requests than that.
    for (let step = 1; step < 40; step++) {
      const scene = await connect();
      // Repeats the check until it no longer fails, so the run starts from an idle machine.
      await vi.waitFor(() => scene.ext.checkIdle());
      await pause(200);
      let left = step; let at = ''; let ended: Promise<unknown> | undefined;
      const { apis } = scene.ext;
      for (const [name, call] of Object.entries(apis!)) {
        if (typeof call !== 'function') continue;
        Object.assign(apis!, { [name]: (...args: never[]) => {
          // At step 2 the counter reaches 0 with the second request. The end is put off to a
          // microtask, so that request is issued first.
          if (--left === 0) { at = name; ended = Promise.resolve().then(() => end(scene, run)).catch((e) => { faults.push(`${step} ${at}: end failed ${e?.message ?? JSON.stringify(e)}`); }); }
          return (call as any)(...args);
        } });
      }
      let settled = 'pending';
      run.begin(scene.ext).then(() => { settled = 'done'; }, (e) => { settled = `failed ${e?.code} ${e?.message ?? JSON.stringify(e)}`; });
      const t0 = Date.now();
      while (settled === 'pending' && Date.now() - t0 < 20_000) await pause(20);
      const took = Date.now() - t0;
      if (settled === 'pending') faults.push(`${step} ${at}: call never ends`);
      // From here on, requests made while leaving or cleaning up cannot set off the end.
      left = -1;
      // The run finished without reaching this step, so every request before it has had its turn.
      if (!ended) { await quiet(() => run.leave(scene.ext)); scene.lose(); await pause(500); process.stderr.write(`LOG ${run.name} ${kind}: ${step - 1} steps\n`); break; }
      await ended;
      machine.setSwitches({ lidOpen: false });
      // A job that is done counts as free, just as one that is idle.
      const isFree = () => JSON.stringify(status()) === JSON.stringify(FREE) && ['idle', 'done'].includes(machine.job.phase);
      const t1 = Date.now();
      while (!isFree() && Date.now() - t1 < 6000) await pause(20);
      // Waits another second and then checks again, which catches a machine that was free for a
      // moment and went back to work. The second is taken off the time reported: free after 400 ms
      // gives about 400, not 1400.
      await pause(1000);
      const late = Date.now() - t1 - 1000;
      if (!isFree() || late > 2500 || took > 8000) faults.push(`${step} ${at}: ${settled} after ${took}, back after ${late}: ${JSON.stringify(status())} ${machine.job.phase}`);
      machine.job.stop();
      if (scene.ext.connected) scene.lose();
      await vi.waitFor(() => expect(machine.connections).toBe(0));
    }
    process.stderr.write(`LOG == ${run.name} / ${kind}\n${faults.map((f) => `LOG ${f}`).join('\n')}\n`);
  });
});
