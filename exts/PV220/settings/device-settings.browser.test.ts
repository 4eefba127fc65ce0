/*
 * Mounts the settings page on a fake printer and reads its rows back as pairs of title and value.
 * A single test leads the printer through several states, from idle over paused to disconnected,
 * and waits after each until the page has caught up. All steps share one mounted page, so their
 * order counts.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { findAll, preparePage } from '@/ext-framework/widgets/page-for-test';
import { mountForTest } from '@/ui/mount-for-test';
import { createFakeUvPrinter } from '../fake-printer';
import { uvMessages } from '../messages/uv-messages';
import type { InkTank } from '../uv-info';
import DeviceSettings from './DeviceSettings.vue';

const texts = uvMessages.en as Record<string, string>;
afterEach(() => vi.unstubAllGlobals());

/** What the page shows, by the titles of its rows. */
const shown = () =>
  Object.fromEntries(
    findAll('.ovd-form-label-cell').map((row) => {
      // A head's temperature is part of its title. A head at 30 °C is therefore found under
      // 'Printhead 2(30°C)', and expecting that key also checks the reading.
      const [title, value] = ['.ovd-cell__title', '.label-value'].map((part) =>
        row.querySelector(part)?.textContent.trim(),
      );
      return [title, value];
    }),
  );

/**
 * Makes one tank per letter. The keys of changes are places in the string, so in 'CMYKVW' 0 is
 * cyan and 5 is white, and a change overrides the defaults.
 */
const tanks = (colors: string, changes: Record<number, InkTank> = {}) =>
  [...colors].map((color, at): InkTank => ({ exist: true, color, inkType: 'U', ...changes[at] }));

test('the page follows the printer, and says nothing of one out of reach', async () => {
  const setConfigs = vi.fn(() => ({}));
  const { ext } = createFakeUvPrinter({ setConfigs });
  // Extensions bring a translator of their own.
  const leavePage = preparePage(texts);
  // The translator answers an unknown key with the key itself. That is why the last state expects
  // 'device.status.not_connected' and not an English text.
  Object.assign(ext.appContext, {
    t: (key: string) => texts[key] ?? key,
    info: () => ({}),
    isDeviceBind: () => false,
    updateDeviceInfo: async () => undefined,
  });
  const set = vi.spyOn(ext.storage, 'set');
  const checkUpdateFirmware = vi.fn(async () => undefined);
  const page = mountForTest(DeviceSettings, { ext, checkUpdateFirmware, showFirmwareRedDot: false });
  page.container.querySelector<HTMLElement>('.setting-item')!.click();
  await vi.waitFor(() => expect(shown()).toMatchObject({ 'Device status': 'Idle', 'Waste ink tank': '--' }));

  // The tanks try one rule each. Cyan is absent, and magenta is low by its level alone. Yellow is
  // insufficient by level 1 although 400 of 500 ml remain. Black has level 3 like magenta, but its
  // 80 % keeps it off the list. White has no level and is low with 50 of 500 ml, which is 10 %.
  ext.updateDeviceInfo({
    sku: 2,
    currentDeviceMode: 'WorkPause',
    temp: 24,
    // A sensor that is not read yet.
    humity: null as never,
    inkRoad1: tanks('CMYKVW', {
      0: { exist: false },
      1: { level: 3 },
      2: { level: 1, remain_ml: 400, full_ml: 500 },
      3: { level: 3, remain_ml: 400, full_ml: 500 },
      5: { remain_ml: 50, full_ml: 500 },
    }),
    inkRoad2: tanks('HRS?D'),
    moisturizing: [
      { exist: true, level: 1 },
      { exist: true, level: 2 },
    ],
    waste: { exist: true, level: 2 },
    filter: false,
    printerHeadParam: [
      { ink_road: 2, exit_state: true, work_state: 2, temp: 30 },
      { ink_road: 1, exit_state: false, temp: -999 },
    ],
  });
  // The heads were sent in reverse order, so this also shows that they are matched by ink_road.
  // The -999 of head 1 leaves no reading in its title, and the '?' among the second head's colors
  // does no harm to 'Normal'.
  await vi.waitFor(() =>
    expect(shown()).toMatchObject({
      'Device status': 'Paused',
      'Printhead 1': 'Not installed',
      'Printhead 2(30°C)': 'Sleep',
      Humidity: '--',
      'Ink · Print head 1': 'Missing: Cyan\nLow: Magenta, White\nInsufficient: Yellow',
      'Ink · Print head 2': 'Normal',
      'Moisturizer · Print head 1': 'Insufficient',
      'Moisturizer · Print head 2': 'Missing',
      'Waste ink tank': 'Full',
      'Purifier filter': 'Not installed',
    }),
  );

  // The second radio is °F, and 30 × 1.8 + 32 gives 86. The choice has to reach both the storage
  // and the printer.
  findAll('.ovd-radio')[1]!.click();
  await vi.waitFor(() => expect(shown()).toMatchObject({ 'Printhead 2(86°F)': 'Sleep' }));
  expect(set).toHaveBeenCalledWith('tempUnit', 'F');
  expect(setConfigs).toHaveBeenCalledWith({ data: { tempUnit: 'F' } });

  // With sku 0 there is no second head, so its rows show '--' and not a fault. A temperature of
  // null counts as no reading, just like -999.
  ext.updateDeviceInfo({ sku: 0, printerHeadParam: [{ ink_road: 1, work_state: 1, temp: null as never }] });
  await vi.waitFor(() =>
    expect(shown()).toMatchObject({
      'Printhead 1': 'Working',
      'Printhead 2': '--',
      'Ink · Print head 2': '--',
      'Moisturizer · Print head 2': '--',
    }),
  );
  // A head that could neither wake up nor fall asleep dries.
  ext.updateDeviceInfo({ printerHeadParam: [{ ink_road: 1, work_state: 0 }] });
  await vi.waitFor(() => expect(shown()).toMatchObject({ 'Printhead 1': 'Error' }));

  ext.onConnectStatusChange(false, false);
  await vi.waitFor(() =>
    expect(shown()).toMatchObject({
      'Device status': 'device.status.not_connected',
      'Printhead 1': '--',
      'Ink · Print head 1': '--',
      'Waste ink tank': '--',
    }),
  );
  const button = findAll('[data-testid="setting-update-firmware-btn"]')[0]!;
  button.click();
  // Taps are taken after a pause.
  await new Promise((resolve) => setTimeout(resolve, 500));
  // Checked right after the tap, this would pass even if the update were about to start. Only
  // after the pause does it show that a disconnected printer gets none.
  expect(checkUpdateFirmware).not.toHaveBeenCalled();
  page.unmount();
  leavePage();
});
