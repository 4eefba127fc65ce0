import { expect, onTestFinished, test, vi } from 'vitest';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import type { Ext } from '@/exts/PV220';
import { LINK_LOST_KEY } from '@/exts/PV220/calibration/failures';
import { getCurrentPallet } from '@/exts/PV220/checks/plates';
import { PalletKind } from '@/exts/PV220/model/hardware';
import { taskFolder } from '@/exts/PV220/queue/task-folders';
import { joinExtension, loseWork } from '../join-extension';
import type { MachineRequest } from '../request';
import { preparePrints } from './prepared-print';
import { after, startTestPrinter } from './test-printer';

const printer = await startTestPrinter({ job: 600_000 });
const { machine, turn, connect, createApp } = printer;
const { connectPrepared, states } = preparePrints(printer);

test('the carriage keeps clear of a garment plate and a rotary attachment whose answers got lost', async () => {
  const { ext, pullCable, join } = await connect({ plate: PalletKind.DTG });
  const rise = () => ext.moves.start({ axis: 'z', dir: 1 });
  pullCable();
  const { initUVDeviceInfo } = ext;
  vi.spyOn(ext, 'initUVDeviceInfo').mockImplementation(() => {
    vi.spyOn(ext.apis!, 'getPeripheralStatus').mockRejectedValueOnce(new Error('timeout'));
    return initUVDeviceInfo();
  });
  join().catch(() => undefined);
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Idle'));
  expect(ext.deviceInfo.pallet).toBeUndefined();
  expect(await rise()).toMatchObject({ success: true });
  await vi.waitFor(async () => expect(await ext.deviceControl.getAxisPosition()).toMatchObject({ z: 80 }));

  vi.spyOn(ext.apis!, 'deviceInfo').mockRejectedValueOnce(new Error('timeout'));
  turn({ rotary: true });
  await vi.waitFor(() => expect(ext.deviceControl.getAxisLimits('y').max).toBe(350));
  expect(ext.deviceInfo.extPluginData).toBeUndefined();
  await vi.waitFor(() => expect(ext.deviceInfo.extPluginData).toHaveLength(1));
});

test('the carriage keeps clear of what was put in while a printer was off for a moment', async () => {
  const { ext } = await connect({ plate: PalletKind.BIG });
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Idle'));
  ext.onConnectStatusChange(true, true);
  loseWork(machine);
  Object.assign(machine.ways.switches!, { plate: PalletKind.DTG, rotary: true });
  ext.onConnectStatusChange(false, true);
  await after(5000);
  ext.onConnectStatusChange(true, true);
  expect(ext.deviceControl.getAxisLimits('z').max).toBe(80);
  await vi.waitFor(() => expect(ext.deviceControl.getAxisLimits('y').max).toBe(350));
});

test('the carriage keeps clear of a rotary attachment that was put in while the phone slept', async () => {
  const { ext } = await connect();
  await vi.waitFor(() => expect(ext.deviceInfo.extPluginData).toEqual([]));
  machine.ways.switches!.rotary = true;
  onTestFinished(() => turn({ rotary: false }));
  await ext.deviceCtrlStartMove({ axis: 'y', dir: 1 });
  await vi.waitFor(async () => expect(await ext.deviceControl.getAxisPosition()).toMatchObject({ y: 350 }));
});

test('the carriage keeps clear of a rotary attachment when an older answer comes last', async () => {
  const { ext } = await connect();
  await vi.waitFor(() => expect(ext.deviceInfo.extPluginData).toEqual([]));
  const { deviceInfo: ask } = ext.apis!;
  const older = vi.spyOn(ext.apis!, 'deviceInfo').mockImplementationOnce(async () => {
    const answer = await ask();
    turn({ rotary: true });
    await vi.waitFor(() => expect(ext.deviceInfo.extPluginData).toHaveLength(2));
    return answer;
  });
  turn({ rollStand: true });
  await vi.waitFor(() => expect(older).toHaveBeenCalledTimes(2));
  await older.mock.results[0]!.value;
  await after(100);
  expect(ext.deviceControl.getAxisLimits('y').max).toBe(350);
});

test('the carriage keeps clear of a rotary attachment when a laminator reports its heat meanwhile', async () => {
  const { ext } = await connect();
  turn({ laminator: true });
  await vi.waitFor(() => expect(ext.deviceInfo.extPluginData).toHaveLength(1));
  const { deviceInfo: ask } = ext.apis!;
  vi.spyOn(ext.apis!, 'deviceInfo').mockImplementationOnce(async () => {
    machine.notice('/v1/project/laminator/thermal-report', '', { info: { code: 2 } });
    const hot = [{ info: { thermalStatus: 2 } }];
    await vi.waitFor(() => expect(ext.deviceInfo.extPluginData).toMatchObject(hot));
    return ask();
  });
  turn({ rotary: true });
  await vi.waitFor(() => expect(ext.deviceControl.getAxisLimits('y').max).toBe(350));
});

test('the carriage keeps clear of a garment plate that is put in while the printer is asked for its plate', async () => {
  const { ext } = await connect({ plate: PalletKind.BIG });
  ext.updateDeviceInfo({ pallet: undefined });
  const { getPeripheralStatus: ask } = ext.apis!;
  vi.spyOn(ext.apis!, 'getPeripheralStatus').mockImplementationOnce(async () => {
    const answer = await ask();
    turn({ plate: PalletKind.DTG });
    await vi.waitFor(() => expect(ext.deviceInfo.pallet).toBe(PalletKind.DTG));
    return answer;
  });
  expect(await getCurrentPallet(ext)).toBe(PalletKind.DTG);
  expect(ext.deviceControl.getAxisLimits('z').max).toBe(80);
});

