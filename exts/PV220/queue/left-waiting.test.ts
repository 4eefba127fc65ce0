/*
 * Checks that the offer to end another phone's unsent print still holds when the user accepts it,
 * as the printer may have moved on meanwhile.
 */
import { expect, test, vi } from 'vitest';
import { createQueuePrinter } from './fake-queue-printer';
import { offerToEndUnsent } from './left-waiting';

test.each([
  ['still waits for its phone', 1, true],
  ['is made ready by now, as its phone has come back', 0, false],
])("another phone's print that %s can be ended by the user: %s", async (_state, index, isEnded) => {
  const { ext, tasks, add } = createQueuePrinter();
  const asked = vi.spyOn(ext.appContext.dialog, 'warning');
  const refused = vi.spyOn(ext.message, 'error');
  const cancel = vi.fn(async () => undefined);
  Object.assign(ext, { cancelProcessing: cancel });
  const { id } = add('Door signs');
  await ext.taskQueue.readTasks();
  offerToEndUnsent(ext);
  // The task changes after the offer is shown and before it is accepted. Index 0 means that the
  // printer is preparing it.
  tasks[0]!.index = index;
  asked.mock.calls[0]![0].onPositiveClick!();
  await vi.waitFor(() => expect([...cancel.mock.calls, ...refused.mock.calls]).toHaveLength(1));
  expect(cancel.mock.calls).toEqual(isEnded ? [[id]] : []);
});
