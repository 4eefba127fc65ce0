/*
 * Runs toPath on a loaded 20 by 10 rectangle and compares the bounds of the resulting path, in
 * viewport coordinates, with a expected box for each combination of options.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import type { OutlinedDisplay } from '../../displays/display-paths';
import { loadPathGeometryKit } from '../../kit/path-kit';
import { CanvasDriver } from '../../testing/driver';
import { type ToPathOptions, toPath } from './display-to-path';

beforeAll(loadPathGeometryKit);

/**
 * One millimetre in points. Half of it lies outside the edge, so 20 by 10 at 10 grows to 21 by 11
 * at 9.5.
 */
const stroked = { stroke: { visible: true, width: 72 / 25.4, alignment: 0.5 } };

// Turned by 90 degrees about its origin at (10, 10), the rectangle covers x 0 to 10 and y 10 to
// 30, so both box types give the same numbers.
test.each<[string, object, ToPathOptions, number[]]>([
  ['the outline', {}, {}, [10, 10, 20, 10]],
  ['with its stroke', stroked, { withStroke: true }, [9.5, 9.5, 21, 11]],
  ['the upright box of a turned one', { angle: 90 }, { pathType: 'path-box' }, [0, 10, 10, 20]],
  ['the turned box', { angle: 90 }, { pathType: 'path-rotated-box' }, [0, 10, 10, 20]],
])('%s as a path of the world', async (_name, record, options, box) => {
  const driver = new CanvasDriver();
  const { canvas } = driver;
  canvas.updateDisplayConfig({ viewType: 'print' });
  driver.load([{ type: 'RECT', width: 20, height: 10, ...record }]);
  const [display] = canvas.getViewportDisplayObjects();
  display!.position.set(10, 10);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const failing = () => {
    throw new Error('An effect that fails changes nothing');
  };
  // The throwing effect runs in every row, so each expected box also proves that toPath continues
  // with the path unchanged.
  const path = await toPath(display as OutlinedDisplay, {
    relativeObj: canvas.viewport,
    pathEffects: [failing],
    ...options,
  });
  // Rounding hides floating-point noise from the rotation, and adding 0 turns -0 into 0, which
  // toEqual would tell apart.
  const { x, y, width, height } = path.getCurveBounds();
  expect([x, y, width, height].map((value) => Math.round(value * 1000) / 1000 + 0)).toEqual(box);
  driver.destroy();
});
