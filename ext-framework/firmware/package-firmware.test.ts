/*
 * Drives a package update against a fake machine on vitest's fake clock, so waits of minutes pass
 * at once. The tests change the machine's state and installing flag while an update runs, and the
 * polling of `PackageFirmware` picks the change up. Two of them go through `run.start()` and judge
 * the final step; the last calls `uploadMainFirmware` directly and judges when it settles.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeExt } from '../core/fake-ext';
import { PackageFirmware, type StateListener } from './package-firmware';
import { standardWay, type UpdateWay } from './update-ways';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

class TestFirmware extends PackageFirmware {
  isInstalling = false;
  state = 'Idle';
  /**
   * The arrow reads the field on each call, so a test can flip it in the middle of an upload.
   */
  override way: UpdateWay = { ...standardWay, settleMs: 5000, isInstalling: () => this.isInstalling };
  protected override readonly upgradeState = 'Upgrade';
  protected override readonly limits = { upload: 60_000, leave: 300_000, poll: 3000 };
  /**
   * Answers at once with the current state, but only while a listener is set.
   */
  protected override askForState = async () => this.listener?.(this.state);
  private listener: StateListener | null = null;
  protected override listenToStates(listener: StateListener | null): void {
    this.listener = listener;
  }
}

const done = async () => ({ code: 0 });
const refuse = () => Promise.reject({ code: 7 });

function createMachine(apis: object) {
  const file = { id: 'package', name: 'package.zip', url: '', md5: '', fileSize: 1, checked: true };
  const ext = createFakeExt({
    definition: { firmwareContentId: file.id },
    parts: {
      firmware: (owner) => new TestFirmware(owner),
      accessoryControl: () => ({ isDeviceFirmwareUpgrading: async () => false }) as never,
    },
  });
  Object.assign(ext, { apis });
  const firmware = ext.firmware as TestFirmware;
  const versionMap = { [file.id]: '1.2.3.4' };
  // With `shouldUpdate` set, the run goes straight to the download instead of checking first.
  firmware.checkResult = { shouldUpdate: true, files: [file], versionMap } as never;
  vi.spyOn(firmware, 'download').mockResolvedValue([{ ...file, blob: new Blob(['1']) }]);
  return { ext, firmware };
}

// A timeout leaves open whether the notice arrived, so the run goes on to the version check; a
// refusal ends it unless the machine is installing by then.
test.each([
  { what: 'takes all', send: done, notify: done, step: 'success' },
  {
    what: 'does not answer',
    send: done,
    notify: () => Promise.reject(new Error('timeout')),
    step: 'success',
  },
  { what: 'refuses to install', send: done, notify: refuse, step: 'failed' },
  { what: 'refuses the file', send: refuse, notify: done, step: 'failed' },
  { what: 'installs for another phone', send: refuse, notify: refuse, installs: 'already', step: 'success' },
  {
    what: 'begins to install for another phone',
    send: done,
    notify: refuse,
    installs: 'meanwhile',
    step: 'success',
  },
])('a machine that $what and then tells the new version: $step', async (row) => {
  const { notify, installs, step } = row;
  // `firmware` is declared further down, which works because this body runs only once the update
  // has started.
  const send = vi.fn(async () => {
    firmware.isInstalling = installs === 'meanwhile';
    return row.send();
  });
  const { firmware } = createMachine({ updateFirmware: send, notifyFirmwareUpgrade: notify });
  firmware.isInstalling = installs === 'already';
  // The new version is reported in all rows, so a failed step can only stem from the upload.
  vi.spyOn(firmware, 'checkFirmwareVersion').mockResolvedValue(true);
  const ended = firmware.run.start();
  // The clock has to move before `ended` is awaited, or the sleeps inside the run would never
  // finish.
  await vi.runAllTimersAsync();
  await ended;
  expect(firmware.run.status.step).toBe(step);
  expect(send).toHaveBeenCalledTimes(installs === 'already' ? 0 : 1);
});

test('a machine that comes back still installing is waited for, though the cloud tells its new version', async () => {
  const { ext, firmware } = createMachine({ updateFirmware: done, notifyFirmwareUpgrade: done });
  Object.assign(ext, { connected: false, deviceInfo: { snCode: 'SN' } });
  firmware.state = 'Upgrade';
  vi.spyOn(ext.appContext, 'getListedVersion').mockResolvedValueOnce('1.2.3.3').mockResolvedValue('1.2.3.4');
  vi.spyOn(firmware, 'checkFirmwareVersion').mockResolvedValue(true);
  const ended = firmware.run.start();
  // While disconnected, the polls at about 2, 5 and 8 seconds only log and don't ask for the
  // state.
  await vi.advanceTimersByTimeAsync(10_000);
  ext.connected = true;
  await vi.advanceTimersByTimeAsync(60_000);
  // About 70 seconds in, far below the 300-second limit, the step can't move on because the upload
  // settles only after the upgrade state is left.
  expect(firmware.run.status.step).toBe('upload');
  firmware.state = 'Idle';
  await vi.runAllTimersAsync();
  await ended;
  expect(firmware.run.status.step).toBe('success');
});

test('a package for what is plugged on is waited for, too, though the machine begins a moment later', async () => {
  const notify = async () => {
    // One second is shorter than `firstMachineInfoDelay` of 2000 ms. Without that delay the first
    // poll would read "Idle" and end the wait too early.
    setTimeout(() => Object.assign(firmware, { state: 'Upgrade' }), 1000);
    return done();
  };
  const { ext, firmware } = createMachine({ updateFirmware: done, notifyFirmwareUpgrade: notify });
  ext.connected = true;
  const [file] = await firmware.download({ onProgress() {} });
  const onEnd = vi.fn();
  // Not awaited, since the promise stays pending until the state changes below.
  void firmware.uploadMainFirmware({ ...file!, id: 'attachment' }, 0, 2, () => {}).then(onEnd);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(onEnd).not.toHaveBeenCalled();
  firmware.state = 'Idle';
  // The next poll, at about 11 seconds, reads "Idle" and ends the wait.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(onEnd).toHaveBeenCalled();
});
