import { expect, test, vi } from 'vitest';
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
  ext.connector = { isCloudConnected: true, isLocalConnected } as never;
  ext.connected = currentStatus !== 'DISCONNECT';
  ext.deviceInfo = { currentStatus };
  const start = vi.spyOn(ext.firmware.run, 'start');
  await expect(ext.startFirmwareUpdate()).rejects.toMatchObject({ code });
  expect(start).not.toHaveBeenCalled();
});

test('the purifier is no part of what native screens are offered', async () => {
  const ext = createFakeLaser();
  const files = ['kws-sablo-max-firmware', 'vyx-bigPurifier-firmware'].map((id) => ({ id, fileSize: 1 }));
  const found = { shouldUpdate: true, files, changeLog: files } as unknown as FirmwareCheckResult;
  const check = vi.spyOn(ext.firmware, 'checkHasUpdate').mockResolvedValue(found);
  expect((await ext.checkFirmwareHasUpdate())?.files).toMatchObject([{ id: files[0]!.id, checked: true }]);
  check.mockResolvedValue(null);
  expect(await ext.checkFirmwareHasUpdate()).toBeNull();
});
