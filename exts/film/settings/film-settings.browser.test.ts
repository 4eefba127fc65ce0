/*
 * Mounts the settings page with a fake calibrated printer and checks what it shows and what its
 * buttons let through. One helper builds the printer, adds the firmware and app parts, and returns
 * the mocks for inspection. Each test opens a section by its index, waits for the content to
 * render and unmounts the page at its end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { find, preparePage, texts } from '@/ext-framework/widgets/page-for-test';
import { mountForTest } from '@/ui/mount-for-test';
import { createCalibratedPrinter } from '../calibration/fake-calibration';
import DeviceSettings from './DeviceSettings.vue';

let leavePage: () => void;
beforeEach(() => {
  leavePage = preparePage();
});
afterEach(() => leavePage());

function openSettings() {
  const { ext } = createCalibratedPrinter();
  const checkUpdateFirmware = vi.fn(async () => undefined);
  const firmware = { isUpdatingFirmware: false };
  // Answers false, so a press on the update button has to stop before checkUpdateFirmware.
  const isCanUpgradeFirmware = vi.fn(() => false);
  Object.assign(ext, { firmware, isCanUpgradeFirmware });
  Object.assign(ext.appContext, {
    info: () => ({}),
    isDeviceBind: () => false,
    updateDeviceInfo: async () => undefined,
  });
  const page = mountForTest(DeviceSettings, { ext, checkUpdateFirmware, showFirmwareRedDot: false });
  const open = (section: number) =>
    page.container.querySelectorAll<HTMLElement>('.setting-item')[section]!.click();
  return { ext, isCanUpgradeFirmware, checkUpdateFirmware, page, open };
}

test('shows the settings that the printer has reported, and follows them', async () => {
  const { ext, open, page } = openSettings();
  open(0);
  await vi.waitFor(() => expect(texts('.text-content-text')).toEqual(['--(C:-- ｜ W:--)']));
  expect(texts('.label-tips')).toContain('device.common.not_configured');
  // Replaced after mounting, to prove that the rows are computed again and not just read once.
  ext.deviceInfo = { printHead: 'I3200', colorHeadSN: 'C1', whiteHeadSN: 'W1', ip: '192.168.1.9' };
  await vi.waitFor(() => expect(texts('.text-content-text')).toEqual(['I3200(C:C1 ｜ W:W1)']));
  expect(texts('.label-tips')).toContain('192.168.1.9');
  page.unmount();
});

test('looks for firmware and calibrates only when the printer allows it', async () => {
  const { ext, open, page, isCanUpgradeFirmware, checkUpdateFirmware } = openSettings();
  open(0);
  const press = async (id: string) => {
    await vi.waitFor(() => expect(find(`[data-testid="${id}"]`)).not.toBeNull());
    find(`[data-testid="${id}"]`).click();
  };
  await press('setting-update-firmware-btn');
  await vi.waitFor(() => expect(isCanUpgradeFirmware).toHaveBeenCalled());
  // Checked only after the permission was asked for. Before that, a missing call would prove
  // nothing.
  expect(checkUpdateFirmware).not.toHaveBeenCalled();
  find('.setting-header button').click();
  await vi.waitFor(() => expect(find('.setting-item')).not.toBeNull());
  open(1);
  // The click handler looks this method up at the press, so replacing it on the open page still
  // works.
  ext.isDeviceAvailable = vi.fn(() => false);
  await press('setting-calibrate-btn');
  await vi.waitFor(() => expect(ext.isDeviceAvailable).toHaveBeenCalledWith({ action: 'calibration' }));
  expect(ext.reactiveData.calibrationModalVisible).toBeFalsy();
  page.unmount();
});
