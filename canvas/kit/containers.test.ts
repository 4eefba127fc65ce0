/*
 * Checks the containers of this folder and the box with a matrix, mostly by comparing several
 * results at once, so the calls inside one array depend on their order.
 */
import { expect, test } from 'vitest';
import { MatrixBBox } from '../geometry/matrix-bbox';
import { ListMultiMap } from './multi-map';
import { ServiceRegistry } from './service-registry';

test('a key has each value once, until its last one is gone', () => {
  const [one, two] = [{ tag: 'a' }, { tag: 'a' }];
  const map = new ListMultiMap<string, typeof one>([one, two, one], ({ tag }) => tag);
  // `one` was passed twice but counts once, hence a size of 2.
  expect([map.size, map.getKey('a'), map.getKey('b')]).toEqual([2, [one, two], []]);
  expect([map.delete('b', one), map.deleteValue(one), map.getKey('a')]).toEqual([false, true, [two]]);
  expect([map.delete('a', two), map.hasKey('a')]).toEqual([true, false]);
});

test('a single service is made once, and again when another service takes its name', () => {
  class Named {
    constructor(readonly name: string) {}
  }
  const registry = new ServiceRegistry();
  expect(() => registry.resolve('bool')).toThrow('Service not found: bool');
  registry.register('bool', Named, { isSingleton: true });
  // The second name is ignored, as the instance exists already.
  expect(registry.resolve('bool', 'first')).toBe(registry.resolve('bool', 'second'));
  registry.register('bool', Named);
  expect(registry.resolve('bool', 'third')).toEqual({ name: 'third' });
});

test('a box with a matrix follows each of its changes', () => {
  const box = new MatrixBBox(
    { minX: 0, minY: 0, maxX: 10, maxY: 5 },
    { a: 2, b: 0, c: 0, d: 2, tx: 1, ty: 0 },
  );
  // The right edge is 10 * 2 + 1 = 21. After the change below it is 20 * 2 + 1 = 41.
  expect(box.getMatrixBounds()).toEqual({ minX: 1, minY: 0, maxX: 21, maxY: 10 });
  box.maxX = 20;
  expect(box.getMatrixBounds().maxX).toBe(41);
  // A point 0.001 outside still counts as contained.
  expect([box.contains({ x: 41.001, y: 3 }), box.contains({ x: 42, y: 3 })]).toEqual([true, false]);
});
