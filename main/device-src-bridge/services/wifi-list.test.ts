/*
 * Checks which of several Wi-Fi entries with the same name is kept, and at which place in the
 * list.
 */
import { expect, it } from 'vitest';
import { dedupeWifiListBySsid } from './wifi-list';

it.each([
  { signals: ['-70', '-50'], kept: '-50' },
  { signals: ['-50', '-70'], kept: '-50' },
  { signals: ['weak', '-90'], kept: '-90' },
  { signals: ['-90', 'strong'], kept: '-90' },
])('of $signals keeps $kept, in the place of the first', ({ signals, kept }) => {
  const [first, second] = signals.map((signal) => ({ name: 'A', signal }));
  const other = { name: 'B', signal: '-60' };
  // The entry without a name is dropped, though its -1 would be the strongest signal.
  expect(dedupeWifiListBySsid([first!, other, second!, { signal: '-1' }])).toEqual([
    { name: 'A', signal: kept },
    other,
  ]);
});

it('keeps the first of equals', () => {
  // Only `encrypted` differs, which shows that an equal signal replaces nothing.
  const list = ['WPA', 'WPA2'].map((encrypted) => ({ name: 'A', signal: '-50', encrypted }));
  expect(dedupeWifiListBySsid(list)).toEqual([list[0]]);
});
