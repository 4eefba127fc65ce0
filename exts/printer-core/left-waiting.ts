import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { askToEnd } from '@/ext-framework/core/runs/offer-to-end';

interface PrinterQueue<Task> {
  /** The key of the question for the user. */
  question?: string;
  /** Whether the task waits for another phone. */
  isLeft(task: Task): boolean;
  /** Asks the printer, and fails without an answer. */
  readTasks(): Promise<readonly Task[]>;
  cancel(taskId: string): Promise<unknown>;
}

/**
 * To be called with each start and each refusal of one: a print that waits for another phone holds up all others, and that
 * phone may be gone.
 */
export function offerToEndWaiting<Task extends { id: string }>(
  ext: DeviceExtBase,
  next: Task | undefined,
  { question = 'device.common.others_print_waits', isLeft, readTasks, cancel }: PrinterQueue<Task>,
): void {
  if (!next || !isLeft(next)) return;
  askToEnd(ext, question, async () => {
    const task = (await readTasks()).find(({ id }) => id === next.id);
    if (!task) return;
    // While the question was open, the other phone may have come back and begun its print.
    if (!isLeft(task)) throw new Error('the print does not wait any more');
    await cancel(task.id);
  });
}
