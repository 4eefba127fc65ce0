/*
 * Runs the firmware dialog in a real page, with the real firmware service on a fake extension.
 * Each wizard test opens the dialog through `openWizard`, taps buttons by their text, and then
 * looks at the flags of the service and at the toasts. Downloading, uploading and sleeping are
 * replaced, so an update runs without a machine and stops at the upload until the test rejects it.
 * Tests have to leave their dialog closed or closing, because the cleanup waits until no dialog
 * footer is left on the page. The last test needs no dialog and checks only the choice of language
 * for release notes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { holdTapClock } from '@/ui/foundation/tap-clock-for-test';
import type { ChangeLogEntry, FirmwareCheckResult, FirmwareFile } from '../../contract/firmware';
import type { MachineState } from '../../contract/machine-state';
import { createFakeExt } from '../../core/fake-ext';
import { extUi } from '../../widgets/ext-ui';
import { find, findAll, preparePage, texts } from '../../widgets/page-for-test';
import { AccessoryFirmwareId } from '../accessory-firmware';
import { FirmwareService } from '../firmware-service';
import { releaseNotes } from './use-firmware-wizard';

let leavePage: () => void;
beforeEach(() => {
  leavePage = preparePage();
});
afterEach(async () => {
  // A dialog that still fades out would be found by the next test.
  await vi.waitFor(() => expect(findAll('.popup-footer')).toEqual([]));
  leavePage();
});

/**
 * A promise that can only fail, and only when the test calls `reject`. The executor runs at once,
 * so the empty function is already replaced when `reject` is returned.
 */
function pending<T>() {
  let reject: (reason: Error) => void = () => {};
  const promise = new Promise<T>((_, fail) => {
    reject = fail;
  });
  return { promise, reject };
}

/** A machine whose upload ends when the test says so. */
function openWizard(
  offer: Partial<FirmwareCheckResult> = {},
  currentStatus?: MachineState,
  isDeviceFirmwareUpgrading = async () => false,
) {
  // Never resolves, so an update started by a tap stays at its upload step.
  const upload = pending<true>();
  const showOvdToast = vi.fn();
  const ext = createFakeExt({
    parts: {
      firmware: (owner) => new FirmwareService(owner),
      accessoryControl: () => ({ isDeviceFirmwareUpgrading }) as never,
    },
  });
  Object.assign(ext.ui, { showOvdToast });
  ext.deviceInfo = { connected: true, version: '1.0.0', currentStatus };
  const firmware = ext.firmware!;
  // Replaced before the dialog opens, so that it already finds this offer. `sleep` resolves
  // immediately, so waits in the service take no time. Fields in `offer` win over the defaults
  // before them: `{ forceUpdate: true }` still offers version 2.0.0 to a machine that has 1.0.0.
  Object.assign(firmware, {
    clock: { now: () => 0, sleep: async () => undefined },
    download: vi.fn(async () => [{}]),
    upload: () => upload.promise,
    checkFirmwareVersion: async () => true,
    checkResult: { shouldUpdate: true, latestVersion: '2.0.0', changeLog: [], files: [], ...offer },
  });
  extUi.showNewFirmwareDialog(ext);
  return { ext, firmware, upload, showOvdToast };
}

/**
 * Waits for a button with exactly this text. The rejected promise makes `waitFor` try again, and
 * its message names the button if it never appears.
 */
const button = (text: string) =>
  vi.waitFor(() => {
    const found = [...document.querySelectorAll('button')].find((one) => one.textContent?.trim() === text);
    return found ?? Promise.reject(new Error(`no button ${text}`));
  });

// The first case sets both flags and still expects a cancel button, so a too old app counts before
// a forced update. Buttons are listed in page order, with the secondary one first.
test.each([
  {
    offer: { appVersionLow: true, forceUpdate: true },
    buttons: ['device.firmware.cancel', 'setting.download_update'],
  },
  { offer: { forceUpdate: true }, buttons: ['device.firmware.update_now'] },
  { offer: {}, buttons: ['device.firmware.cancel', 'device.firmware.update_now'] },
])('an offer with $offer lets the user choose $buttons', async ({ offer, buttons }) => {
  const { firmware } = openWizard(offer);
  await vi.waitFor(() => expect(texts('.popup-footer button')).toEqual(buttons));
  // A tap beside the dialog postpones the update, and the dialog can be opened again.
  find('.ovd-overlay').click();
  // In this case the dialog is closed by its cancel button, not by the tap beside it.
  if (offer.appVersionLow) (await button('device.firmware.cancel')).click();
  await vi.waitFor(() => expect(firmware.didLoadFirmwareDialog).toBe(false));
});

test('an offer of new firmware closes with its page', async () => {
  const { firmware } = openWizard();
  await button('device.firmware.update_now');
  dispatchEvent(new PopStateEvent('popstate'));
  await vi.waitFor(() => expect(firmware.didLoadFirmwareDialog).toBe(false));
});

