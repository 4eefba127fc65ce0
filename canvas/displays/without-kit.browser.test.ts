/*
 * Creates a path and a nested component before the path kit is loaded, then loads the kit and
 * expects the same two objects to catch up.
 */
import { Container } from 'pixi.js';
import { expect, test } from 'vitest';
import { isPathKitReady, loadPathGeometryKit } from '../kit/path-kit';
import { createDisplayFn } from './all-displays';
import type { KComponent } from './component/component-display';
import type { PaintedMesh } from './painted-mesh';
import type { PathDisplay } from './path-display';

test('displays that need the path kit load without it, and are drawn again once it is there', async () => {
  // If the kit were already there, the steps before the load would prove nothing.
  expect(isPathKitReady()).toBe(false);
  const stroke = { width: 72 / 25.4, alignment: 1, alpha: 0.5 };
  const path = createDisplayFn('PATH', {
    dPath: 'M0 0H1000V1000H0Z',
    maxSize: 100,
    viewType: 'print',
    stroke,
  }) as PathDisplay;
  expect(path.dPath).toBe('M0 0H100V100H0Z');
  // The bounds keep the path's own size of 1000, plus 2 for the stroke, although dPath is scaled
  // to 100.
  expect(path.getStrokeBounds().width).toBeCloseTo(1002);
  const { geometry } = path.children[0] as PaintedMesh;
  // toBe compares identity, so the same geometry has to receive a new positions array.
  const makeshift = geometry.positions;
  const operations = [{ key: 'offset', params: { offset: 1 } }];
  const inner = { type: 'COMPONENT', template: [{ type: 'RECT', width: 9, height: 9 }], operations };
  const component = createDisplayFn('COMPONENT', { template: [inner] }) as KComponent;
  component.updateRelativeEleTransform(() => new Container());
  expect(component.isIncomplete).toBe(true);
  await loadPathGeometryKit();
  expect(geometry.positions).not.toBe(makeshift);
  expect(path.getStrokeBounds().width).toBeCloseTo(1002);
  await expect.poll(() => component.getOutputElements()).toHaveLength(1);
});
