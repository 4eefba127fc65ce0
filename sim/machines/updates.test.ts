/*
 * Checks that a phone sees a firmware update through to success when another phone has installed
 * the same version, or when the link is lost during the installation. Each test links an extension
 * to a simulated machine through connect, starts the update run, and compares its last step and
 * the machine's firmware version with what was offered. The machines are shared by the whole file
 * and keep their installed version, so a test derives its target from the current version.
 */
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { startFastClock } from './fast-clock';
import { laserLines } from './laser-lines';
import { createExtension, linkForTest } from './linked-extension';
import { offerUpdate } from './offer-update';
import type { SimulatedMachine } from './simulated-machine';
import { startTestMachines } from './test-machines';

const machines = await startTestMachines();
beforeAll(() => startFastClock(50));
// Vitest runs the returned function after each test, which removes the stubbed globals again.
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined });
  vi.stubGlobal('KWS', {});
  for (const name of ['debug', 'log', 'warn', 'error'] as const) vi.spyOn(console, name).mockReturnValue();
  return () => vi.unstubAllGlobals();
});

/**
 * Links a new extension to the machine with the serial number of the named line. While the
 * machine's power is off, getDeviceInfo gives false instead of a version.
 */
async function connect(name: string) {
  const { sn, Ext } = laserLines.find((line) => line.name === name)!;
  const machine = machines.machineOf(sn);
  const getDeviceInfo = async () => machine.switches.power && { version: machine.firmware.version };
  const ext = createExtension(Ext, { getDeviceInfo });
  const link = await linkForTest(ext, machine);
  // Makes the link follow the power switch: it is lost at once when the power goes, and looked for
  // repeatedly when it returns.
  const followPower = (changed: string) => {
    if (changed !== 'power') return;
    if (!machine.switches.power) return link.loseLink();
    // A machine that has only just been switched on may refuse the first connection.
    void vi.waitFor(() => link.findLink());
  };
  // The machine outlives the test, so the listener has to be taken off again at its end.
  machine.on('switched', followPower);
  onTestFinished(() => {
    machine.off('switched', followPower);
  });
  return { ext, machine, link };
}

/** Installs firmware as if another phone had sent it. */
async function installElsewhere({ files, firmware }: SimulatedMachine, version: string): Promise<void> {
  // The same path as an upload: receive opens the file, and settling it as whole keeps it. Settled
  // with false, it would be dropped.
  const arriving = await files.receive(firmware.packagePath);
  await arriving.file.appendFile(`${JSON.stringify({ version })}\n`);
  await files.settle(arriving, true);
  firmware.prepare();
  await firmware.burn();
}

test.each(['Sablo', 'Fennow Max', 'Gavro'])(
  'a phone that begins the same update as another one follows the %s to the end of its installation',
  async (name) => {
    const { ext, machine } = await connect(name);
    const { firmware } = machine;
    // Only the first run of digits is replaced, so 1.4.2 would become 99.4.2.
    const version = firmware.version.replace(/\d+/, '99');
    await installElsewhere(machine, version);
    await sleep(1000);
    offerUpdate(ext as never, version);
    await ext.firmware!.run.start();
    expect([ext.firmware!.run.status.step, firmware.version]).toEqual(['success', version]);
  },
);

test.each(['this phone', 'another phone'])(
  'an update does not count as failed when the link is lost while a laser installs it for %s',
  async (phone) => {
    const { ext, machine, link } = await connect('LR360');
    const { firmware } = machine;
    // The burn lasts 150 s. The link goes after 70 s and is looked for 20 s later, so it returns
    // with about 60 s of the burn left.
    firmware.times = { burn: 150_000, restart: 5000 };
    // Raises the first number by one, so 1.4.2 would become 2.4.2.
    const version = firmware.version.replace(/\d+/, (maker) => String(Number(maker) + 1));
    if (phone === 'another phone') await installElsewhere(machine, version);
    offerUpdate(ext as never, version);
    const update = ext.firmware!.run.start();
    await vi.waitFor(() => expect(firmware.isBurning).toBe(true));
    await sleep(70_000);
    link.loseLink();
    await sleep(20_000);
    await link.findLink();
    await update;
    expect([ext.firmware!.run.status.step, firmware.version]).toEqual(['success', version]);
  },
);
