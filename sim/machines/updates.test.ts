import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { startFastClock } from './fast-clock';
import { linkApp } from './join-extension';
import { laserLines } from './laser-lines';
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
  const utils = {
    storage: () => ({ get: () => undefined, set() {}, remove() {} }),
    gtmDeviceException() {},
    taskManager: { tempTask: {}, getTask: () => ({ id: '' }) },
  };
  const getDeviceInfo = async () => machine.switches.power && { version: machine.firmware.version };
  const ext = new (Ext as new (...args: unknown[]) => DeviceExtBase & { deviceCmdParsing(): void })(
    fakeContexts({ appContext: { utils, getDeviceInfo } }),
    'Mobile',
  );
  const link = linkApp(ext, machine);
  await link.findLink();
  const followPower = (changed: string) => {
    if (changed === 'power') void (machine.switches.power ? link.findLink() : link.loseLink());
  };
  machine.on('switched', followPower);
  onTestFinished(async () => {
    machine.off('switched', followPower);
    link.close();
    machine.setSwitches({ usb: false });
    await vi.waitFor(() => expect(machine.connections).toBe(0));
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
