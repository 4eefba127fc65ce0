/*
 * Takes a batch of five templates through two steps against a fake host and checks that the
 * status, the pending templates and `extInfo` change together.
 */
import { expect, test } from 'vitest';
import { createFakeExt } from '../../core/fake-ext';
import { BatchTemplates } from './batch-templates';

test('a batch hands its templates out step by step and passes over skipped ones', async () => {
  const table = Object.fromEntries(['a', 'b', 'c', 'd', 'e'].map((id, order) => [id, { order }]));
  const host = { getProcessTableData: async () => table } as never;
  // The host only knows the extension, not its parts.
  const batch = createFakeExt({ parts: { batchTemplates: (ext) => new BatchTemplates(ext, host) } });
  await batch.getBatchTemplateData();
  batch.initBatchTemplateSkipped();

  const places = [{ x: 1 }, { x: 2 }];
  expect(batch.calculateBatchTemplateStatus(places)).toEqual([
    { x: 1, batchTemplateItemId: 'a' },
    { x: 2, batchTemplateItemId: 'b' },
  ]);
  // Order 2 is `c`. The first step took `a` and `b`, so only `d` and `e` still have to run.
  batch.skipBatchTemplate(2);
  expect(batch.extInfo).toEqual({ batchTemplateSkip: [2] });
  expect(batch.isBatchTemplateEmpty).toBe(false);

  // Three places meet two templates, so the third place is dropped. As the step isn't full,
  // `endTemplateOrder` keeps the 1 of `b`.
  expect(batch.calculateBatchTemplateStatus([...places, { x: 3 }])).toHaveLength(2);
  expect(batch.isBatchTemplateEmpty).toBe(true);
  expect(batch.batchTemplateStatus).toEqual({
    processing: [3, 4],
    beginTemplateOrder: 3,
    endTemplateOrder: 1,
    lastTimeTemplateOrder: 1,
    skipped: [2],
  });
});
