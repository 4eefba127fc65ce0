import type { JobDesign } from '@/ext-framework/processing/job/prepared-job';
import type { LaserWith } from '../device/laser-with';

/** Two answers for the same height differ by no more, in mm. */
const TOLERANCE = 0.1;

/**
 * Where the head stands for a job. Programs count their own moves up and down from there, and take the head back at their
 * end. One that is broken off leaves it elsewhere, and each further one would begin lower still.
 */
export class JobHeight {
  /** Where the last job found the head, and how far it leads it; in mm from the zero of the axis. */
  private last?: { start: number; lowest: number; highest: number };

  constructor(private readonly ext: LaserWith<'control'>) {
    const forget = () => {
      if (!ext.isInProcessing) this.last = undefined;
    };
    // Wherever the user has focused since is right.
    ext.on('FOCUS_FINISHED', forget);
    ext.on('LASER_HEAD_MODE_CHANGE', () => {
      // A machine may also tell so where a job has left its head.
      if (ext.control.isMoving) forget();
    });
    // So is where a whole job has left it: one with heights of its own ends at the last of them.
    ext.on('WORK_FINISHED', ({ info } = {}) => {
      if (info !== 'framing') this.last = undefined;
    });
  }

  /** Belongs ahead of a job's transfer. */
  async note({ descent = 0 }: Partial<JobDesign> = {}): Promise<void> {
    const { control, deviceInfo } = this.ext;
    const shift = Number(deviceInfo.zPositionSecondCompensate) || 0;
    const start = descent || shift ? await control.queryZForVerify() : undefined;
    this.last =
      start === undefined
        ? undefined
        : { start, lowest: start + Math.min(shift, 0) - descent, highest: start + Math.max(shift, 0) };
  }

  /** The job would be burnt out of focus, or the head pressed into the material. */
  async isWrongFor({ descent = 0 }: Partial<JobDesign> = {}): Promise<boolean> {
    const { config, control, deviceInfo } = this.ext;
    const { thickness } = deviceInfo;
    if (typeof thickness === 'number' && descent > config.PLANE_LOW_LIMIT + thickness) return true;
    const z = this.last && (await control.queryZForVerify());
    if (!this.last || z === undefined) return false;
    const { start, lowest, highest } = this.last;
    // Elsewhere it was focused while nobody was connected.
    const isLeftThere = z > lowest - TOLERANCE && z < highest + TOLERANCE;
    return isLeftThere && Math.abs(z - start) > TOLERANCE;
  }
}
