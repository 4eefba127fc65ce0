import { borrowed } from '../../core/runs/borrowed';
import type { JobDelivery } from './job-delivery';

/**
 * Marks of a calibration that wait for the machine's button. Whoever presses it behind a new start of the app means another
 * job. `isWaiting` asks the machine whether it waits with a job of no task, as they are.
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
    // Their program brings them.
    write: async (isOn) => isOn || ext.delivery.cancel(),
  });
