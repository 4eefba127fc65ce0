/*
 * Checks which heads planHeadProtect wakes and puts to sleep, and how long it says that takes.
 * Each row gives the printer, the print and the states of both heads, then the expected wake and
 * sleep lists, or undefined for no plan.
 */
import { expect, test } from 'vitest';
import { UvSku } from '../model/hardware';
import { planHeadProtect } from './plan-head-protect';

const head = (ink_road: number, work_state: number) => ({ ink_road, work_state, exit_state: true });
const [awake, asleep] = [1, 2];
/**
 * The rows with 100 and 101 seconds show that a print must last longer than the limit, not just as
 * long.
 */
const limit = 100;

test.each([
  // One UV job on one of two UV heads.
  ['the other head would not dry out', UvSku.DOUBLE_UV, 'UV_PRINT', 1, [asleep, awake], limit, undefined],
  ['the other head would dry out', UvSku.DOUBLE_UV, 'UV_PRINT', 1, [asleep, awake], 101, [[1], [2]]],
  ['both heads print', UvSku.DOUBLE_UV, 'UV_PRINT', 0, [asleep, asleep], 101, undefined],
  // A UV head beside one for garments.
  ['the garment head always sleeps', UvSku.DOUBLE_UV_DTG, 'UV_PRINT', 1, [asleep, awake], 0, [[], [2]]],
  ['a short garment job', UvSku.DOUBLE_UV_DTG, 'DTG_PRINT', 2, [awake, asleep], 1, [[2], []]],
  ['a long garment job', UvSku.DOUBLE_UV_DTG, 'DTG_PRINT', 2, [awake, asleep], 101, [[2], [1]]],
  ['all is well', UvSku.SINGLE_UV, 'UV_PRINT', 0, [awake, awake], 101, undefined],
] as const)('%s', (_, sku, mode, headType, [first, second], estimatedSeconds, lists) => {
  const print = { mode, sku, headType, estimatedSeconds, thresholdSeconds: limit };
  const plan = planHeadProtect([head(1, first), head(2, second)], print);
  expect(plan && [plan.wake, plan.sleep]).toEqual(lists);
  // Each switch counts 180 seconds, so waking head 2 and putting head 1 to sleep makes 360.
  if (plan) expect(plan.etaSec).toBe(180 * (plan.wake.length + plan.sleep.length));
});
