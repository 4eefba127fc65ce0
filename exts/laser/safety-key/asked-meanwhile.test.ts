/*
 * Plays a user whose laser changes state while the question is open, and counts the settings sent:
 * `setMDModeCore` has to check again after the answer, because the check in `setMDMode` ran before
 * it.
 */
import { expect, test, vi } from 'vitest';
import { SabloMaxExt } from '../device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '../fake-laser';

/**
 * Hoisted, since the mock's factory runs before ordinary constants exist.
 */
const question = vi.hoisted(() => ({ meanwhile: () => {} }));
vi.mock('./ask-to-enable', () => ({
  async askToEnableSafetyKey() {
    question.meanwhile();
    return true;
  },
}));
useFakePage();

test.each([
  ['IDLE', 1],
  ['START_PROCESS', 0],
] as const)(
  'a laser that is at %s when its user has answered gets the mode %i times',
  async (currentStatus, times) => {
    const setConfigs = vi.fn(async () => ({}));
    const ext = createFakeLaser(SabloMaxExt, {
      apis: { setConfigs, mdStartPrint() {}, machineLock: async () => ({}) },
    });
    question.meanwhile = () => ext.updateDeviceInfo({ currentStatus });
    await ext.md.setMDMode(true).catch(() => undefined);
    expect(setConfigs).toHaveBeenCalledTimes(times);
  },
);
