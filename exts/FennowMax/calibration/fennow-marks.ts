/*
 * Tells marks waiting on the machine from a frame or a job: both have to be ruled out, as marks
 * have no task.
 */
import { waitingMarks } from '@/ext-framework/processing/delivery/waiting-marks';
import type { PartExt } from '../device/fennow-max-ext';

export const fennowMarks = (ext: PartExt<'delivery' | 'work'>) =>
  waitingMarks(ext, async () => {
    const { currentStatus, isFrame } = await ext.work.askState();
    const taskId = await ext.apis!.getTaskId!<string | undefined>();
    return currentStatus === 'BEFORE_START' && !isFrame && !taskId;
  });
