/*
 * Checks where `processingOf` finds the settings of a component's part that has none under its own
 * id: with its process, with the component, or nowhere.
 */
import { expect, test } from 'vitest';
import { processingOf } from './component-parts';

test.each([
  ['a path by its process', 'PATH', 'known', 'own'],
  ['a path without settings as the component is', 'PATH', 'new', 'whole'],
  ['a photo by its process', 'BITMAP', 'known', 'own'],
  ['no photo as a component of lines is', 'BITMAP', 'new', undefined],
])('processes %s', (_, type, processId, settings) => {
  // Plain strings carry no `type`, so they suit photos and shapes alike.
  const displays = new Map([
    ['known', 'own'],
    ['box', 'whole'],
  ]);
  expect(processingOf({ id: 'part', type, processId, rootComponentId: 'box' }, displays)).toBe(settings);
});

// Settings made for the other kind are passed over, and only the shape may then fall back to the
// component's.
test.each([
  ['BITMAP', 'RECT', undefined],
  ['RECT', 'BITMAP', 'whole'],
])('processes no %s like a %s of the same process', (type, other, settings) => {
  const displays = new Map<string, unknown>([
    ['shared', { type: other }],
    ['box', 'whole'],
  ]);
  const part = { id: 'part', type, processId: 'shared', rootComponentId: 'box' };
  expect(processingOf(part, displays)).toBe(settings);
});
