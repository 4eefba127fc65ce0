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
  const checked = checkFlameAlarm(ext);
  await vi.runAllTimersAsync();
  await checked;
  expect(warning).toHaveBeenCalledOnce();
});
