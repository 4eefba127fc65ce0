/*
 * Checks that readTaskList drops a null from the history, keeps the readable print, and turns
 * WAIT_PRINT at index 0 into WAIT_START.
 */
import { expect, test } from 'vitest';
import { readTaskList } from './task-answers';

test('an old print that can’t be read does not hide the queue', () => {
  const printTasks = [{ id: 'next', status: 'WAIT_PRINT', index: 0 }];
  const historyTasks = [null as never, { id: 'old', status: 'FINISHED' }];
  expect(readTaskList({ printTasks, historyTasks })).toMatchObject({
    tasks: [{ id: 'next', currentStatus: 'WAIT_START' }],
    historyTasks: [{ id: 'old' }],
  });
});
