import { TaskNote } from '@/ext-framework/processing/job/job-tasks';
import type { PartExt } from '../device/cm420-ext';
import { refuse } from '../device/order-checks';

/** Not every piece is flat, in mm. */
const SAME_THICKNESS = 1;

/** A job is made for the thickness of its material. When it is run again, another piece may lie there. */
export class JobThickness {
  constructor(private readonly ext: PartExt<'camera' | 'formatMsg' | 'tasks'>) {}

  /** Belongs behind the new task. */
  async note(): Promise<void> {
    const { deviceInfo, tasks } = this.ext;
    if (deviceInfo.thickness) await tasks.note(TaskNote.thickness, deviceInfo.thickness);
  }

  /** It would be burnt out of focus, or the head be pressed into the piece. */
  async assertSame(repeated: string): Promise<void> {
    const { ext } = this;
    // Not a number where the native side has not told it: then nothing is refused.
    const thickness = Number.parseFloat(await ext.tasks.readNote(TaskNote.thickness, repeated));
    const { measuredNow = thickness } = ext.camera;
    if (Math.abs(measuredNow - thickness) > SAME_THICKNESS) refuse(ext, 'device.cm420.measuredSince');
  }
}
