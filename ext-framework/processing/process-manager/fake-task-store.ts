import { IDBFactory } from 'fake-indexeddb';
import { onTestFinished } from 'vitest';
import { ProcessingTaskStore } from '../../contract/task-store';
import { BaseProcessManager } from './process-manager';

/** Stores the records of jobs for one test only: in the next test, the database would wait for clocks that don't run. */
export function useFakeTaskStore(): void {
  const before = BaseProcessManager.getTaskStore();
  onTestFinished(() => BaseProcessManager.setTaskStore(before));
  BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
}
