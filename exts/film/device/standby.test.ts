/*
 * Shows that standby looks at the printer's state again after the user confirms: a state that
 * arrives during the question decides whether `deviceSleep` is called.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { createFakePrinter } from '../fake-printer';

/**
 * Hoisted because `vi.mock` runs before ordinary constants are set.
 */
const question = vi.hoisted(() => ({ meanwhile: () => {} }));
vi.mock('@/ext-framework/core/checks/ask-user', () => ({
  async askUser() {
    question.meanwhile();
    return 'confirm';
  },
}));
afterEach(() => vi.unstubAllGlobals());

it.each([
  ['', 1],
  ['BUSY_BAKING_FILM', 0],
])(
  'a printer that reports "%s" while the user is being asked goes to sleep %i times',
  async (state, times) => {
    const deviceSleep = vi.fn();
    const { ext } = createFakePrinter({ deviceSleep });
    question.meanwhile = () => ext.updateDeviceInfo({ deviceBusyState: { busyDescription: state } });
    await ext.toggoleSleepOrWake('P_SLEEP');
    expect(deviceSleep).toHaveBeenCalledTimes(times);
  },
);
