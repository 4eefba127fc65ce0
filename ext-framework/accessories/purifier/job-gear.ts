import { begunStages } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { currentProcessingState } from '../../core/job/processing-state';
import { accLog, accLogError } from '../accessory-log';
import { PURIFIER_GONE, type PurifierAlarms } from './purifier-alarms';
import { purifierOf } from './purifier-record';
import type { PurifierWatch } from './purifier-watch';

const PURIFIER = 'purifier';
const OFF = 'A0';
/** With it the purifier follows the job. */
const FOLLOWS = 'C0';

/** The program of a job starts the purifier only once: one that comes later, or back without its gear, would stay off. */
export class JobGear {
  /** Of a purifier that has left or come, and hasn't told of itself since. */
  private former?: string;
  /** The gear that it was given, until it is seen to work: it is off by nobody's choice. */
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

  /** Belongs ahead of forgetting it. What it does at rest says nothing of the next job. */
  noteChange(): void {
    const known = (this.isOff && this.untaken) || (purifierOf(this.ext)?.purifierGear ?? this.former);
    this.former = (this.isAtWork && known) || FOLLOWS;
  }

  /** The purifier has told of itself. */
  takeFound(): void {
    const { former } = this;
    this.former = undefined;
    if (former && this.isAtWork) void this.joinJob(former);
  }

  /** Behind a loss of power, which the purifier may have had, too. */
  async followResumedJob(): Promise<void> {
    await this.watch.lookForAccessories();
    await this.joinJob(FOLLOWS);
  }

  private async joinJob(former: string): Promise<void> {
    const { ext, watch } = this;
    // The user may have switched it off.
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
