/*
 * Checks LayerOrderChanger on four displays, a to d with orders 1 to 4, by sorting them by their
 * new zOrder and reading the ids from the bottom up.
 */
import { expect, test } from 'vitest';
import type { LayerOrderAction } from '../vocab/tools';
import { LayerOrderChanger } from './layer-order-changer';

// With b and d going up, d is already on top and stays, while b passes c.
test.each<[string, LayerOrderAction, string]>([
  ['b', 'UP', 'acbd'],
  ['b', 'TOP', 'acdb'],
  ['d', 'UP', 'abcd'],
  ['bd', 'UP', 'acbd'],
  ['bc', 'UP', 'adbc'],
  ['bc', 'DOWN', 'bcad'],
  ['bd', 'END', 'bdac'],
  ['ab', 'END', 'abcd'],
])('%s goes %s: %s', (selected, action, expected) => {
  const displays = [...'abcd'].map((id, index) => ({ id, zOrder: index + 1 }));
  const changer = new LayerOrderChanger();
  const chosen = displays.filter(({ id }) => selected.includes(id));
  changer.updateOrder(changer.changeLayer('abcd', chosen, action), displays);
  const ordered = [...displays].sort((one, other) => one.zOrder - other.zOrder);
  expect(ordered.map(({ id }) => id).join('')).toBe(expected);
});
