/*
 * Clicks the factory reset row with a reset that succeeds and with one that is refused, and checks
 * that just the matching message is shown.
 */
import { expect, test, vi } from 'vitest';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { upkeepRows } from './device-rows';

// The question before the reset is answered at once, so the click goes on without a dialog.
vi.mock('@/ext-framework/core/checks/ask-user', () => ({ askUser: async () => 'confirm' }));

test.each([
  ['success', async () => true],
  ['error', () => Promise.reject(new Error('refused'))],
])('a factory reset tells its outcome: %s', async (kind, resetFactory) => {
  const told: string[] = [];
  const message = { success: () => told.push('success'), error: () => told.push('error') };
  const ext = { appContext: { t: (key: string) => key }, message, resetFactory, logError() {} };
  const row = upkeepRows(ext as unknown as FennowMaxExt).find(
    ({ props }) => props.testid === 'setting-reset-factory-btn',
  )!;
  await (row.props.click as () => Promise<void>)();
  expect(told).toEqual([kind]);
});
