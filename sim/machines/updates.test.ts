import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { startFastClock } from './fast-clock';
import { laserLines } from './laser-lines';
import { createExtension, linkForTest } from './linked-extension';
import { offerUpdate } from './offer-update';
import { startTestMachines } from './test-machines';

const machines = await startTestMachines();
beforeAll(() => startFastClock(50));
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined });
  vi.stubGlobal('KWS', {});
  for (const name of ['debug', 'log', 'warn', 'error'] as const) vi.spyOn(console, name).mockReturnValue();
  return () => vi.unstubAllGlobals();
});

async function connect(name: string) {
  const { sn, Ext } = laserLines.find((line) => line.name === name)!;
  const machine = machines.machineOf(sn);
  const getDeviceInfo = async () => machine.switches.power && { version: machine.firmware.version };
  const ext = createExtension(Ext, { getDeviceInfo });
  const link = await linkForTest(ext, machine);
  const followPower = (changed: string) => {
    if (changed === 'power') void (machine.switches.power ? link.findLink() : link.loseLink());
  };
  machine.on('switched', followPower);
  onTestFinished(() => {
    machine.off('switched', followPower);
  });
  return { ext, machine };
}

test.each(['Sablo', 'Fennow Max', 'Gavro'])(
  'a %s that installs already is followed to its end by whoever begins the same update',
  async (name) => {
    const { ext, machine } = await connect(name);
    const { firmware } = machine;
    const version = firmware.version.replace(/\d+/, '99');
    const arriving = await machine.files.receive(firmware.packagePath);
    await arriving.file.appendFile(`${JSON.stringify({ version })}\n`);
    await machine.files.settle(arriving, true);
    firmware.prepare();
    await firmware.burn();
    await sleep(1000);
    offerUpdate(ext as never, version);
    await ext.firmware!.run.start();
    expect([ext.firmware!.run.status.step, firmware.version]).toEqual(['success', version]);
  },
);
