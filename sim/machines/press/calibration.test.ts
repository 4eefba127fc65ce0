/*
 * Checks that cancelling the calibration of a press holds when the app was restarted in between,
 * and when the press confirms the cancel without obeying.
 */
import { expect, test, vi } from 'vitest';
import { startFastClock } from '../fast-clock';
import { startPresses } from './test-press';

const { connect } = await startPresses();

test('a confirmation does not move the press if the calibration was ended after a restart of the app', async () => {
  const { ext: former, machine, startApp } = await connect();
  await former.startVacuumCalibration('manual');
  await former.setVacuumCalibrationDistance(3);
  // The second app meets a calibration that it did not start itself, with a distance already set
  // by the first.
  const { ext } = await startApp();
  await ext.cancelVacuumCalibration();
  await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('P_IDLE'));
  await expect(ext.confirmVacuumCalibration()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(machine.ways.status!()).toEqual({ workStatus: 'P_IDLE' });
});

test('a cancel that the press confirms and ignores is sent again, and the user is told if that does not help', async () => {
  startFastClock();
  const { ext, machine } = await connect();
  const said = vi.spyOn(ext, 'showMessage');
  const { new: calls } = machine.ways.calls!;
  const path = 'POST /device/vacuum-distance-calibration';
  // The real handler is kept to be put back later, since the last cancel has to reach the press
  // again.
  const { [path]: carryOut } = calls!;
  await ext.startVacuumCalibration('manual');
  const ignored = vi.fn(() => ({}));
  calls![path] = ignored;
  await ext.cancelVacuumCalibration();
  await vi.waitFor(() => expect(said.mock.lastCall?.[0].key).toBe('device.common.not_stopped'));
  // The two calls are the cancel and its one repetition, after which the user is told.
  expect(ignored).toHaveBeenCalledTimes(2);
  calls![path] = carryOut!;
  await ext.cancelVacuumCalibration();
  await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('P_IDLE'));
});
