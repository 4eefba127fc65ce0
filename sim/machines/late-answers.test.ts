/*
 * Checks that an extension shows the true state of its machine when answers are late, lost,
 * refused or overtaken by reports. A test sets the machine's distort function, which gets the name
 * of a call and its answer and may delay, replace or refuse it, and then changes the machine at a
 * chosen moment in between. Promises such as isAsked mark that moment, so the order of events does
 * not depend on luck. The machines are shared, so settings that a test changes are copied first
 * and put back at its end.
 */
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { writeSettings } from '@/ext-framework/core/base/write-settings';
import { Cm420Ext } from '@/exts/CM420/device/cm420-ext';
import { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import { Lr310Ext } from '@/exts/LR310/device/lr310-ext';
import { Lr390Ext } from '@/exts/LR390/lr390-ext';
import { Ext as UvPrinterExt } from '@/exts/PV220';
import { startFastClock } from './fast-clock';
import { joinExtension, linkApp } from './join-extension';
import { createExtension, linkForTest } from './linked-extension';
import { writeConfigs } from './operations';
import { MachineRefusal } from './request';
import { startTestMachines } from './test-machines';

const machines = await startTestMachines();
// The machines above have already been started when this hook runs, since they are awaited while
// the file is being loaded.
beforeAll(() => startFastClock(10));
// The storage is empty and forgets what is written, so no test sees what another has saved. Vitest
// calls the returned function after the test.
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  return () => vi.unstubAllGlobals();
});

/**
 * Tests change the machine at half of this time, 1250 ms after the question and 1250 ms before its
 * answer.
 */
const ANSWER_MS = 2500;
/**
 * Well above ANSWER_MS, so the delayed answer has arrived when the result is checked.
 */
const SETTLING = 7000;
/** Longer than a connection waits. */
const SLOW_MS = 6000;
/** A camera that was off takes its first photo after this time. */
const CAMERA_MS = 12_000;

interface Row {
  sn: string;
  Ext: unknown;
  /**
   * Method and path of the call whose answer is delayed, written as distort gets them; a name that
   * does not match would leave the test waiting for isAsked.
   */
  late: string;
  /**
   * Switches to set on the machine, while a setting goes through writeConfigs(); a row uses one or
   * the other.
   */
  change?: object;
  /** A setting that another phone changes. */
  setting?: object;
  /**
   * The part of deviceInfo that must hold after the old answer has come in.
   */
  known: object;
}

