/*
 * Lets the app's extension and a simulated printer talk to each other within one test file.
 * startTestPrinter starts the machines once and registers Vitest hooks, so it is awaited at the
 * top of a test file; connect then builds an extension for a test, joins it to the machine and has
 * it closed when the test ends. The machine and its folder are shared by the tests of the file, so
 * closing puts the switches back to the values they had at the start.
 */
import { mkdtemp, readFile, rename, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, onTestFinished, vi } from 'vitest';
import { createFakeStorage } from '@/ext-framework/contract/fake-storage';
import type { Platform } from '@/ext-framework/contract/platform';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { Ext } from '@/exts/PV220';
import { freeAddress } from '@/tests/harness/free-address';
import { PATIENCE } from '@/tests/patience';
import { PhoneFiles } from '../../phone/files';
import type { PhoneContext } from '../../phone/service';
import { uvCalibrationKit } from '../../phone/services/xwasm-uv-calibration';
import { uvScanKit } from '../../phone/services/xwasm-uv-scans';
import { startMachines } from '..';
import { startFastClock } from '../fast-clock';
import { joinExtension, type Passage } from '../join-extension';
import type { Report } from '../machine';
import type { SimulatedMachine } from '../simulated-machine';

/**
 * Taken when the module loads, so that the limit in `next` keeps to these timers even if the
 * globals are replaced later.
 */
const realTimers = { setTimeout, clearTimeout };
type Payload = Record<string, unknown>;

/**
 * Looks setTimeout up at the call, so unlike realTimers it follows the clock that is in place by
 * then.
 */
export const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** The phone's files and its algorithms. */
function createPhone(folder: string) {
  const files = new PhoneFiles(join(folder, 'phone'));
  const context = { files } as PhoneContext;
  const kit = { ...uvScanKit(context), ...uvCalibrationKit(context) };
  const call = (name: string, ...params: unknown[]) => kit[name]!(params as never, {} as never);
  // The copy has a buffer of exactly the file's length. The Buffer of readFile may sit in a larger
  // one, and read2Buffer would then hand out foreign bytes.
  const read = async (path: string) => new Uint8Array(await readFile(files.onDisk(path)));
  return {
    fileHelper: {
      // A folder exists, too, but reading it fails with EISDIR, so that code counts as true. With
      // another error, such as ENOENT, the answer is false.
      exists: (path: string) =>
        read(path).then(
          () => true,
          ({ code }) => code === 'EISDIR',
        ),
      read2Buffer: async (path: string) => (await read(path)).buffer,
      writeData: (path: string, data: ArrayBuffer) => files.write(path, new Uint8Array(data)),
      writeJson: (path: string, value: unknown) => files.write(path, JSON.stringify(value)),
      remove: (path: string) => files.remove(path),
      removeSync: (path: string) => files.remove(path),
      rename: async (from: string, to: string) => rename(files.onDisk(from), files.onDisk(to)),
      copy: async (from: string, to: string) => files.write(to, await read(from)),
    },
    zqm: {
      dtfCisGetResultSync: ({ dir, cisParaConfig }: Record<string, string>) =>
        call('DTFCISGetResultSync', dir, cisParaConfig),
      genCalibrationFileSync: ({ inputPath, outputPath }: Record<string, string>) =>
        call('GenCalibrationFileSync', inputPath, outputPath),
    },
  };
}