test.each([200, 500, 1200])('a rotary attachment that is put on %i ms later is noticed', async (ms) => {
  turn({ answerTravel: 800 });
  const ext = createApp();
  const joining = joinExtension(ext, machine);
  onTestFinished(async () => {
    ext.onDisconnect();
    ext.dispose();
    (await joining)();
    turn({ answerTravel: 0, rotary: false, usb: false });
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  await vi.waitFor(() => expect(ext.device).toBeDefined(), { interval: 1 });
  await after(ms);
  turn({ rotary: true });
  await joining;
  await vi.waitFor(() => expect(ext.deviceInfo.extPluginData).toHaveLength(1));
});

test.each([
  ['createTask', 'lost'],
  ['createTask', 'heard'],
  ['processingUpload', 'lost'],
  ['notifyTaskInfo', 'lost'],
] as const)(
  'a printer that loses its power at %s, its answer %s, is idle afterwards, and so is the app, which reports the failure',
  async (name, answered) => {
    const { ext, pullCable, join, state } = await connectPrepared();
    const { apis } = ext;
    const { [name]: send } = apis!;
    const losePower = async (request?: DeviceRequest) => {
      const answer = await send(request);
      turn({ power: false });
      pullCable();
      if (answered === 'heard') return answer;
      throw new Error('device disconnected');
    };
    vi.spyOn(apis!, name).mockImplementationOnce(losePower as never);
    const { code } = await ext.processManager.startTask();
    await after(5000);
    expect(state().stage).toBe('DISCONNECT');
    turn({ power: true });
    await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
    await join();
    await after(10_000);
    await vi.waitFor(async () => expect([await states(), state().stage]).toEqual([[], 'IDLE']));
    expect(code === -1 || state().lastError).toBeTruthy();
  },
);

test.each([true, false])(
  'a print that a short power loss has cut off is reported though the cloud kept its link; it can go on: %s',
  async (canGoOn) => {
    const { ext, next, state } = await connectPrepared();
    const { taskId } = await ext.processManager.startTask();
    await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
    // These waiting prints end with the power, too.
    for (const _ of ['second', 'third']) await ext.processManager.startTask();
    await after(5000);
    const source = `${taskFolder(ext, 'resume', taskId!)}/prn_param.json`;
    if (canGoOn) await ext.fileHelper.writeData(source, new ArrayBuffer(0));
    const told = canGoOn ? next('ext:powerDown:resume', { taskId }) : next('ext:native:toast');
    ext.onConnectStatusChange(true, true);
    loseWork(machine);
    ext.onConnectStatusChange(false, true);
    await after(5000);
    ext.onConnectStatusChange(true, true);
    await told;
  },
);

test.each(['a print', 'an interrupted print'])(
  '%s that waits for the phone when the printer is switched off does not begin as it is on again',
  async (kind) => {
    const { ext, pullCable, join } = await connectPrepared();
    const moves = printer.watchHead();
    let letGo = () => {};
    const busy = new Promise<void>((resolve) => {
      letGo = resolve;
    });
    let started: Promise<unknown>;
    if (kind === 'a print') {
      void ext.processing.runExclusive('project', () => busy);
      started = ext.processManager.startTask();
    } else {
      vi.spyOn(ext.apis!, 'powerDownInfo').mockResolvedValue({ id: 'U1', powerDownPass: 3 });
      vi.spyOn(ext.fileHelper, 'exists').mockImplementation(async () => {
        await busy;
        return true;
      });
      started = ext.startPowerDownResume();
    }
    await after(1000);
    turn({ power: false });
    pullCable();
    turn({ power: true });
    await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
    await join();
    letGo();
    const told = (await started) as { msg?: string; reason?: string };
    expect(told.msg ?? told.reason).toBe('device.pv220.onboarding.link_lost');
    await after(10_000);
    expect([moves, await states()]).toEqual([[], []]);
  },
);

test('a move without a link fails because of that, and not because of the lid', async () => {
  const { ext, pullCable } = await connect();
  pullCable();
  const told = { success: false, reason: LINK_LOST_KEY };
  expect(await ext.deviceCtrlStepMove({ axis: 'x', dir: 1 })).toMatchObject(told);
});

test.each([
  ['a step', (ext: Ext) => ext.deviceCtrlStepMove({ axis: 'x', dir: 1 }), { reason: LINK_LOST_KEY }],
  ['a homing', (ext: Ext) => ext.deviceCtrlHomeAll(), { reason: LINK_LOST_KEY }],
  [
    'a cleaning',
    (ext: Ext) => ext.cleanPrintHead({ action: 'standard', head: 0 }),
    { code: 'COMMON_DEVICE_SLEEPING' },
  ],
])(
  '%s does not begin once a printer that slept is switched off and on, though the cloud kept its link',
  async (_, order, told) => {
    const { ext } = await connect({ asleep: true });
    await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Sleep'));
    ext.onConnectStatusChange(true, true);
    const orders: string[] = [];
    const listen = ({ path }: MachineRequest) => void (/control|clean/.test(path) && orders.push(path));
    machine.on('command', listen);
    onTestFinished(() => void machine.off('command', listen));
    vi.spyOn(ext.apis!, 'deviceWakeup').mockRejectedValue(new Error('timeout'));
    const ended = order(ext).catch((error) => error);
    await after(5000);
    loseWork(machine);
    ext.onConnectStatusChange(false, true);
    machine.ways.switches!.asleep = false;
    await after(10_000);
    ext.onConnectStatusChange(true, true);
    expect(await ended).toMatchObject(told);
    await after(5000);
    expect(orders).toEqual([]);
  },
);
