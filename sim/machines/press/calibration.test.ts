import { expect, test, vi } from 'vitest';
import { startPresses } from './test-press';

const { connect } = await startPresses();

test('a confirmation does not move the press if the calibration was ended after a restart of the app', async () => {
  const { ext: former, machine, startApp } = await connect();
  await former.startVacuumCalibration('manual');
  await former.setVacuumCalibrationDistance(3);
  const { ext } = await startApp();
  await ext.cancelVacuumCalibration();
  await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('P_IDLE'));
  await expect(ext.confirmVacuumCalibration()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(machine.ways.status!()).toEqual({ workStatus: 'P_IDLE' });
});