// `found` has three meanings: null for an answer without new firmware, an object for an offer, and
// undefined, where the case leaves it out, for a request that fails.
test.each([
  { told: 'nothing', found: null, toasts: ['device.firmware.latest_firmware'] },
  { told: 'an update', found: { shouldUpdate: true, latestVersion: '2.0.0' }, starts: 1 },
  { told: 'no answer', toasts: ['setting.check_update_fail'] },
])(
  '"update now" looks for firmware again when the last connection has found none: $told',
  async ({ found, starts = 0, toasts = [] }) => {
    const { ext, firmware, showOvdToast } = openWizard();
    // Only the call counts here, so no update really runs.
    const start = vi.spyOn(firmware.run, 'start').mockResolvedValue();
    // Cleared after the dialog has opened, so the tap on "update now" has no result to use and
    // must ask again.
    firmware.checkResult = null;
    ext.initDeviceInfo = async () => ({});
    firmware.checkHasUpdate = async () => {
      if (found === undefined) throw new Error('offline');
      firmware.checkResult = found as FirmwareCheckResult | null;
      return firmware.checkResult;
    };
    (await button('device.firmware.update_now')).click();
    // Each case ends in exactly one start or one toast. "An update" gives 1 + 0, the two others 0
    // + 1.
    await vi.waitFor(() => expect(start.mock.calls.length + showOvdToast.mock.calls.length).toBe(1));
    expect(showOvdToast.mock.calls.map(([{ message }]) => message)).toEqual(toasts);
    // The dialog closes only if the answer was that there is nothing new. After a failed request
    // it stays open, so the user can try again or cancel.
    expect([start.mock.calls.length, firmware.didLoadFirmwareDialog]).toEqual([starts, found !== null]);
    if (found !== null) (await button('device.firmware.cancel')).click();
  },
);

test('a hidden update that fails is reported with the name of its machine, also after a double tap', async () => {
  const taps = holdTapClock();
  const { ext, firmware, upload, showOvdToast } = openWizard();
  ext.updateDeviceInfo({ name: 'Mine' });
  const update = await button('device.firmware.update_now');
  update.click();
  update.click();
  const hide = await button('t7k_app.hide');
  // The second tap of a double tap on "update now" hits this button, which has just appeared there.
  hide.click();
  // The tap clock is still held, so the tap on "hide" had no effect. After the clock is read, the
  // same tap works.
  expect(firmware.isShowFirmwareUpdate).toBe(true);
  await taps.read();
  hide.click();
  expect(firmware.isShowFirmwareUpdate).toBe(false);
  // Hiding closes only the view, and the update goes on.
  expect(firmware.isUpdatingFirmware).toBe(true);
  // The rejection has to wait for this step. Before it, nobody may be listening to the upload's
  // promise, and the failure would count as unhandled.
  await vi.waitFor(() => expect(firmware.run.status.step).toBe('upload'));
  upload.reject(new Error('refused'));
  await vi.waitFor(() => expect(firmware.didLoadFirmwareDialog).toBe(false));
  // Compares the whole list of calls, so a second update from the double tap would show up as a
  // second toast.
  expect(showOvdToast.mock.calls).toEqual([[{ icon: 'error', message: 'Mine: device.firmware.failed' }]]);
});

test.each([
  [{ deviceInfo: { connected: false } }, 'device.firmware.empty_ext'],
  [{ deviceInfo: { currentStatus: 'UPGRADE' } }, 'device.firmware.busy_tips'],
  [{ connector: { isCloudConnected: true } }, 't7k_app.available_processing_equipment'],
])('with %j no update begins', async (state, message) => {
  const { ext, firmware, showOvdToast } = openWizard();
  // Changed only after the dialog has opened, so what is tested is the check at the tap and not
  // the one at opening.
  Object.assign(ext, state);
  (await button('device.firmware.update_now')).click();
  await vi.waitFor(() => expect(showOvdToast.mock.lastCall).toMatchObject([{ message }]));
  expect(firmware.download).not.toHaveBeenCalled();
  (await button('device.firmware.cancel')).click();
});

// In the second case the status says nothing, but the first question is answered with true and
// later ones with false, which reads as an installation that then ends.
test.each([
  ['reports', 'UPGRADE', vi.fn(async () => false)],
  ['only tells when it is asked', 'IDLE', vi.fn(async () => false).mockResolvedValueOnce(true)],
] as const)(
  'an installation that the machine %s, for a page that the phone has ended, is followed to the end',
  async (_, status, ask) => {
    const { firmware } = openWizard({}, status, ask);
    // No update was started here, so the "done" button can only come from following the
    // installation that was already running.
    (await button('device.firmware.done')).click();
    expect(firmware.download).not.toHaveBeenCalled();
  },
);

test('an installation for accessories is not followed, as nobody could tell how it has ended', async () => {
  const files = [{ id: AccessoryFirmwareId.BigPurifier, checked: true }] as FirmwareFile[];
  openWizard({ files }, 'UPGRADE');
  // The status is the same as in the test before, but the checked accessory file makes the dialog
  // show the ordinary offer.
  await vi.waitFor(() => expect(texts('.popup-footer button')).toContain('device.firmware.update_now'));
  (await button('device.firmware.cancel')).click();
});

// "zh-CN" uses the "zh" text. An empty text or a language without notes falls back to English,
// entry by entry, and a blank line separates the entries.
test('release notes are in the user’s language where there are some', () => {
  const notes = [
    { en: 'One', zh: '一' },
    { en: 'Two', zh: '' },
  ] as ChangeLogEntry[];
  expect(releaseNotes(notes, 'zh-CN')).toBe('一\n\nTwo');
  expect(releaseNotes(notes, 'fr')).toBe('One\n\nTwo');
});
