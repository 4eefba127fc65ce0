/*
 * Follows checkFlameAlarm from a lost first answer to the toast and the question, on a faked
 * clock.
 */
import { expect, test, vi } from 'vitest';
import { createFakeLaser, useFakePage } from '../fake-laser';
import { checkFlameAlarm } from './flame-alarm';

useFakePage();

test('who connects to a laser without its flame alarm is asked, even if the first answer gets lost', async () => {
  vi.useFakeTimers();
  const getConfigs = vi
    .fn()
    .mockRejectedValueOnce(new Error('timeout'))
    .mockResolvedValue({ flameAlarm: false });
  const warning = vi.fn();
  const ext = createFakeLaser(undefined, { apis: { getConfigs }, appContext: { dialog: { warning } } });
  const tell = vi.spyOn(ext, 'emitExtMsg');
  const checked = checkFlameAlarm(ext);
  // Runs the timers and the promises between them, so that asking again takes no real time.
  // Awaiting the check first would hang on the stopped clock.
  await vi.runAllTimersAsync();
  await checked;
  expect(warning).toHaveBeenCalledOnce();
  const text = 'device.lr320.flame_alarm_still_off';
  expect(tell).toHaveBeenCalledWith('ext:native:toast', expect.objectContaining({ text }));
});
