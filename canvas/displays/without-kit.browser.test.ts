import { expect, test } from 'vitest';
import { isPathKitReady, loadPathGeometryKit } from '../kit/path-kit';
import { createDisplayFn } from './all-displays';
import type { PaintedMesh } from './painted-mesh';
import type { PathDisplay } from './path-display';

test('displays that need the path kit load without it, and are drawn again once it is there', async () => {
  expect(isPathKitReady()).toBe(false);
  const stroke = { width: 72 / 25.4, alignment: 1, alpha: 0.5 };
  const path = createDisplayFn('PATH', {
    dPath: 'M0 0H1000V1000H0Z',
    maxSize: 100,
    viewType: 'print',
    stroke,
  }) as PathDisplay;
  expect(path.dPath).toBe('M0 0H100V100H0Z');
  expect(path.getStrokeBounds().width).toBeCloseTo(1002);
  const { geometry } = path.children[0] as PaintedMesh;
  const makeshift = geometry.positions;
  await loadPathGeometryKit();
  expect(geometry.positions).not.toBe(makeshift);
  expect(path.getStrokeBounds().width).toBeCloseTo(1002);
});
