import { borrowed } from '@/ext-framework/core/runs/borrowed';
import type { PartExt } from '../device/fennow-max-ext';

/** Marks that wait for the machine's button. Whoever presses it behind a new start of the app means another job. */
export const waitingMarks = (ext: PartExt<'delivery' | 'work'>) =>
  borrowed<boolean>({
    name: 'calibrationMarks',
    isNeeded: () => false,
    former: () => false,
    async current() {
      const { currentStatus, isFrame } = await ext.work.askState();
      // They belong to no task.
      const taskId = await ext.apis!.getTaskId!<string | undefined>();
      return currentStatus === 'BEFORE_START' && !isFrame && !taskId && !ext.delivery.taskAtWork;
    },
    // Their program brings them.
    write: async (isOn) => isOn || ext.delivery.cancel(),
  });
