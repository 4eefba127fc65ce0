/*
 * Tests that assertWithinBed refuses designs beyond the bed, except along an axis that turns an
 * attachment. The three transforms differ in which axis, if any, is driven as U. Only the bounds
 * and the transform are read from a job, so the tests build no more than these.
 */
import { expect, test } from 'vitest';
import { Bounds } from '@/gcode/job/bounds';
import { axes } from '@/gcode/strategies/process-params';
import { fakeDefinition } from '../fake-ext';
import { assertWithinBed } from './bed-limits';

const ext = { config: fakeDefinition(), formatMsg: (key: string) => key };
const plane = axes(['X'], ['Y']);
/**
 * U in the first place opens the left and right sides, in the second place top and bottom.
 */
const conveyor = axes(['U'], ['Y']);
const rotary = axes(['X'], ['U']);

// The last row holds Infinity, which the open sides alone would let through.
test.each([
  ['a design on the bed', [0, 0, 400, 300], plane, true],
  ['one that lies beside it', [600, 10, 10, 10], plane, false],
  ['one half over the edge', [-20, 10, 40, 10], plane, false],
  ['a conveyor design longer than the bed', [-100, 10, 600, 10], conveyor, true],
  ['one as wide as the bed is not', [10, 10, 10, 300], conveyor, false],
  ['a rotary design higher than the bed', [10, -50, 10, 500], rotary, true],
  ['one wider than the bed', [10, 10, 400, 10], rotary, false],
  ['damaged places, where the bed has no end either', [10, 10, Number('1e400'), 10], conveyor, false],
] as const)('%s', (_, [x, y, width, height], transform, isAllowed) => {
  const boundingRect = Bounds.around([{ x, y, width, height }]).rect;
  const check = () => assertWithinBed(ext, { boundingRect, source: { params: { transform } } as never });
  if (isAllowed) expect(check).not.toThrow();
  else expect(check).toThrow(expect.objectContaining({ code: -1, key: 'boundary' }));
});

test('an empty design reaches nowhere', () => {
  const { rect: boundingRect } = new Bounds();
  const source = { params: { transform: plane } } as never;
  expect(() => assertWithinBed(ext, { boundingRect, source })).not.toThrow();
});
