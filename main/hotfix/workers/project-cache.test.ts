/*
 * Checks how canvas actions are merged into a saved project, and which content moves from the
 * project record into files. Small builders make the displays, batches and project text, and
 * `update` reduces the result to pairs of id and content. Batches are listed oldest first, as the
 * merge relies on that order.
 */
import { expect, test } from 'vitest';
import { type CachedDisplay, type DisplayAction, fetchProjectCacheUpdateInfo } from './project-cache';

const picture = (id: string, base64: string) => ({ id, type: 'BITMAP', base64 }) as CachedDisplay;
const path = (id: string, dPath: string) => ({ id, type: 'PATH', dPath }) as CachedDisplay;
const batch = (canvasId: string, ...data: [DisplayAction['action'], CachedDisplay][]) => ({
  canvasId,
  data: data.map(([action, display]) => ({ action, display })),
});
/**
 * `title` and `note` are unknown to the tested code, so they show whether extra fields survive.
 */
const project = (...displays: CachedDisplay[]) =>
  JSON.stringify({ title: 'Box', canvas: [{ id: 'one', displays, note: 1 }] });

function update(actions: Parameters<typeof fetchProjectCacheUpdateInfo>[0], text = project()) {
  const { projectData, waitingStableResources } = fetchProjectCacheUpdateInfo(actions, text)!;
  return {
    displays: projectData.canvas[0]!.displays.map(({ id, base64, dPath }) => [id, base64 ?? dPath]),
    files: waitingStableResources.map(({ fileName, fileContent }) => [fileName, fileContent]),
  };
}

// In the last case the empty content of `a` is filled with 'NEW' from the batch before, so 'OLD'
// no longer finds an empty field. `b` is deleted and leaves no file behind.
test.each<[string, Parameters<typeof update>[0], string[][], string[][]]>([
  [
    'an unchanged picture keeps its file',
    [batch('one', ['UPDATE', picture('a', '')])],
    [['a', 'a.avyx']],
    [],
  ],
  [
    'a picture that was moved after it was added',
    [batch('one', ['ADD', picture('a', 'NEW')]), batch('one', ['UPDATE', picture('a', '')])],
    [['a', 'a.avyx']],
    [['a', 'NEW']],
  ],
  [
    'a picture that was edited after it was added',
    [batch('one', ['ADD', picture('a', 'OLD')]), batch('one', ['UPDATE', picture('a', 'NEW')])],
    [['a', 'a.avyx']],
    [['a', 'NEW']],
  ],
  [
    'the nearest older content counts',
    [
      batch('one', ['ADD', picture('a', 'OLD')], ['ADD', picture('b', 'B')]),
      batch('one', ['UPDATE', picture('a', 'NEW')]),
      batch('one', ['UPDATE', picture('a', '')], ['DELETE', picture('b', '')]),
    ],
    [['a', 'a.avyx']],
    [['a', 'NEW']],
  ],
])('%s', (_name, actions, displays, files) => {
  expect(update(actions)).toEqual({ displays, files });
});

test('only long path data goes into a file', () => {
  // A path of exactly 100,000 characters still stays in the record.
  const [short, long] = ['L'.repeat(100_000), 'L'.repeat(100_001)];
  expect(update([batch('one', ['ADD', path('a', short)], ['ADD', path('b', long)])])).toEqual({
    displays: [
      ['a', short],
      ['b', 'b.avyx'],
    ],
    files: [['b', long]],
  });
});

test('changed displays come first, deleted ones go, and all else stays', () => {
  const before = project(path('a', 'A'), path('b', 'B'), path('c', 'C'));
  const actions = [batch('one', ['UPDATE', path('c', 'C2')], ['DELETE', path('a', 'A')])];
  expect(update(actions, before).displays).toEqual([
    ['c', 'C2'],
    ['b', 'B'],
  ]);
  // Without actions, the project comes back as it was read, including `title` and `note`.
  expect(fetchProjectCacheUpdateInfo([], before)!.projectData).toEqual(JSON.parse(before));
});

test('unchanged content that is part of the project itself is not looked for in a file', () => {
  // 'B' is not a reference, so the picture moves to a file although it is unchanged. The path 'A'
  // is short enough to stay.
  const before = project(path('a', 'A'), picture('b', 'B'));
  const actions = [batch('one', ['UPDATE', path('a', '')], ['UPDATE', picture('b', '')])];
  expect(update(actions, before)).toEqual({
    displays: [
      ['a', 'A'],
      ['b', 'b.avyx'],
    ],
    files: [['b', 'B']],
  });
});

test('a photo of a template that is on two canvases is edited on one of them only', () => {
  // Both canvases refer to `a.avyx`. Writing 'NEW' to that file would change canvas `two` as well,
  // so it stays in the record.
  const used = (id: string) => ({ id, displays: [picture('a', 'a.avyx')] });
  const before = JSON.stringify({ canvas: [used('one'), used('two')] });
  expect(update([batch('one', ['UPDATE', picture('a', 'NEW')])], before)).toEqual({
    displays: [['a', 'NEW']],
    files: [],
  });
});

test('without one of the canvases there is no update at all', () => {
  // Canvas `one` exists, but the missing `two` rejects the whole update.
  const actions = [batch('one', ['ADD', path('a', 'A')]), batch('two', ['ADD', path('b', 'B')])];
  expect(fetchProjectCacheUpdateInfo(actions, project())).toBeUndefined();
  // The first text can't be parsed, the second has no canvas list, and in the third canvas `one`
  // has no displays.
  for (const damaged of ['{"canvas":[{"id":"one"', 'null', '{"canvas":[null,{"id":"one"}]}']) {
    expect(fetchProjectCacheUpdateInfo(actions.slice(0, 1), damaged)).toBeUndefined();
  }
});
