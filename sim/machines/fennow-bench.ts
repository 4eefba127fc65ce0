/*
 * Provides the machines that the tests share, and connects apps to them. The machines are started
 * once when this module loads, keep their data in a temporary folder and are stopped before that
 * folder is removed. Because they outlive a single test, connect registers a cleanup that puts
 * their switches back and waits until the app has gone.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, onTestFinished, vi } from 'vitest';
import type { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import type { FakePlatform } from '@/gcode/job/fake-platform';
import { freeAddress } from '@/tests/harness/free-address';
import { startMachines } from '.';
import type { Certificate } from './certificate';
import { createFennowOnPhone, hideProgress, prepare, send } from './fennow-phone';
import { linkApp } from './join-extension';
import { SimulatedMachine } from './simulated-machine';

const folder = await mkdtemp(join(tmpdir(), 'fennow-'));
const machines = await startMachines({
  address: await freeAddress(),
  dataFolder: folder,
  times: { job: 60_000, frame: 200, done: 20 },
});
export const FIRST = 'HN690OLD';
/** The first machines spoke the old protocol on the LAN. */
const first = new SimulatedMachine(
  {
    ...machines.machineOf('HN690SIM0021').model,
    sn: FIRST,
    protocol: 'old',
  },
  {
    address: await freeAddress(),
    usbAddress: '',
    dataFolder: join(folder, 'first'),
    certificate: {} as Certificate,
    times: { job: 60_000, frame: 200, done: 20 },
  },
);
await first.start();
afterAll(async () => {
  first.stop();
  await machines.stop();
  await rm(folder, { recursive: true });
});
// The returned function is run after each test and takes the stubbed localStorage away again.
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => 'true', setItem: () => undefined });
  for (const name of ['debug', 'log', 'error'] as const) vi.spyOn(console, name).mockReturnValue();
  return () => vi.unstubAllGlobals();
});

export const machineOf = (sn: string) => (sn === FIRST ? first : machines.machineOf(sn));
export const NEW = 'HN690SIM0020';
export const OLD = 'HN690SIM0021';
export const FRAME = 'G90\nG0X10Y10\n';

/**
 * Passing the phone of an earlier call as used starts another app on the same storage, like a
 * restart.
 */
export async function connect(sn = NEW, used?: FakePlatform) {
  const machine = machineOf(sn);
  const { ext, phone } = createFennowOnPhone(used);
  const link = linkApp(ext, machine);
  await link.findLink();
  hideProgress(ext);
  // The link closes first, so the app doesn't react to the switches being reset. Waiting for zero
  // connections keeps this app's sockets out of the next test.
  onTestFinished(async () => {
    link.close();
    machine.setSwitches({ lidOpen: false, keyInserted: true, usb: false, refuses: false, answerDelay: 0 });
    machine.setSwitches({
      head: 2,
      headLocked: true,
      baseboard: true,
      smokeFan: true,
      thickness: 3,
    } as object);
    machine.job.stop();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  const set = (switches: object) => machine.setSwitches(switches);
  return { ext, machine, phone, set, link };
}

/**
 * Resolves to 'success' or to the key of the check that refused the job.
 */
export async function sendDesign(ext: FennowMaxExt): Promise<string> {
  await prepare(ext);
  return send(ext);
}