/** For the tests of one file: the simulated printer, and the app's extension on a phone with its files and algorithms. */
export async function startTestPrinter({
  job = 5000,
  headMove,
  isFast = true,
}: {
  job?: number;
  headMove?: number;
  isFast?: boolean;
} = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'uv-'));
  // Without headMove, upkeep.ts falls back to job / 50, which is 100 ms for the default job of
  // 5000.
  const times = { job, frame: 1000, done: 20, headMove };
  const machines = await startMachines({ address: await freeAddress(), dataFolder: folder, times });
  const machine = machines.list.find(({ model }) => model.deviceCode === 'PV220') as SimulatedMachine;
  // A copy, because later calls of `turn` change the switches. `close` returns to it.
  const initial = { ...machine.allSwitches };
  const turn = (switches: object) => machine.setSwitches(switches);
  // The machines stop first, so that their data folder is not deleted while they still run.
  afterAll(async () => {
    await machines.stop();
    await rm(folder, { recursive: true });
  });

  beforeEach(() => {
    vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined });
    for (const level of ['log', 'debug', 'warn', 'error'] as const) {
      vi.spyOn(console, level).mockImplementation(() => undefined);
    }
    const stopClock = isFast ? startFastClock() : () => {};
    // Vitest runs the function that beforeEach returns once the test is over.
    return () => {
      stopClock();
      vi.restoreAllMocks();
      vi.unstubAllGlobals();
    };
  });

  /** An app without a link, and what its phone has kept for it. */
  function createApp(stored = new Map<string, unknown>()): Ext {
    const storage = createFakeStorage(stored);
    const taskManager = { tempTask: {}, getTask: () => ({ id: '' }), getTaskById: () => undefined };
    const utils = { storage: () => storage, gtmDeviceException() {}, taskManager };
    const contexts = fakeContexts({ appContext: { utils }, deviceContext: createPhone(folder) });
    const ext = new Ext(contexts, 'Mobile' as Platform);
    // The contexts are needed to build the extension, so its id can only be read later, through a
    // getter. It makes this printer the app's current machine unless a test mocks the id.
    Object.defineProperty(contexts.appContext, 'instanceId', { get: () => ext.instanceId });
    return ext;
  }

  /** Connects a phone. With the values that another one has stored, it is that phone after a restart of the app. */
  async function connect(switches: object = {}, stored = new Map<string, unknown>(), pass?: Passage) {
    turn(switches);
    const ext = createApp(stored);
    const listeners = new Set<(type: string, payload: Payload) => void>();
    // Messages go to the waiting listeners instead of the app. A listener may remove itself during
    // the loop, which a Set allows.
    vi.spyOn(ext, 'emitExtMsg').mockImplementation((type, payload) => {
      for (const listen of listeners) listen(type, payload as Payload);
    });
    let leave = () => {};
    const join = async () => {
      // Each join replaces `leave`, so pullCable and `close` end the latest link and not a former
      // one.
      leave = await joinExtension(ext, machine, pass);
      // The link counts as ready only when the machine's plate has arrived in the extension, so
      // tests don't start on empty device info.
      await vi.waitFor(() => expect(ext.deviceInfo.pallet).toBe(machine.allSwitches.plate));
    };
    const pullCable = () => {
      leave();
      turn({ usb: false });
      ext.emit('disconnect');
      ext.onDisconnect();
    };
    const close = async () => {
      ext.onDisconnect();
      ext.dispose();
      leave();
      // The snapshot comes first in the object, so that `usb: false` wins over the value in it.
      turn({ ...initial, usb: false });
      // Waits until the machine has dropped the link, or the next test could meet the connection
      // of this one.
      await vi.waitFor(() => expect(machine.connections).toBe(0));
    };
    await join();
    onTestFinished(close);
    /**
     * Waits for the next message of a type. To be called before the step: on this clock a step is over within milliseconds.
     */
    const next = (type: string, expected: object = {}) =>
      new Promise<Payload>((resolve, reject) => {
        const seen: unknown[] = [];
        const listen = (name: string, payload: Payload) => {
          seen.push([name, payload]);
          // Fields are compared with ===, so `expected` can hold plain values but no equal copies
          // of objects. An empty `expected` accepts the first message of the type.
          const isMeant = Object.entries(expected).every(([field, value]) => payload[field] === value);
          if (name !== type || !isMeant) return;
          end();
          resolve(payload);
        };
        const giveUp = () => {
          end();
          // Names the messages that did arrive, since a bare timeout would not tell a missing
          // message from one with other fields.
          reject(new Error(`no ${type} ${JSON.stringify(expected)} in ${JSON.stringify(seen)}`));
        };
        const limit = realTimers.setTimeout(giveUp, PATIENCE);
        const end = () => {
          realTimers.clearTimeout(limit);
          listeners.delete(listen);
        };
        listeners.add(listen);
      });
    return { ext, join, pullCable, next, stored, close };
  }

  /** Lists what the head does from now on. */
  function watchHead(): string[] {
    // The caller gets this very array, which goes on growing with each report until the test ends.
    const moves: string[] = [];
    const listen = ({ module, info }: Report) => {
      const isScan = (info as { mode?: string } | undefined)?.mode === 'Scan';
      if (isScan || module.includes('move/start')) moves.push(module);
    };
    machine.on('report', listen);
    onTestFinished(() => void machine.off('report', listen));
    return moves;
  }

  return { machine, turn, createApp, connect, watchHead };
}
