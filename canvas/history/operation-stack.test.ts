/*
 * Checks OperationStack with plain strings as records, without a canvas. What matters besides the
 * two lists is when an event is sent: only if canUndo or canRedo differs from the last report.
 */
import { expect, test } from 'vitest';
import { OperationStack } from './operation-stack';

function createStack(limit?: number) {
  const stack = new OperationStack<string>(limit);
  const reports: [boolean, boolean][] = [];
  stack.on('UNDO_HISTORY_CAN_DO_CHANGE', (...report) => reports.push(report));
  // Empties the list as it returns it, so each call gives only the reports since the one before.
  return { stack, reports: () => reports.splice(0) };
}

test('the way back and forth, with a report whenever a button changes', () => {
  const { stack, reports } = createStack();
  stack.initOperation = 'start';
  expect(stack.top).toBe('start');

  stack.push('r1');
  expect(reports()).toEqual([[true, false]]);
  stack.push('r2');
  expect(reports()).toEqual([]);
  stack.undo();
  expect(reports()).toEqual([[true, true]]);
  stack.undo();
  expect(reports()).toEqual([[false, true]]);
  expect(stack.top).toBe('start');
  stack.undo();
  expect(reports()).toEqual([]);
  stack.redo();
  expect(stack.top).toBe('r1');
  stack.push('r3');
  // After the redo, r2 can still be redone. Pushing r3 drops it, which gives the second report.
  expect(reports()).toEqual([
    [true, true],
    [true, false],
  ]);
  expect(stack.undoStack).toEqual(['r1', 'r3']);
  expect(stack.redoStack).toEqual([]);

  stack.clear();
  stack.clear();
  expect(reports()).toEqual([[false, false]]);
  expect(stack.top).toBe('start');
});

test('dropping what was undone is reported with the next change only', () => {
  const { stack, reports } = createStack();
  stack.push('r1');
  stack.push('r2');
  stack.undo();
  reports();
  stack.clearRedoStack();
  expect(stack.canRedo).toBe(false);
  expect(reports()).toEqual([]);
  // The last report was [true, true] from the undo, so the cleared redo side shows up only now.
  stack.push('r3');
  expect(reports()).toEqual([[true, false]]);
});

test('a full stack forgets the oldest record', () => {
  const { stack } = createStack(2);
  for (const record of ['r1', 'r2', 'r3']) stack.push(record);
  // The third push makes the length 3, above the limit of 2, so r1 is shifted out.
  expect(stack.undoStack).toEqual(['r2', 'r3']);
});
