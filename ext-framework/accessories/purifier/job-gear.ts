import { begunStages } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { currentProcessingState } from '../../core/job/processing-state';
import { accLog, accLogError } from '../accessory-log';
import { PURIFIER_GONE, type PurifierAlarms } from './purifier-alarms';
import { purifierOf } from './purifier-record';
import type { PurifierWatch } from './purifier-watch';

const PURIFIER = 'purifier';
const OFF = 'A0';
/** The gear with which the purifier follows the job. */
const FOLLOWS = 'C0';

/**
 * A job's program starts the purifier only once, at its beginning. One that is connected during the job, or comes back
 * switched off, would stay off. So it gets its gear from here.
 */
export class JobGear {
  /** The gear of a purifier that has been disconnected or connected, until it answers again. */
  private former?: string;
  /**
   * The gear that was sent to the purifier, until it is seen to work. If the purifier is off meanwhile, the user hasn't
   * wanted that.
   */
  private untaken?: string;

  constructor(
    private readonly ext: DeviceExtBase,
    private readonly watch: PurifierWatch,
    private readonly alarms: PurifierAlarms,
  ) {}

  private get isAtWork(): boolean {
    return begunStages.includes(currentProcessingState(this.ext) ?? '');
  }
  private get isOff(): boolean {
    return purifierOf(this.ext)?.purifierGear === OFF;
  }

  /**
   * To be called before the purifier's record is cleared. Pass a gear that was reported but is not in the record yet. Without
   * a job the gear means nothing, as the next job sets it.
   */
  noteChange(gear = purifierOf(this.ext)?.purifierGear): void {
    const known = (gear === OFF && this.untaken) || (gear ?? this.former);
    this.former = (this.isAtWork && known) || FOLLOWS;
  }

  /** The purifier has answered. */
  takeFound(): void {
    const { former } = this;
    this.former = undefined;
    if (former && this.isAtWork) void this.joinJob(former);
  }

  /** For a job that is resumed after a power failure: the purifier may have lost its power, too. */
  async followResumedJob(): Promise<void> {
    await this.watch.lookForAccessories();
    await this.joinJob(FOLLOWS);
  }

  private async joinJob(former: string): Promise<void> {
    const { ext, watch } = this;
    // The purifier stays off if the user has switched it off.
    if (former === OFF || !this.isOff || watch.autoGear.isSupported) return;
    this.untaken = former;
    const { head } = await ext.accessories!.getAccessoriesGcode();
    const gear = former === FOLLOWS ? head.replace('M9039 ', '') : former;
    accLog(ext, PURIFIER, 'joins the job =>', gear);
    await ext
      .accessInfo!.setPurifierGear(gear)
      .catch((error) => accLogError(ext, PURIFIER, 'not started', error));
    await watch.lookForAccessories();
    if (this.isOff) this.alarms.raiseForJob(PURIFIER_GONE);
    else this.untaken = undefined;
  }
}
