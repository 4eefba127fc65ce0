import { borrowed } from '../../core/runs/borrowed';
import type { JobDelivery } from './job-delivery';

/**
 * Marks of a calibration that wait for the machine's button. After a new start of the app, whoever presses the button means
 * another job, so they are cancelled. `isWaiting` asks the machine whether a job without a task waits there, as the marks
 * do.
 */
export const waitingMarks = (
  ext: { readonly delivery: Pick<JobDelivery, 'cancel' | 'taskAtWork'> },
  isWaiting: () => Promise<boolean>,
) =>
  borrowed<boolean>({
    name: 'calibrationMarks',
    isNeeded: () => false,
    former: () => false,
    current: async () => (await isWaiting()) && !ext.delivery.taskAtWork,
    // The program of the marks switches them on.
    write: async (isOn) => isOn || ext.delivery.cancel(),
  });
