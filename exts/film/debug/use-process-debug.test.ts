import { afterEach, expect, test, vi } from 'vitest';
import { effectScope } from 'vue';
import { createFakePrinter } from '../fake-printer';
import { shownPrintOf } from '../task-list/shown-print';
import { useProcessDebug } from './use-process-debug';

afterEach(() => {
  vi.useRealTimers();
});

test.each([
  { meanwhile: undefined, expected: 'WAIT_PRINT' },
  { meanwhile: 'PRINTING', expected: 'PRINTING' },
])(
  'after the end of a print the next one shows as $expected if it was reported as $meanwhile meanwhile',
  async ({ meanwhile, expected }) => {
    vi.useFakeTimers();
    const { ext } = createFakePrinter();
    const next = { id: 'next', currentStatus: 'WAIT_PRINT' };
    vi.spyOn(ext.taskController, 'getLocalTasks').mockResolvedValue({
      processingTasks: [next],
      historyTasks: [],
    });
    vi.spyOn(ext.taskController, 'getDeviceAllTasks').mockResolvedValue({ tasks: [next] } as never);
    ext.updateReactiveData('processingTaskDetail', { id: 'first', currentStatus: 'PRINTING' });
    const scope = effectScope();
    const { show } = scope.run(() => useProcessDebug(ext))!;
    show('controlPanel');
    await vi.advanceTimersByTimeAsync(0);
    ext.processManager.updateState({ stage: 'FINISH_PROCESS' });
    if (meanwhile) ext.updateReactiveData('processingTaskDetail', { ...next, currentStatus: meanwhile });
    await vi.advanceTimersByTimeAsync(1500);
    expect(shownPrintOf(ext)).toMatchObject({ id: 'next', currentStatus: expected });
    scope.stop();
  },
);
