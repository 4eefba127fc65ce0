/*
 * Checks when a laser refuses a firmware update, which files it offers and when an upload may
 * begin. The tests enter through the laser's own methods or its firmware service, and set the
 * state, the connection and the machine's answers on a fake laser beforehand. Spies show that
 * nothing was started too early.
 */
import { expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import type { ReportedState } from '@/ext-framework/contract/machine-state';
import { createFakeLaser, useFakePage } from '../fake-laser';

useFakePage();

test.each<[ReportedState, string, isLocalConnected?: boolean]>([
  ['DISCONNECT', 'COMMON_DISCONNECTED'],
  ['START_PROCESS', 'COMMON_BUSY'],
  ['UPGRADE', 'COMMON_FIRMWARE_UPGRADING'],
  ['IDLE', 'COMMON_CLOUD_ONLY', false],
])('in the state %s an update is refused as %s', async (currentStatus, code, isLocalConnected = true) => {
  const ext = createFakeLaser();
  // Rows without a third value count as locally connected, so only the IDLE row can fail for its
  // connection.
  ext.connector = { isCloudConnected: true, isLocalConnected } as never;
  ext.connected = currentStatus !== 'DISCONNECT';
  ext.deviceInfo = { currentStatus };
  // startLaserUpdate doesn't wait for the run it starts, so the rejection alone wouldn't show that
  // none had begun.
  const start = vi.spyOn(ext.firmware.run, 'start');
  await expect(ext.startFirmwareUpdate()).rejects.toMatchObject({ code });
  expect(start).not.toHaveBeenCalled();
});

test('the purifier is no part of what native screens are offered', async () => {
  const ext = createFakeLaser();
  const files = ['kws-sablo-max-firmware', 'vyx-bigPurifier-firmware'].map((id) => ({ id, fileSize: 1 }));
  const found = { shouldUpdate: true, files, changeLog: files } as unknown as FirmwareCheckResult;
  const check = vi.spyOn(ext.firmware, 'checkHasUpdate').mockResolvedValue(found);
  // Arrays must also match in length here, so a purifier left in the list would fail the test.
  expect((await ext.checkFirmwareHasUpdate())?.files).toMatchObject([{ id: files[0]!.id, checked: true }]);
  check.mockResolvedValue(null);
  expect(await ext.checkFirmwareHasUpdate()).toBeNull();
});

test('an update begins only when the head has focused for another phone', async () => {
  // Ends the upload at its first request, as no machine is there to go on with.
  const begin = vi.fn(async () => {
    ext.updateDeviceInfo({ connected: false });
    throw new Error('far enough');
  });
  const ext = createFakeLaser(undefined, { apis: { updateFirmwareHandshake: begin } });
  ext.connected = true;
  ext.deviceInfo = { currentStatus: 'AUTOFOCUS' };
  const file = { id: '', name: 'fw.img', url: '', fileSize: 1, blob: new Blob() };
  // The expectation is attached before the pause, so that an early rejection is not left
  // unhandled.
  const ended = expect(ext.firmware.uploadMainFirmware(file as never, 0, 1, () => undefined)).rejects.toThrow(
    'far enough',
  );
  await sleep(50);
  expect(begin).not.toHaveBeenCalled();
  // The wait in assertNoJob reads the state from deviceInfo, so IDLE has to be there when the
  // update is told.
  ext.updateDeviceInfo({ currentStatus: 'IDLE' });
  ext.emitDeviceInfoUpdate();
  await ended;
});
