/*
 * Tests the factory reset and the flame alarm switch by calling the handlers of the built rows,
 * with askUser replaced and askForThisJob left real.
 */
import { expect, test, vi } from 'vitest';
import { reactive } from 'vue';
import type { Question } from '@/ext-framework/core/checks/ask-user';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { safetyRows, upkeepRows } from './device-rows';

/**
 * Hoisted because vi.mock runs before the imports. Each alarm case puts its own action here, to
 * happen while the question is open.
 */
const question = vi.hoisted(() => ({ meanwhile: () => {} }));
vi.mock('@/ext-framework/core/checks/ask-user', () => ({
  async askUser(_: unknown, { signal }: Question) {
    question.meanwhile();
    // Answers like a user who agrees, unless the question was aborted in the meantime.
    return signal!.aborted ? undefined : 'confirm';
  },
}));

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

// A job that begins while the question is open makes the answer void; one that ends does not. In
// the last case the value goes from true to false to true in one synchronous run, so comparing
// only start and end would miss the new job.
test.each([
  { when: 'before a job', states: [], isOff: true },
  { when: 'before a job that begins meanwhile', states: [true], isOff: false },
  { when: 'in a job that only ends', states: [false], isBusy: true, isOff: true },
  { when: 'in a job behind which the next one begins', states: [false, true], isBusy: true, isOff: false },
])('the flame alarm goes off for the job that the user was asked for: $when', async (row) => {
  const setAlarm = vi.fn(async () => {});
  // Reactive, so that changes of isInProcessing can be watched.
  const ext = reactive({
    isInProcessing: row.isBusy ?? false,
    deviceInfo: { flameLevelHLSelect: 1 },
    appContext: { t: (key: string) => key },
    flames: { setAlarm },
  });
  question.meanwhile = () => {
    for (const isBusy of row.states) ext.isInProcessing = isBusy;
  };
  const [flameAlarm] = safetyRows(ext as unknown as FennowMaxExt);
  await (flameAlarm!.props.change as (isOn: boolean) => Promise<void>)(false);
  expect(setAlarm).toHaveBeenCalledTimes(Number(row.isOff));
});
