import { TaskNote } from '@/ext-framework/processing/job/job-tasks';
import type { PartExt } from '../device/cm420-ext';
import { refuse } from '../device/order-checks';

/** How far two measurements of one piece may differ, in mm, as not every piece is flat. */
const SAME_THICKNESS = 1;

/** Remembers for which thickness a job was made: when it is run again, another piece may lie there. */
export class JobThickness {
  constructor(private readonly ext: PartExt<'camera' | 'formatMsg' | 'tasks'>) {}

  /** To be called after the new task was created. */
  async note(): Promise<void> {
    const { camera, deviceInfo, tasks } = this.ext;
    // Paper may measure 0, which otherwise counts as unknown.
    const thickness = deviceInfo.thickness ?? (camera.measuredNow === 0 ? 0 : undefined);
    if (thickness !== undefined) await tasks.note(TaskNote.thickness, thickness);
  }

  /** On another thickness the job would be burnt out of focus, or the head pressed into the piece. */
  async assertSame(repeated: string): Promise<void> {
    const { ext } = this;
    // NaN if the native side has told no thickness: then nothing is refused.
    const thickness = Number.parseFloat(await ext.tasks.readNote(TaskNote.thickness, repeated));
    // A measured 0 may also be a hole, or the bed beside the piece.
    const measuredNow = ext.camera.measuredNow || thickness;
    if (Math.abs(measuredNow - thickness) > SAME_THICKNESS) refuse(ext, 'device.cm420.measuredSince');
  }
}
