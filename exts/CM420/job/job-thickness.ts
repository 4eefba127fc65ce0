import type { PartExt } from '../device/cm420-ext';
import { refuse } from '../device/order-checks';

/** Not every piece is flat, in mm. */
const SAME_THICKNESS = 1;
/** Also tells of a job that is older than this start of the app. */
const FILE = 'thickness.txt';

/** A job is made for the thickness of its material. When it is run again, another piece may lie there. */
export class JobThickness {
  constructor(private readonly ext: PartExt<'camera' | 'formatMsg' | 'tasks'>) {}

  /** Belongs behind the new task. A repeated one is for what it was made for at first. */
  async note(repeated?: string): Promise<void> {
    const { deviceInfo, tasks } = this.ext;
    const thickness = repeated ? await tasks.partsOf(repeated, FILE) : deviceInfo.thickness;
    if (thickness) await tasks.noteParts(thickness, FILE);
  }

  /** It would be burnt out of focus, or the head be pressed into the piece. */
  async assertSame(repeated: string): Promise<void> {
    const { ext } = this;
    // Not a number where the native side has not told it: then nothing is refused.
    const thickness = Number.parseFloat(await ext.tasks.partsOf(repeated, FILE));
    const { measuredNow = thickness } = ext.camera;
    if (Math.abs(measuredNow - thickness) > SAME_THICKNESS) refuse(ext, 'device.cm420.measuredSince');
  }
}
