/*
 * Pins down the camera geometry with worked numbers: how far a head reaches, which pictures cover
 * an area, and where the head stands for them. Nearly all cases use the reach of one strong blue
 * laser, 426 by 312 mm. A picture is named by its top left corner, and the head then stands 29.2
 * mm to the left of that corner and 61.5 mm below it.
 */
import { expect, test } from 'vitest';
import { headOf } from '../heads';
import {
  centredPhoto,
  fitsOnePhoto,
  headTargetOf,
  isOutside,
  measuredPlace,
  planGrid,
  processableArea,
  pullBack,
} from './geometry';

const strongBlue = processableArea({ type: 'LASER_BLUE_40W', manufacture: 'x-vav-2' });

test('each head reaches its own area', () => {
  expect(strongBlue).toEqual({ width: 426, height: 312 });
  expect(processableArea({ type: 'LASER_BLUE_40W' })).toEqual({ width: 426, height: 308 });
  expect(processableArea({ type: 'PRINTER_CMYK' })).toEqual({ width: 406, height: 308 });
  expect(processableArea({})).toEqual({ width: 432, height: 339 });
  const laserHeadInfo = { type: 'LASER_RED_3W', manufacture: null } as never;
  // A default parameter replaces undefined but not null, so `headOf` has to clear the null maker
  // before `processableArea` lowercases it.
  expect(processableArea(headOf({ deviceInfo: { laserHeadInfo } }))).toEqual({ width: 426, height: 310 });
});

test.each([
  [{ x: 100, y: 100, width: 200, height: 100 }, ['0/0', '0/1', '0/2', '0/3']],
  [{ x: 100, y: 50, width: 80, height: 200 }, ['0/0', '1/0', '2/0']],
  [{ x: 100, y: 50, width: 120, height: 150 }, ['0/0', '0/1', '1/1', '1/0']],
])('the area %o takes the pictures %o', (area, cells) => {
  // 200 mm of width need ceil(200 / 60) = 4 columns, while 100 mm of height fit one picture. In
  // the last case the second row runs backwards.
  expect(planGrid(area, strongBlue).map(({ row, col }) => `${row}/${col}`)).toEqual(cells);
});

test('the head stays where it can go', () => {
  const cells = planGrid({ x: 300, y: 200, width: 132, height: 139 }, strongBlue);
  const targets = cells.map(headTargetOf);
  expect(Math.max(...targets.map(({ y }) => y))).toBe(312);
  expect(Math.max(...targets.map(({ x }) => x))).toBeLessThanOrEqual(426);
  expect([20, 29.2].map((x) => isOutside({ x, y: 0 }))).toEqual([true, false]);
  expect(pullBack({ x: 100, y: 262 }, strongBlue)).toEqual({ x: 100, y: 250.5 });
});

test.each([
  ['in its middle', { x: 100, y: 100, width: 200, height: 50 }, { x: 200, y: 125 }],
  ['as low as the head gets', { x: 100, y: 300, width: 200, height: 39 }, { x: 200, y: 312 }],
  ['not beside it', { x: 100, y: 320, width: 200, height: 10 }, { x: 200, y: 320 }],
])('an area is measured %s', (_, area, place) => {
  expect(measuredPlace(area, strongBlue)).toEqual(place);
});

test('one picture is laid around the middle of a small area', () => {
  expect(fitsOnePhoto({ width: 90, height: 120 })).toBe(true);
  expect(fitsOnePhoto({ width: 90.1, height: 120 })).toBe(false);
  expect(centredPhoto({ x: 100, y: 100, width: 40, height: 40 }, strongBlue)).toEqual({ x: 75, y: 60 });
  // Centring gives x = -40 and y = -55, which are clamped to 32 and 0.
  expect(centredPhoto({ x: 0, y: 0, width: 10, height: 10 }, strongBlue)).toEqual({ x: 32, y: 0 });
});
