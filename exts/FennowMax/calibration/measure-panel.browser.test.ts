/*
 * Types a height with a decimal comma into the panel shown after a failed measurement, and expects
 * the flow to receive the number 2.5 rather than the text.
 */
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { mountForTest } from '@/ui/mount-for-test';
import MeasurePanel from './MeasurePanel.vue';

test('a height with a comma is taken as it was typed', async () => {
  const heights: unknown[] = [];
  const flow = {
    state: { measure: { status: 'fail' } },
    validateManualMeasure: (height: unknown) => typeof height === 'number',
    submitManualMeasure: (height: unknown) => heights.push(height),
  };
  const { container, find, unmount } = mountForTest(MeasurePanel, { flow });
  await userEvent.type(find('input')!, '2,5');
  // The last button of the panel is the one that submits.
  [...container.querySelectorAll('button')].at(-1)!.click();
  expect(heights).toEqual([2.5]);
  unmount();
});
