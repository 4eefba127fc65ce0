/*
 * Checks the pure functions of the config mirror on small hand-made configurations: what is known
 * of the press after a write, which writes are refused, and which written names are missing when
 * read back.
 */
import { expect, test } from 'vitest';
import { findNameMismatches, meansFormerMaterial, mirrorWrite } from './config-mirror';
import type { Material, ModeConfigs } from './modes';

/**
 * Slot 0 repeats slot 1 because the cases start from `select: 1`.
 */
const material = [
  { index: 0, id: 'a', Temp: 1 },
  { index: 1, id: 'a', Temp: 1 },
  { index: 2, id: 'b', Temp: 2 },
];

// In the first case Temp 9 is merged into slot 2, then copied to slot 0 under index 0. In the
// second, id 'c' differs from 'b', so slot 2 and the copy in slot 0 both stay as they were, though
// `select` still becomes 2.
test.each([
  {
    title: 'a changed material that is chosen is the one at work',
    write: { select: 2, material: [{ index: 2, id: 'b', Temp: 9 }] },
    after: [{ index: 0, id: 'b', Temp: 9 }, material[1], { index: 2, id: 'b', Temp: 9 }],
  },
  {
    title: 'only the press knows what a slot holds that another material has taken',
    write: { select: 2, material: [{ index: 2, id: 'c', Temp: 9 }] },
    after: material,
  },
  { title: 'a slot that the press lacks is not chosen', write: { select: 99 }, select: 1, after: material },
  { title: 'a new material has no slot yet', write: { material: [{ index: 11, id: 'c' }] }, after: material },
])('$title', ({ write, after, select = write.select ?? 1 }) => {
  const known = { hotpress: { select: 1, material } };
  // Only `hotpress` may come back: `vacuumDelete` is no mode, and nothing is known of `vacuum`.
  const mirrored = mirrorWrite(known, { hotpress: write, vacuumDelete: 1, vacuum: { select: 1 } });
  expect(mirrored).toEqual({ hotpress: { select, material: after } });
});

test('a slot that the press writes as a text can be chosen', () => {
  const known = { hotpress: { material: [{ index: '1' }, { index: '2' }] } } as unknown as ModeConfigs;
  // With the same configuration as seen and known, no material counts as replaced, so only an
  // empty slot such as 3 is refused.
  const isRefused = (select: number) => meansFormerMaterial({ hotpress: { select } }, known, known);
  expect([2, 3].map(isRefused)).toEqual([false, true]);
  expect(mirrorWrite(known, { hotpress: { select: 2 } })).toMatchObject({ hotpress: { select: 2 } });
});

test('a slot whose material was replaced keeps what is known of it, also if slots are texts', () => {
  const texts = material.map((one) => ({ ...one, index: String(one.index) }));
  const known = { hotpress: { select: '2', material: texts } } as unknown as ModeConfigs;
  const mirrored = mirrorWrite(known, { hotpress: { material: [{ index: 2, id: 'c', Temp: 9 }] } });
  expect(mirrored.hotpress).toMatchObject({ material: texts });
});

test('a written name has to be found again, in its slot or in a new one', () => {
  const read = {
    vacuum: {
      material: [
        { index: 1, name: 'A' },
        { index: 3, name: 'C', bname: 'c' },
      ],
    },
  };
  const written = (...names: Material[]) => findNameMismatches({ vacuum: { material: names } }, read);
  // Slot 11 is not in the read list, so 'C' is looked for in all slots and found in slot 3; the
  // empty `bname` is skipped.
  expect(
    written({ index: 1, name: 'A' }, { index: 11, name: 'C', bname: '' }, { index: 1, Temp: 3 }),
  ).toEqual([]);
  expect(written({ index: 1, name: 'B' }, { index: 11, name: 'D' })).toEqual([
    { mode: 'vacuum', index: 1, name: { expected: 'B', actual: 'A' } },
    { mode: 'vacuum', index: 11, notLanded: ['D'] },
  ]);
});
