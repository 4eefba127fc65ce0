/*
 * Checks how the printer guards its head: moves need a closed lid, and an overheated head pauses
 * the job until the user acts. Calls go through the app's native interface, while faults are set
 * by switches on the simulated printer. The tests depend on their order, because the second does
 * not connect but uses the connection that the first restores at its end.
 */
import { afterEach, expect, test } from 'vitest';
import type { SimulatedMachine } from '@/sim/machines/simulated-machine';
import { startNativeScreens } from './harness/native-screens';

const { errors, machineOf, call, pushes, connect } = await startNativeScreens();

const SN = 'PV220SIM0022';

const printer = machineOf(SN) as SimulatedMachine;
printer.times.job = 20_000;
afterEach(() => expect(errors).toEqual([]));

const turn = (switches: object) => printer.setSwitches(switches);
const info = () => call<Record<string, unknown>>('deviceInfo');
const heat = () => call('pv/getHeadTempCoolingState', { snCode: SN });

/** Connects the printer, and waits until it accepts orders. */
async function join(): Promise<void> {
  await connect(SN);
  await expect.poll(info).toMatchObject({ currentDeviceMode: 'Idle' });
}

test('the head moves only with a closed lid, and a lost link ends its move with a failure', async () => {
  await join();
  expect(await call('pv/deviceCtrlStepMove', { axis: 'x', dir: 1, distance: 50 })).toMatchObject({
    success: true,
  });
  // The head started at zero, so one step of 50 along x gives exactly this position.
  expect(await call('pv/deviceCtrlGetPosition')).toEqual({ x: 50, y: 0, z: 0 });
  turn({ lidOpen: true });
  expect(await call('pv/deviceCtrlHomeAll')).toMatchObject({
    success: false,
    reason: 'Please close the top cover before moving the printhead.',
  });
  expect(await call('pv/cleanPrintHead', { action: 'standard', head: 0 })).toMatchObject({ success: false });
  turn({ lidOpen: false });

  // Kept as a promise, so that the power can fail while the head is moving.
  const moving = call('pv/deviceCtrlHomeAll');
  await expect.poll(async () => (await info()).currentDeviceMode).toBe('Motion');
  turn({ power: false });
  expect(await moving).toMatchObject({ success: false, reason: expect.stringContaining('reset') });
  turn({ power: true });
  // Without this the next test would find no connected printer.
  await join();
});

test('a hot head pauses the job; cooling it and going on each wait for the user', async () => {
  // The job comes from the printer's side here, not from a start through the app.
  turn({ otherPhonePrints: true });
  await expect.poll(async () => (await info()).currentStatus).toBe('START_PROCESS');
  // 50 lies above the threshold of 45, so the job pauses. Cooling later ends at 40, not as soon as
  // the threshold is passed.
  turn({ headTemp: 50 });
  await expect.poll(heat).toMatchObject({
    ...{ phase: 'highTempPaused', screen: 'highTemp', hasRunningTask: true, alarmCode: 5054 },
    ...{ thresholdC: 45, targetTempC: 40 },
  });
  expect(pushes('headTempState').at(-1)).toMatchObject({ phase: 'highTempPaused' });

  // Three parts are still closed, and the refusal lists one entry for each. The switches below
  // open all three.
  expect(await call('pv/startHeadCooling', { snCode: SN })).toMatchObject({
    ok: false,
    missingParts: [expect.any(String), expect.any(String), expect.any(String)],
  });
  turn({ frontDoorOpen: true, rearDoorOpen: true, lidOpen: true });
  expect(await call('pv/startHeadCooling', { snCode: SN })).toEqual({ ok: true });
  expect(await heat()).toMatchObject({ phase: 'cooling' });
  await expect
    .poll(() => pushes('headCoolingResult').at(-1), { timeout: 30_000 })
    .toMatchObject({ reason: 'reach_target', targetTempC: 40 });

  // Cooling needed the lid open, but printing needs it closed. The refused call must leave the job
  // paused.
  expect(await call('pv/headTempContinue', { snCode: SN })).toMatchObject({
    accepted: false,
    blockedBy: 'lid',
  });
  expect(await info()).toMatchObject({ currentStatus: 'PAUSE_PROCESS' });
  // Closing the lid is enough to go on; both doors are still open.
  turn({ lidOpen: false });
  expect(await call('pv/headTempContinue', { snCode: SN })).toMatchObject({ accepted: true });
  await expect.poll(async () => (await info()).currentStatus).toBe('START_PROCESS');
  expect(await heat()).toMatchObject({ phase: 'none' });
});
