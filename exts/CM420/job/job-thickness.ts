import type { PartExt } from '../device/cm420-ext';
import { refuse } from '../device/order-checks';

/** Not every piece is flat, in mm. */
const SAME_THICKNESS = 1;

/** A job is made for the thickness of its material. When it is run again, another piece may lie there. */
export class JobThickness {
  private taskId = '';
  /** In mm, where the native side has told it. */
  private thickness?: number;

  constructor(private readonly ext: PartExt<'camera' | 'formatMsg'>) {}

  /** Belongs behind the new task. A repeated one is for what it was made for at first. */
  note(taskId: string, repeated?: string): void {
    if (!repeated) this.thickness = this.ext.deviceInfo.thickness;
    else if (repeated !== this.taskId) this.thickness = undefined;
    this.taskId = taskId;
  }

  /** It would be burnt out of focus, or the head be pressed into the piece. */
  assertSame(repeated: string): void {
    const { ext, taskId, thickness } = this;
    const { measuredNow } = ext.camera;
    if (repeated !== taskId || thickness === undefined || measuredNow === undefined) return;
    if (Math.abs(measuredNow - thickness) > SAME_THICKNESS) refuse(ext, 'device.cm420.measuredSince');
  }
}
