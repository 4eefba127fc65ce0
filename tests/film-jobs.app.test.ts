/*
 * Takes two film printers in turn through printing, using the calls that the native screens make.
 * Each run queues two tasks from one design, starts, pauses and cancels the first, then cancels
 * the second and prints once more with the LAN cut. The phone and the page are shared by both
 * runs.
 */
import { expect, test } from 'vitest';
import { openDesign } from '@/sim/machines/film/test-phone';
import { startNativeScreens } from './harness/native-screens';

const { phone, errors, ask, call, lastPush, connect, machineOf } = await startNativeScreens();

const state = () => call('pm/getProcessingState');

test.each(['PV210SIM0030', 'PV230SIM0031'])('the native screens print on %s', async (sn) => {
  await connect(sn);
  await expect.poll(() => call('deviceInfo')).toMatchObject({ snCode: sn, curStatus: 'P_IDLE' });

  const settings = { frameWidth: 356, frameHeight: 460, whiteInkLayer: 'fill' };
  const { path, id } = await openDesign(phone, settings);
  await call('pm/generateGcodeFromVyx', { vyxPath: path, canvasId: id, isWalkBorder: false });
  const first = (await call('pv/startRipProcessForKws', {})) as { taskId: string };
  // The first task stays in front, so this one reports WAIT_PRINT; once the first is cancelled, it
  // moves up to WAIT_START.
  const second = (await call('pv/startRipProcessForKws', { reuseExistingZip: true })) as { taskId: string };
  expect([first, second]).toMatchObject([{ status: 'WAIT_START' }, { status: 'WAIT_PRINT' }]);
  await call('pm/startProcess', {});
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId: first.taskId });
  await call('pm/pauseProcessing', {});
  await expect.poll(state).toMatchObject({ stage: 'PAUSE_PROCESS' });
  await call('pm/cancelProcessing', { taskId: first.taskId });
  // Undefined until a pushed list names this printer, so the poll below keeps asking.
  const listed = () =>
    (lastPush('processingTaskList') as { devices: { snCode: string }[] } | undefined)?.devices.find(
      ({ snCode }) => snCode === sn,
    );
  await expect.poll(listed).toMatchObject({
    processing: [{ taskId: second.taskId, currentStatus: 'WAIT_START' }],
    history: [{ taskId: first.taskId, currentStatus: 'CANCEL_PROCESS' }],
  });
  await call('pm/cancelProcessing', { taskId: second.taskId });
  await expect.poll(() => call('pv/hasDeviceProcessingTask')).toBe(false);

  // `ask` hands back the refusal, where `call` would fail the test.
  for (const url of ['uploadGcode', 'uploadGCodeWithCheck']) {
    expect(await ask(url)).toMatchObject({ code: 'METHOD_NOT_AVAILABLE' });
  }

  // The app has not noticed yet that the LAN is dead.
  await call('pm/generateGcodeFromVyx', { vyxPath: path, canvasId: id, isWalkBorder: false });
  await call('pv/startRipProcessForKws', {});
  await call('pm/startProcess', {});
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS' });
  const printer = machineOf(sn);
  printer.setSwitches({ lan: false });
  await call('pm/cancelProcessing', {});
  // Read once, without a poll: the cancel may answer only after the printer has stopped, even with
  // its LAN off.
  expect(printer.ways.phase!()).toBe('idle');
  printer.setSwitches({ lan: true });
  expect(errors).toEqual([]);
});
