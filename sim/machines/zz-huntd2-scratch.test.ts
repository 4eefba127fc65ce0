/*
 * Looks for settings that a slow read overwrites. For each machine, one request of initDeviceInfo
 * at a time is held back while a setting changes from true to false, then let go. The value that
 * the extension shows before and after is printed beside that of the machine. Nothing is asserted;
 * the printed lines are the result.
 */
import { IDBFactory } from 'fake-indexeddb';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { Cm420Ext } from '@/exts/CM420/device/cm420-ext';
import { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import { Lr310Ext } from '@/exts/LR310/device/lr310-ext';
import { LR360Ext } from '@/exts/LR360/lr360-ext';
import { Lr390Ext } from '@/exts/LR390/lr390-ext';
import { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { startFastClock } from './fast-clock';
import { joinExtension } from './join-extension';
import { startTestMachines } from './test-machines';

const machines = await startTestMachines();
// Gives each test its own globals, silent console, empty task store and fast clock. The function
// returned at the end is Vitest's cleanup for that test.
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => 'true', setItem: () => undefined });
  vi.stubGlobal('KWS', {});
  for (const name of ['debug', 'log', 'warn', 'error'] as const) vi.spyOn(console, name).mockReturnValue();
  BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
  const stopClock = startFastClock(10);
  return () => { stopClock(); vi.unstubAllGlobals(); };
});
/**
 * The name also selects the entry in settings, so both must be spelled alike.
 */
const lines = [
  { name: 'Sablo', sn: 'LR310SIM0008', Ext: Lr310Ext },
  { name: 'Sablo Max', sn: 'LR320SIM0001', Ext: SabloMaxExt },
  { name: 'Sablo Max, old firmware', sn: 'LR320SIM0002', Ext: SabloMaxExt },
  { name: 'LR360', sn: 'LR360SIM0004', Ext: LR360Ext },
  { name: 'LR390, old firmware', sn: 'LR390SIM0091', Ext: Lr390Ext },
  { name: 'Gavro', sn: 'CM420SIM0042', Ext: Cm420Ext },
  { name: 'Fennow Max', sn: 'HN690SIM0020', Ext: FennowMaxExt },
];
/**
 * Joins a new extension to the simulated machine of that serial number. Storage is empty, no file
 * exists and the task manager knows a single task, so what the extension shows comes from the
 * machine.
 */
async function connect({ sn, Ext }: any) {
  const machine = machines.machineOf(sn);
  const task = { id: 'T1', gcode: 'task/gcode.txt' };
  const utils = {
    storage: () => ({ get: () => undefined, set() {}, remove() {} }),
    gtmDeviceException() {}, getVYXStorage: () => '',
    taskManager: { tempTask: task, getTask: () => task, createTask: () => task },
  };
  const fileHelper = { exists: async () => false, writeData: async () => undefined };
  const ext = new Ext(fakeContexts({ appContext: { utils }, deviceContext: { fileHelper } }), 'Mobile');
  vi.spyOn(ext, 'setKeepAliveMsg').mockReturnValue(undefined);
  const part = await joinExtension(ext, machine);
  return { ext, machine, part };
}

/**
 * For each name the key in the machine's configs, a function that changes the setting and one that
 * reads what the extension shows. The second entry reads two places, which are printed with a
 * comma between them.
 */
const settings: Record<string, any> = {
  'Sablo': ['beepEnable', (e: any, v: any) => e.deviceCommandPort.setDeviceConfigs({ beepEnable: v }), (e: any) => e.deviceInfo.beepEnable],
  'Gavro': ['beepEnable', (e: any, v: any) => e.setConfigs({ beepEnable: v }), (e: any) => [e.deviceInfo.config?.beepEnable, e.deviceInfo.beepEnable]],
  'Fennow Max': ['beepEnable', (e: any, v: any) => e.settings.setBeepEnable(v), (e: any) => e.deviceInfo.beepEnable],
};
/**
 * Used for the four lines without an entry of their own.
 */
const laser = ['flameAlarm', (e: any, v: any) => e.deviceSettings.updateDeviceConfigKV({ flameAlarm: v }), (e: any) => e.deviceInfo.flameAlarm];
describe.each(lines)('$name', (line) => {
  test('a setting during a read', async () => {
    const { ext, machine, part } = await connect(line);
    await sleep(1000);
    const [key, set, shown] = settings[line.name] ?? laser;
    // The wrappers below call these originals; through ext.apis they would call themselves.
    const real = { ...ext.apis };
    const asked = new Set<string>();
    let held = ''; let gate: Promise<void> = Promise.resolve();
    for (const name of Object.keys(real)) {
      if (typeof real[name] !== 'function') continue;
      // Compares the name at the time of the call, so one wrapper serves all rounds. A held
      // request is not even sent until the gate opens.
      ext.apis[name] = async (...args: any[]) => { asked.add(name); if (name === held) await gate; return real[name](...args); };
    }
    await ext.initDeviceInfo(); await sleep(500);
    // A copy, because setting the values below may add further names to the set.
    const questions = [...asked];
    const out: string[] = [];
    for (const question of questions) {
      await set(ext, true); await sleep(500);
      let open = () => {};
      // The function given to a promise runs at once, so open is the real one before anything
      // waits.
      gate = new Promise((r) => { open = r; });
      held = question;
      const reading = ext.initDeviceInfo().catch((e: unknown) => `fail ${e}`);
      await sleep(500);
      // Must be reset before the setting changes, or a request of the same name would wait at the
      // gate too and the test would hang. The read that is already waiting stays held.
      held = '';
      await set(ext, false);
      const now = shown(ext);
      await sleep(300);
      open();
      await reading; await sleep(1000);
      // A line ending in "false -> true machine false" would mean that the late read brought the
      // old value back.
      out.push(`${question}: ${now} -> ${shown(ext)} machine ${machine.configs[key]}`);
    }
    // Written directly, since the console methods are mocked.
    process.stdout.write(`\n=== ${line.name}\n${out.join('\n')}\n`);
    machine.job.stop(); part(); machine.setSwitches({ usb: false });
  }, 60000);
});
