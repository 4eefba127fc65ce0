/*
 * Connects the extensions of several laser models to simulated machines of both protocols and
 * checks that what the phone shows follows the machine: its state, lid, key, job, purifier and
 * settings. Changes are made on the machine and awaited in deviceInfo, or ordered through the
 * extension and looked up on the machine. The machines are shared, so connect() registers a
 * cleanup that ends the link, resets switches and stops the job. Settings, distorted answers and a
 * changed sku are outside that cleanup and must be put back by the test that touches them.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { systemClock } from '@/ext-framework/accessories/clock';
import { installAccessoryService } from '@/ext-framework/accessories/install-accessory-service';
import { LR330Ext } from '@/exts/LR330/lr330-ext';
import { LR360Ext } from '@/exts/LR360/lr360-ext';
import { LR380Ext } from '@/exts/LR380/lr380-ext';
import { Lr390Ext } from '@/exts/LR390/lr390-ext';
import { Lr390Class4Ext } from '@/exts/LR390-CLASS-4/lr390-class-4-ext';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '@/exts/laser/fake-laser';
import { safetyKeySkus } from '@/exts/laser/installation';
import { joinExtension } from './join-extension';
import { MachineRefusal } from './request';
import type { SimulatedMachine } from './simulated-machine';
import { startTestMachines } from './test-machines';

const machines = await startTestMachines();
useFakePage({ isNative: true });

async function connect(machine: SimulatedMachine, Laser: typeof SabloMaxDevice): Promise<SabloMaxDevice> {
  const isNew = machine.model.protocol === 'new';
  // No file passes for present, so the extension has to fetch its calibration files, and the mock
  // counts how many it stores.
  const files = { exists: async () => false, writeData: vi.fn() };
  const ext = createFakeLaser(Laser, { deviceContext: { fileHelper: files } });
  const part = await joinExtension(ext as never, machine);
  onTestFinished(async () => {
    // The calibration files of the new protocol are fetched in parallel to everything else.
    const { hasLocalInfrared, cameraNumber } = ext.config;
    // Three files are expected with a local infrared laser or two cameras, otherwise two. The
    // count must be exact, so a model that stores another number of files makes the cleanup fail.
    const count = hasLocalInfrared || cameraNumber === 2 ? 3 : 2;
    // Awaited before leaving, since a download that is still going on would be cut off by the end
    // of the link.
    if (isNew) await vi.waitFor(() => expect(files.writeData).toHaveBeenCalledTimes(count));
    part();
    machine.setSwitches({ lidOpen: false, keyInserted: true, usb: false });
    // A test may end with a job that is waiting or running; the next one expects the machine to be
    // idle.
    machine.job.stop();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  return ext;
}

const sablo = machines.machineOf('LR320SIM0001');
const oldSablo = machines.machineOf('LR320SIM0002');
const lr330 = machines.machineOf('LR330SIM0003');
const lr360 = machines.machineOf('LR360SIM0004');
const lr380 = machines.machineOf('LR380SIM0005');
const lr390 = machines.machineOf('LR390SIM0090');
const oldLr390 = machines.machineOf('LR390SIM0091');
const lr390Class4 = machines.machineOf('LR390SIM0094');

describe.each([
  { protocol: 'new', machine: sablo },
  { protocol: 'old', machine: oldSablo },
])('a Sablo Max of the $protocol protocol', ({ machine }) => {
  test('reports what it is and in which state', async () => {
    const ext = await connect(machine, SabloMaxExt);
    expect(ext.instanceId).toBe(`SabloMax:${machine.model.sn}`);
    // Must run before the test that sets the light to 100, because that one does not restore the
    // brightness.
    expect(ext.deviceInfo).toMatchObject({
      name: machine.model.name,
      version: machine.model.firmware,
      currentStatus: 'IDLE',
      fillLight: 51,
      gapClose: true,
      UsbKeyLockStatus: true,
      ConveyorURate: 100,
      workTime: 1.5,
      power: [20, 2],
      connected: true,
    });
  });

  test('is followed by its extension', async () => {
    const ext = await connect(machine, SabloMaxExt);
    // Reports arrive with a delay, so a state is polled until it matches, and a missing report
    // ends in a timeout.
    const becomes = (info: object) => vi.waitFor(() => expect(ext.deviceInfo).toMatchObject(info));
    machine.setSwitches({ lidOpen: true });
    await becomes({ gapClose: false });
    machine.setSwitches({ lidOpen: false });
    await becomes({ gapClose: true });

    machine.program = { motion: '' };
    machine.job.prepare({ kind: 'processing', taskId: 't1' });
    // Preparing a job is enough to count as processing, even before the button has started it.
    await becomes({ currentStatus: 'BEFORE_START', isInProcessing: true });
    machine.pressButton();
    await becomes({ currentStatus: 'START_PROCESS' });
    await ext.pauseProcessingCore();
    // Checked without waiting: when the pause resolves, both the machine and the extension must
    // already show it.
    expect(machine.job.phase).toBe('paused');
    expect(ext.deviceInfo.currentStatus).toBe('PAUSE_PROCESS');
    machine.pressButton();
    await becomes({ currentStatus: 'START_PROCESS' });
    // Taking the key out ends the job instead of pausing it. The phone must then show a cancelled
    // job, although nobody has cancelled it there.
    machine.setSwitches({ keyInserted: false });
    await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
    await becomes({ currentStatus: 'CANCEL_PROCESS', isInProcessing: false, UsbKeyLockStatus: false });
  });

  test('passes on what its purifier says, and burns the firmware of its accessories', async () => {
    const ext = await connect(machine, SabloMaxExt);
    const { accessories } = machine;
    onTestFinished(() => machine.setSwitches({ newAccessoryFirmware: false }));
    accessories.isPaired = true;
    await ext.getAccessories();
    expect(ext.deviceInfo.PURIFIER_INFO_KEY).toMatchObject({
      purifierGear: 'A0',
      connectedStatus: 'success',
    });
    machine.program = { motion: 'G4M1\nM9039 C3\n' };
    machine.job.prepare({ kind: 'processing', taskId: 't1' });
    machine.pressButton();
    // The gear changes from A0 to C0 without a further getAccessories(), so it must have been
    // reported by the machine while the program runs.
    await vi.waitFor(() => expect(ext.deviceInfo.PURIFIER_INFO_KEY).toMatchObject({ purifierGear: 'C0' }));
    machine.job.stop();

    const pace = 100;
    const now = () => Date.now() * pace;
    // Runs the service a hundred times faster. A sleep of 1000 ms takes 10 ms, in which now()
    // advances by 1000, so sleeps and time limits still agree with each other.
    installAccessoryService(ext, { ...systemClock, now, sleep: (ms) => sleep(ms / pace) });
    accessories.times.burn = 300;
    machine.setSwitches({ newAccessoryFirmware: true });
    for (const { contentId: id = '', version, content } of accessories.offers) {
      // Offers whose id begins with kws are not burnt here.
      if (id.startsWith('kws')) continue;
      const blob = new Blob([content as BlobPart]);
      const file = { id, md5: 'a1', name: 'fw.img', url: '', fileSize: blob.size, checked: true, blob };
      // The whole image is sent as one piece, from 0 to its size. The hook must resolve to true,
      // and the offered version must then be among those that the accessories have.
      expect(await ext.accessories!.firmwareHooks.upload(file, 0, blob.size, () => {})).toBe(true);
      expect(Object.values(accessories.versions)).toContain(version);
    }
  });

  test('keeps its settings when it refuses new ones', async () => {
    const ext = await connect(machine, SabloMaxExt);
    await ext.setFillLight(100);
    // The phone counts the brightness up to 100 and the machine up to 255, so 100 has to arrive as
    // 255.
    expect(machine.configs.fillLightBrightness).toBe(255);
    await vi.waitFor(() => expect(ext.deviceInfo.fillLight).toBe(100));
    machine.setSwitches({ refuses: true });
    // connect() does not reset this switch, and a machine that goes on refusing would spoil the
    // tests that follow.
    onTestFinished(() => machine.setSwitches({ refuses: false }));
    await expect(ext.setFlameAlarm(false)).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
    // The phone must not show the new value in advance: after the refusal the alarm is still on,
    // as the machine has it.
    expect(ext.deviceInfo.flameAlarm).toBe(true);
  });
});

// Both LR390 machines expect the same name, because the instance id is made of the model and the
// serial number and does not depend on the protocol.
test.each([
  { name: 'LR330', machine: lr330, Laser: LR330Ext },
  { name: 'LR360', machine: lr360, Laser: LR360Ext },
  { name: 'LR380', machine: lr380, Laser: LR380Ext },
  { name: 'LR390', machine: lr390, Laser: Lr390Ext },
  { name: 'LR390', machine: oldLr390, Laser: Lr390Ext },
  { name: 'LR390-CLASS-4', machine: lr390Class4, Laser: Lr390Class4Ext },
])('an $name connects too', async ({ name, machine, Laser }) => {
  const ext = await connect(machine, Laser);
  expect(ext.instanceId).toBe(`${name}:${machine.model.sn}`);
  expect(ext.deviceInfo).toMatchObject({ currentStatus: 'IDLE', gapClose: true });
  machine.setSwitches({ lidOpen: true });
  await vi.waitFor(() => expect(ext.deviceInfo.gapClose).toBe(false));
});

// Each row gives the end of the title, the expected code and the change, which resolves once the
// extension has noticed it.
test.each<[string, string, (ext: SabloMaxDevice) => unknown]>([
  [
    'below a lid that was opened',
    'LR_GAP_OPEN',
    (ext) => {
      sablo.setSwitches({ lidOpen: true });
      return vi.waitFor(() => expect(ext.deviceInfo.gapClose).toBe(false));
    },
  ],
  [
    'when another phone’s has taken its place',
    'COMMON_BUSY',
    (ext) => {
      // A job prepared later replaces the waiting one. Starting now would run t2, though the user
      // had confirmed t1.
      sablo.job.prepare({ kind: 'processing', taskId: 't2' });
      return vi.waitFor(() => expect(ext.realtimeTaskId).toBe('t2'));
    },
  ],
])('a waiting job is not started %s since its checks', async (_, code, change) => {
  const ext = await connect(sablo, SabloMaxExt);
  sablo.program = { motion: '' };
  sablo.job.prepare({ kind: 'processing', taskId: 't1' });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  const { getConfigs } = ext.apis!;
  const startPrint = vi.fn();
  // Makes the change while the settings are being read, after startProcess() has begun. Checks
  // made before that request have passed by then, so they have to be repeated before the start.
  const changeFirst: typeof getConfigs = async (request) => {
    await change(ext);
    return getConfigs!(request);
  };
  Object.assign(ext.apis!, { getConfigs: changeFirst, startPrint });
  await expect(ext.processManager.startProcess()).rejects.toMatchObject({ code });
  expect(startPrint).not.toHaveBeenCalled();
});

test('a lid with a safety key counts as open while one of its sensors reports it open', async () => {
  Object.assign(lr360.ways.info!, { sku: safetyKeySkus.LR360[0] });
  // The two sensors contradict each other, and the lid must then not count as closed. Other
  // answers pass unchanged.
  lr360.distort = (_, answer, { params }) =>
    params.type === 'gap' ? { stateMCU: 'off', stateRK3562: 'on' } : answer;
  // Registered before connecting, so the machine is put right even if the connection fails.
  onTestFinished(() => {
    Object.assign(lr360.ways.info!, { sku: 'SIM' });
    lr360.distort = undefined;
  });
  const ext = await connect(lr360, LR360Ext);
  expect(ext.deviceInfo.gapClose).toBe(false);
});

test.each([
  [lr380, LR380Ext],
  [lr390, Lr390Ext],
] as const)(
  'a laser whose lid sensor is broken can still be connected and stopped',
  async (machine, Laser) => {
    // Refuses the question about the lid alone, so a failure to connect or to stop could only come
    // from waiting for that sensor.
    machine.distort = (_, answer, { params }) => {
      if (params.type === 'gap') throw new MachineRefusal(500, 'no sensor');
      return answer;
    };
    onTestFinished(() => void Object.assign(machine, { distort: undefined }));
    const ext = await connect(machine, Laser);
    // An unknown lid may be undefined or false, but must not pass for closed.
    expect(ext.deviceInfo.gapClose).toBeFalsy();
    machine.program = { motion: '' };
    // The job has no task id, and cancelling must work without one.
    machine.job.prepare({ kind: 'processing' });
    machine.job.start();
    await ext.job!.cancel();
    expect(machine.job.phase).toBe('idle');
  },
);

test('a laser whose safety key another phone has switched on uses no light for a frame, focus or photo', async () => {
  Object.assign(lr360.ways.info!, { sku: safetyKeySkus.LR360[0] });
  onTestFinished(() => {
    Object.assign(lr360.ways.info!, { sku: 'SIM' });
    lr360.configs.mdMode = false;
  });
  const ext = await connect(lr360, LR360Ext);
  // Changed after connecting, so what the extension learned then is outdated and each use of the
  // light has to find out anew.
  lr360.configs.mdMode = true;
  const refusal = { code: 'LR_MD_ENABLED' };
  await expect(ext.processManager.startWalkBorder('G90\nG1X5Y5S40\n')).rejects.toMatchObject(refusal);
  // A refusal makes the extension aware of the mode. Setting it back lets the next step start from
  // the same wrong belief; otherwise that step could be refused without asking the machine.
  ext.md!.updateMode(false);
  await expect(ext.camera.autoFocus()).rejects.toMatchObject(refusal);
  ext.md!.updateMode(false);
  const light = vi.spyOn(ext.apis!, 'controlLaserHead');
  const photo = new AbortController();
  // The abort ends the call right after this photo, so the test needs no real image.
  vi.spyOn(ext.camera, 'takeSmartPaperPhoto').mockImplementation(async () => {
    photo.abort();
    return new Blob();
  });
  await expect(ext.camera.onlyGetBgImg({ signal: photo.signal })).rejects.toThrow('aborted');
  expect(light).not.toHaveBeenCalled();
});

test('a closed lid stays known when only one of its sensors reports', async () => {
  const ext = await connect(lr330, LR330Ext);
  // Reports come from one sensor only. If a closed lid needed a fresh report from both, gapClose
  // would stay false after the second notice.
  lr330.notice('GAP', 'OPEN', 'MCU');
  await vi.waitFor(() => expect(ext.deviceInfo.gapClose).toBe(false));
  lr330.notice('GAP', 'CLOSE', 'MCU');
  await vi.waitFor(() => expect(ext.deviceInfo.gapClose).toBe(true));
});
