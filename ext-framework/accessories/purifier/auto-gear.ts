import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { accLog, accLogError } from '../accessory-log';
import { debounced } from './debounced';
import { AccessoryKind, isAccepted } from './parsers';
import { PURIFIER_INFO_KEY, purifierOf } from './purifier-record';
import type { PurifierWatch } from './purifier-watch';

const PURIFIER = 'purifier';
const GEAR_QUIET_MS = 800;
const ATTEMPTS = 3;

/** Models that let the purifier choose its gear as soon as one is connected. */
export const autoGearExtIds: readonly string[] = ['PV210', 'PV230'];

/** How a model tells its purifier to choose the gear itself. */
interface AutoGearEvents {
  onAccessoriesConnectSuccess?(type: string): unknown;
}

export class AutoGear {
  readonly setPurifierGearDebounced = debounced(async (gear: string) => {
    const { ext } = this;
    for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
      accLog(ext, PURIFIER, 'set gear (debounced) =>', gear);
      try {
        if (isAccepted(await ext.accessInfo?.setPurifierGear(gear))) return;
      } catch (error) {
        accLogError(ext, PURIFIER, 'set gear (debounced) failed', error);
      }
      // The gear is shown as set already, but a purifier that hasn't heard the command may still be off.
      await this.watch.lookForAccessories();
      const { purifierGear } = purifierOf(ext) ?? {};
      // If the gear has changed, the command has worked, or the user has chosen another one.
      if (!purifierGear || purifierGear !== this.formerGear) return;
    }
  }, GEAR_QUIET_MS);

  /** The gear that the purifier had before. */
  private formerGear?: string;

  constructor(
    private readonly ext: DeviceExtBase,
    private readonly watch: PurifierWatch,
  ) {}

  get isSupported(): boolean {
    return autoGearExtIds.includes(this.ext.id);
  }

  applyAutoPurifierGear(reason: string): void {
    const { ext } = this;
    const gear = purifierOf(ext)?.purifierGear;
    if (!gear || gear === 'C0') {
      accLog(ext, PURIFIER, `skip auto gear (${reason}), gear => ${gear || 'none'}`);
      return;
    }
    accLog(ext, PURIFIER, `auto switch to Auto gear (${reason}), from ${gear}`);
    this.formerGear = gear;
    (ext.events as AutoGearEvents).onAccessoriesConnectSuccess?.(AccessoryKind.other);
  }

  /** To be called when the machine has just been connected. */
  async refreshAccessoriesOnConnected(): Promise<void> {
    const { ext } = this;
    if (!this.isSupported) return;
    try {
      if (await this.isPurifierMissing()) accLog(ext, PURIFIER, 'refresh on device connected => no purifier');
    } catch (error) {
      accLogError(ext, PURIFIER, 'refresh on device connected failed', error);
    }
  }

  /** To be called when a job begins. */
  async autoPurifierGearOnProcessStart(): Promise<void> {
    const { ext } = this;
    if (!this.isSupported) return;
    try {
      if (await this.isPurifierMissing())
        accLog(ext, PURIFIER, 'skip auto gear (process start), no purifier');
      else this.applyAutoPurifierGear('process start');
    } catch (error) {
      accLogError(ext, PURIFIER, 'auto gear on process start failed', error);
    }
  }

  private async isPurifierMissing(): Promise<boolean> {
    return !(await this.watch.lookForAccessories())?.has(PURIFIER_INFO_KEY);
  }
}
