/*
 * Checks how the position of a step and the statuses given by the bar decide its status, icon and
 * circle.
 */
import { expect, test } from 'vitest';
import { circleStyle, statusOf, stepIcon } from './step-look';

/**
 * No icons are set, so `stepIcon` has to fall back to its own names.
 */
const look = {
  activeColor: 'active',
  activeCircleColor: 'active circle',
  finishColor: 'finish',
  finishCircleColor: 'finish circle',
  errorColor: 'error',
  errorCircleColor: 'error circle',
};

// In the last row the step is both current and failed: `stepIcon` tests the error first,
// `circleStyle` tests "process" first. So it gets the "close" icon on the active circle.
test.each([
  { index: 0, error: false, name: 'checkmark', background: 'finish circle' },
  { index: 1, error: false, name: undefined, background: 'active circle' },
  { index: 0, error: true, name: 'close', background: 'error circle' },
  { index: 1, error: true, name: 'close', background: 'active circle' },
])('numbered step $index of a bar at 1, failed $error', ({ index, error, name, background }) => {
  // `error` comes after the spread because `statusOf` returns an `error` of its own, which would
  // otherwise win.
  const step = { type: 'number', ...statusOf(index, { active: 1 }), error, look };
  expect(stepIcon(step).name).toBe(name);
  expect(circleStyle(step)?.background).toBe(background);
});

test('the bar says how its current and its passed steps show', () => {
  const progress = { active: 1, processStatus: 'error', finishStatus: 'waiting' } as const;
  expect([0, 1, 2].map((index) => statusOf(index, progress))).toEqual([
    { status: 'waiting', error: false },
    { status: 'process', error: true },
    { status: 'waiting', error: false },
  ]);
});
