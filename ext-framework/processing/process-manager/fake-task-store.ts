import { IDBFactory } from 'fake-indexeddb';
import { onTestFinished } from 'vitest';
import { ProcessingTaskStore } from '../../contract/task-store';
import { BaseProcessManager } from './process-manager';

/** Keeps the records of jobs for one test. Left to the next one, its database would wait for clocks that stand still. */
export function useFakeTaskStore(): void {
  const before = BaseProcessManager.getTaskStore();
  onTestFinished(() => BaseProcessManager.setTaskStore(before));
  BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
}