test.each<Row>([
  {
    ...{ sn: 'HN690SIM0020', Ext: FennowMaxExt, late: 'GET /laser-head/parameter' },
    ...{ change: { lidOpen: true }, known: { gapCover: false } },
  },
  {
    ...{ sn: 'LR390SIM0090', Ext: Lr390Ext, late: 'GET /peripheral/param' },
    ...{ change: { exhaustFan: false }, known: { smokingFanStatus: false } },
  },
  {
    ...{ sn: 'LR310SIM0008', Ext: Lr310Ext, late: 'GET /device/configs' },
    ...{ setting: { gapCheck: false }, known: { gapCheck: false } },
  },
  {
    ...{ sn: 'PV220SIM0022', Ext: UvPrinterExt, late: 'GET /project/device/ink-tank' },
    ...{ change: { filter: false }, known: { filter: false } },
  },
])('$sn: a report that comes while the machine is being asked is newer than its answer', async (line) => {
  const { sn, late, change = {}, setting, known } = line;
  const machine = machines.machineOf(sn);
  const isAsked = new Promise<void>((resolve) => {
    machine.distort = (name, answer) => {
      if (name !== late) return answer;
      resolve();
      // Copied at once, so the late answer tells the state at the time of the question. A shared
      // object could take on the change that is made meanwhile, and the answer would no longer be
      // outdated.
      const asTold = structuredClone(answer);
      return sleep(ANSWER_MS).then(() => asTold);
    };
  });
  const ext = createExtension(line.Ext);
  const link = linkApp(ext, machine);
  // Not awaited yet, because the change has to fall into the middle of connecting.
  const linking = link.findLink();
  await isAsked;
  await sleep(ANSWER_MS / 2);
  machine.setSwitches(change);
  if (setting) writeConfigs(machine, setting);
  await linking;
  onTestFinished(async () => {
    link.close();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  // A fixed wait instead of polling: the right value may be there at first and be overwritten by
  // the old answer afterwards, which polling would not notice.
  await sleep(SETTLING);
  expect(ext.deviceInfo).toMatchObject(known);
});

test.each([
  { sn: 'HN690SIM0020', Ext: FennowMaxExt, setting: { gapCheck: false } },
  { sn: 'LR390SIM0090', Ext: Lr390Ext, setting: { flameAlarm: false } },
  { sn: 'LR310SIM0008', Ext: Lr310Ext, setting: { flameAlarm: false } },
  { sn: 'CM420SIM0042', Ext: Cm420Ext, setting: { slantEnable: true }, isNested: true },
])('$sn: a setting that the machine has accepted is shown, though answers are lost or late', async (line) => {
  const { sn, Ext, setting, isNested } = line;
  const machine = machines.machineOf(sn);
  // A flat copy is enough to put back the settings, as long as nested values are replaced and not
  // changed in place.
  const before = { ...machine.configs };
  const ext = createExtension(Ext);
  const link = linkApp(ext, machine);
  await link.findLink();
  // While a job is being sent, only the phone knows its name.
  const taskId = 'next';
  // Reading the state again after the lost answer must not wipe out this name, which the machine
  // does not know yet. It is therefore part of what is expected below.
  ext.orders.begin('job');
  ext.updateDeviceInfo({ taskId });
  // The machine may not report settings by itself.
  const tells = vi.spyOn(machine, 'notice').mockReturnValue();
  // Answers to PUT never come, so the order runs into its time limit, while other answers come
  // 2500 ms late.
  machine.distort = (name, answer) =>
    name.startsWith('PUT') ? new Promise(() => undefined) : sleep(ANSWER_MS).then(() => answer);
  onTestFinished(async () => {
    tells.mockRestore();
    Object.assign(machine, { distort: undefined });
    Object.assign(machine.configs, before);
    link.close();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  // The caller still learns of the timeout, though the setting has taken effect and is shown
  // afterwards.
  await expect(writeSettings(ext, setting)).rejects.toMatchObject({ code: 'timeout' });
  // With isNested the settings are looked for below config, otherwise directly in deviceInfo.
  const shown = { taskId, ...(isNested ? { config: setting } : setting) };
  await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject(shown));
});

test.each([
  { sn: 'HN690SIM0020', Ext: FennowMaxExt, name: 'gapCheck' },
  { sn: 'LR390SIM0090', Ext: Lr390Ext, name: 'flameAlarm' },
  { sn: 'LR310SIM0008', Ext: Lr310Ext, name: 'flameAlarm' },
])('$sn: what another phone switches off after our order is not shown as on', async ({ sn, Ext, name }) => {
  const machine = machines.machineOf(sn);
  const before = { ...machine.configs };
  const ext = createExtension(Ext);
  const link = linkApp(ext, machine);
  await link.findLink();
  // Resolves when the machine has the answer to our order ready, which is then held back. What is
  // written after this moment is newer than the order.
  const isTaken = new Promise<void>((resolve) => {
    machine.distort = (call, answer) => {
      if (!call.startsWith('PUT')) return answer;
      resolve();
      return sleep(ANSWER_MS).then(() => answer);
    };
  });
  onTestFinished(async () => {
    Object.assign(machine, { distort: undefined });
    Object.assign(machine.configs, before);
    link.close();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  const change = writeSettings(ext, { [name]: true });
  await isTaken;
  await sleep(ANSWER_MS / 2);
  // Comes 1250 ms before the answer to our order. Taking that answer as proof that the setting is
  // on would show true, although the machine has false.
  writeConfigs(machine, { [name]: false });
  await change;
  // Polled, because the extension may need to ask again after its order has been answered.
  await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject({ [name]: false }));
});

test.each([
  { sn: 'HN690SIM0020', Ext: FennowMaxExt, name: 'gapCheck' },
  { sn: 'LR310SIM0008', Ext: Lr310Ext, name: 'flameAlarm' },
])(
  '$sn: of two orders that arrive in turned order, the one that counts is shown',
  async ({ sn, Ext, name }) => {
    const machine = machines.machineOf(sn);
    const before = { ...machine.configs };
    const ext = createExtension(Ext);
    let writes = 0;
    // Holds back the first write and lets the second pass at once. The counter goes up for
    // setConfigs alone, so other requests neither wait nor shift the count.
    const part = await joinExtension(ext, machine, async (entry, _, send) => {
      if (entry.name === 'setConfigs' && ++writes === 1) await sleep(ANSWER_MS);
      return send();
    });
    // The machine may not report settings by itself.
    const tells = vi.spyOn(machine, 'notice').mockReturnValue();
    onTestFinished(async () => {
      tells.mockRestore();
      Object.assign(machine.configs, before);
      part();
      await vi.waitFor(() => expect(machine.connections).toBe(0));
    });
    // The order false is given first but arrives last, so the machine ends with false. A phone
    // that trusts its own sequence would show true.
    await Promise.all([false, true].map((isOn) => writeSettings(ext, { [name]: isOn })));
    expect(machine.configs[name]).toBe(false);
    await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject({ [name]: false }));
  },
);

test.each([
  { sn: 'LR390SIM0090', Ext: Lr390Ext, photo: 'cameraSnap', request: { params: { name: 'main' } } },
  { sn: 'CM420SIM0042', Ext: Cm420Ext, photo: 'captureGlobalImage' },
])('$sn: a photo is awaited while the machine turns its camera on', async ({ sn, Ext, photo, request }) => {
  const machine = machines.machineOf(sn);
  const ext = createExtension(Ext);
  await linkForTest(ext, machine);
  // Registered before distort is set, so a photo that fails does not leave the camera slow for
  // later tests.
  onTestFinished(() => void Object.assign(machine, { distort: undefined }));
  const { [photo]: take, setFillLight } = ext.apis as unknown as Record<
    string,
    (request?: object) => unknown
  >;
  // Sent before the camera becomes slow. The optional call skips extensions that have no such api.
  await setFillLight?.({ params: { name: 'far' }, data: { brightness: 100 } });
  // The photo alone takes 12 seconds; a time limit meant for ordinary requests would give up too
  // early.
  machine.distort = (name, answer) =>
    name.endsWith('/camera/snap') ? sleep(CAMERA_MS).then(() => answer) : answer;
  // An answer with a file name proves that the photo itself arrived and not merely that the
  // request ended.
  await expect(take!(request)).resolves.toMatchObject({ filename: expect.any(String) });
});

test.each([
  { sn: 'LR390SIM0090', Ext: Lr390Ext, refused: 'GET /device/configs', order: 'uploadWalkBorderConfig' },
  { sn: 'LR390SIM0090', Ext: Lr390Ext, refused: 'GET /device/runtime-infos', order: 'uploadGcodeConfig' },
  { sn: 'LR310SIM0008', Ext: Lr310Ext, refused: 'GET /device/runtime-infos', order: 'startProcess' },
  { sn: 'HN690SIM0020', Ext: FennowMaxExt, refused: 'GET /device/configs', order: 'uploadGcode' },
])('$sn can be connected and stopped, but begins nothing, while it refuses $refused', async (line) => {
  const { sn, Ext, refused, order } = line;
  const machine = machines.machineOf(sn);
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing' });
  machine.job.start();
  // Refuses one question for as long as it is set, so asking again does not help until it is
  // removed below.
  machine.distort = (name, answer) => {
    if (name === refused) throw new MachineRefusal(500, 'broken');
    return answer;
  };
  onTestFinished(() => void Object.assign(machine, { distort: undefined }));
  const ext = createExtension(Ext);
  const commands: string[] = [];
  // Listens before the link is made, so commands that are sent while connecting are recorded too.
  machine.on('command', ({ path }) => void commands.push(path));
  await linkForTest(ext, machine);
  // A change of its lights would spoil the job.
  expect(commands).not.toContain('/peripheral/param');
  // The state must be known and must not be idle: a running job that passes for idle could not be
  // stopped by the user.
  expect([undefined, 'IDLE']).not.toContain(ext.deviceInfo.currentStatus);
  await ext.job!.cancel();
  expect(machine.job.phase).toBe('idle');
  const send = (ext.apis as unknown as Record<string, () => Promise<unknown>>)[order]!;
  // With a first answer still lacking, an order that would begin something is refused, whereas the
  // cancel above went through.
  await expect(send()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  Object.assign(machine, { distort: undefined });
  // Once the machine answers again, the missing answer must be fetched without a new connection.
  // The check throws until then, and waitFor repeats it.
  await vi.waitFor(() => ext.firstAnswers.assertComplete());
});

test('a laser that was asked at the end of a measurement does not count as measuring', async () => {
  const machine = machines.machineOf('LR390SIM0090');
  const ext = createExtension(Lr390Ext);
  await linkForTest(ext, machine);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  onTestFinished(() => void Object.assign(machine, { distort: undefined }));
  // The question finds the machine measuring, and its answer is held back for a second. The
  // machine becomes idle in that second, so the answer is outdated on arrival.
  machine.mode = 'P_AUTOFOCUS';
  const isAsked = new Promise<void>((resolve) => {
    machine.distort = (name, answer) => {
      if (name !== 'GET /device/runtime-infos') return answer;
      resolve();
      return sleep(1000).then(() => answer);
    };
  });
  const asking = ext.initDeviceInfo();
  await isAsked;
  machine.setMode('P_IDLE');
  await asking;
  // Checked right after asking has ended, so the old mode must not show even for a short time.
  expect(ext.deviceInfo.currentStatus).toBe('IDLE');
});

test('the state of a machine that is slow to answer becomes known', async () => {
  const machine = machines.machineOf('LR310SIM0008');
  const ext = createExtension(Lr310Ext);
  const link = linkApp(ext, machine);
  // Only the parity call is answered at once, so the link can be found while the questions about
  // the state take 6000 ms each.
  machine.distort = (name, answer) =>
    name === 'GET /user/parity' ? answer : sleep(SLOW_MS).then(() => answer);
  onTestFinished(async () => {
    Object.assign(machine, { distort: undefined });
    link.close();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  await link.findLink();
  // Gives the state up to 2000 ms after findLink() has resolved, because it may be learned later
  // than the link.
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'), 2000);
});

test('a Gavro at work does not pass for idle while it refuses to tell its state', async () => {
  const machine = machines.machineOf('CM420SIM0042');
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing' });
  machine.job.start();
  // Refuses the question about the running project and nothing else, so the link itself succeeds.
  machine.distort = (name, answer) => {
    if (name === 'GET /project/running/status') throw new MachineRefusal(500, 'broken');
    return answer;
  };
  const ext = createExtension(Cm420Ext);
  const link = linkApp(ext, machine);
  onTestFinished(async () => {
    Object.assign(machine, { distort: undefined });
    machine.job.stop();
    link.close();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  await link.findLink();
  // An unknown state counts as DISCONNECT. Idle would be wrong here, since the job on the machine
  // is still running.
  expect(ext.job!.state.stage).toBe('DISCONNECT');
  Object.assign(machine, { distort: undefined });
  // When the refusal ends, the extension must find the running job without being connected again.
  await vi.waitFor(() => expect(ext.job!.state.stage).toBe('START_PROCESS'), 3000);
});

test('a laser is stopped as soon as it is connected if the user has cancelled before', async () => {
  const machine = machines.machineOf('LR390SIM0090');
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'job' });
  machine.job.start();
  const ext = createExtension(Lr390Ext);
  // The cancel is rejected because there is no link yet, but the wish is kept and carried out
  // after connecting, without a second call.
  await expect(ext.job!.cancel()).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
  await linkForTest(ext, machine);
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
});
