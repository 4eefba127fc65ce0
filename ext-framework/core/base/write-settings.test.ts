/*
 * Tests what writeSettings sends to a machine, what the pages then show, and how it gets along
 * with runs that borrow a setting. The fake machine is a plain object that setConfigs changes, so
 * its state can be compared with ext.deviceInfo. All tests but the last start from whileMeasuring,
 * with the light borrowed at 0 and 40 as its former value.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { DeviceInfo } from '../../contract/device-info';
import { createFakeExt, fakeLink } from '../fake-ext';
import { borrowed } from '../runs/borrowed';
import { MachineRuns } from '../runs/machine-runs';
import { plainConfig, type SettingsForm, userConfig, writeSettings } from './write-settings';

/** A machine whose light was switched off by a run. */
async function whileMeasuring() {
  const machine = { light: 40 };
  const setConfigs = vi.fn(async (request?: { data?: unknown }) => {
    const { kv } = request!.data as { kv: object };
    Object.assign(machine, kv);
  });
  // The name must equal the key in the values, as a user's write makes the runs forget a borrowed
  // setting by that key.
  const light = borrowed<number>({
    name: 'light',
    former: () => machine.light,
    // Without isBorrowed, this write would make the run forget the very value that it has to
    // restore.
    write: (value) => writeSettings(ext, { light: value }, { isBorrowed: true }),
  });
  const runs = (owner: ConstructorParameters<typeof MachineRuns>[0]) =>
    new MachineRuns(owner, { states: [light] });
  const ext = createFakeExt({ parts: { runs } });
  await ext.init(fakeLink({ setConfigs }), 'WIFI');
  ext.connected = true;
  const run = ext.runs.begin('measure');
  await run.borrow(light, 0);
  return { ext, machine, run, light, setConfigs };
}

it('after a measurement the machine gets its former settings back, but keeps what the user has changed', async () => {
  const measured = await whileMeasuring();
  expect(measured.machine.light).toBe(0);
  await measured.run.end();
  expect([measured.machine.light, measured.ext.deviceInfo]).toMatchObject([40, { light: 40 }]);

  const { ext, machine, run } = await whileMeasuring();
  // This counts as the user's write, so the run forgets the 40 and its end leaves 75.
  await writeSettings(ext, { light: 75 });
  await run.end();
  expect(machine.light).toBe(75);
});

it('what the user changes during a measurement stays, also when the clock was set back', async () => {
  const { ext, machine, run } = await whileMeasuring();
  // Only Date is faked, so timers go on. The write is now stamped an hour before the borrowing,
  // and the run must forget the former value all the same.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  await writeSettings(ext, { light: 75 });
  await run.end();
  expect(machine.light).toBe(75);
});

it('a change of the user that is confirmed late is restored after the next measurement', async () => {
  const { ext, machine, run, light, setConfigs } = await whileMeasuring();
  await run.end();
  let confirm = () => {};
  setConfigs.mockImplementationOnce(async () => {
    machine.light = 75;
    await new Promise<void>((resolve) => {
      confirm = resolve;
    });
  });
  const change = writeSettings(ext, { light: 75 });
  // Lets the clock move on, so that the change is stamped as sent before the next borrowing.
  await sleep(2);
  const next = ext.runs.begin('measure');
  // The machine already holds 75, which becomes the former value. The late confirmation must not
  // make the run forget it, or the light would stay at 0.
  await next.borrow(light, 0);
  confirm();
  await change;
  await next.end();
  expect(machine.light).toBe(75);
});

it('the setting that was changed last is shown, whichever change is confirmed first', async () => {
  const { ext, setConfigs } = await whileMeasuring();
  // Delays the first write only. The second is confirmed earlier and wins for light, but beep,
  // which only the first one sets, must still be shown.
  setConfigs.mockImplementationOnce(() => sleep(5));
  await Promise.all([writeSettings(ext, { light: 75, beep: true }), writeSettings(ext, { light: 60 })]);
  expect(ext.deviceInfo).toMatchObject({ light: 60, beep: true });
});

it('a refused change is not shown, and the measurement still restores the former setting', async () => {
  const { ext, machine, run, setConfigs } = await whileMeasuring();
  setConfigs.mockRejectedValueOnce({ code: 503 });
  await expect(writeSettings(ext, { light: 75 })).rejects.toEqual({ code: 503 });
  // The 0 comes from the borrowing. A refused write never gets as far as forgetting, so the 40 is
  // still restored.
  expect(ext.deviceInfo).toMatchObject({ light: 0 });
  await run.end();
  expect(machine.light).toBe(40);
});

it('a change of which only the answer was lost has not failed: tried again, it would be undone', async () => {
  const { ext, machine, setConfigs } = await whileMeasuring();
  vi.spyOn(ext, 'renewSettings').mockImplementation(async () => ext.updateDeviceInfo(machine as DeviceInfo));
  // The machine ends at 75 whatever is asked. So 75 counts as taken despite the error, while for
  // 60 the reported 75 differs and the error is thrown.
  setConfigs.mockImplementation(async () => {
    machine.light = 75;
    throw new Error('no answer');
  });
  await writeSettings(ext, { light: 75 });
  expect(ext.deviceInfo).toMatchObject({ light: 75 });
  await expect(writeSettings(ext, { light: 60 })).rejects.toThrow('no answer');
  // Nothing that the machine tells shows whether it has taken this one.
  await expect(writeSettings(ext, { hidden: 1 }, { deviceInfo: {} })).rejects.toThrow('no answer');
  expect(ext.deviceInfo).toMatchObject({ light: 75 });
});

it.each<[SettingsForm, object, object]>([
  [userConfig, { data: { alias: 'config', type: 'user', kv: { beep: true } } }, { beep: true }],
  [
    { ...plainConfig, shown: (config) => ({ config }) as DeviceInfo },
    { data: { beep: true } },
    { config: { beep: true } },
  ],
])('each line of machines gets its settings in its own form %#', async (settingsForm, request, shown) => {
  const setConfigs = vi.fn();
  const ext = createFakeExt();
  vi.spyOn(ext, 'settingsForm', 'get').mockReturnValue(settingsForm);
  // Before init there is no setConfigs. This attempt must send nothing, as exactly one call is
  // expected below.
  await expect(writeSettings(ext, { beep: true })).rejects.toThrow('[pv210] apis.setConfigs unavailable');
  await ext.init(fakeLink({ setConfigs }), 'WIFI');
  await writeSettings(ext, { beep: true });
  expect(setConfigs).toHaveBeenCalledExactlyOnceWith(request);
  expect(ext.deviceInfo).toMatchObject(shown);
});
