import type { PartExt } from '../device/fennow-max-ext';
import { deviceErrorKeys, deviceExceptions } from '../device-errors';

const FAN = deviceErrorKeys.Qx_smoking_fan!;

/** Each part with the alarm that the machine itself has for it. */
const parts = [
  [FAN, 'smokingFan'],
  [deviceErrorKeys.Qx_drawer_open!, 'drawerStatus'],
  [deviceErrorKeys.Qx_heighten_disconnect!, 'heightenStatus'],
] as const;

/**
 * Warns if a part is missing while this phone's job is burning. The machine reports a loss only once, and the app may have
 * missed that, or the part was taken out before the machine's button was pressed.
 */
export class LostParts {
  /** The fan is always needed, as without it no job is sent. The others count if they were in place before. */
  private readonly needed = new Set([FAN]);

  constructor(private readonly ext: PartExt<'deviceErrorManager' | 'onReceiveError'>) {}

  follow({ isFree, isBurning }: { isFree: boolean; isBurning: boolean }): void {
    for (const [code, part] of parts) {
      const isThere = this.ext.deviceInfo[part];
      // While the machine's state is unknown, nobody can tell whether the part is needed.
      const isLost = isThere === false && (isFree || isBurning);
      if (isThere || (isFree && code === FAN)) this.needed.add(code);
      else if (isLost && this.needed.delete(code) && isBurning) this.tell(code);
    }
  }

  private tell(code: string): void {
    const { ext } = this;
    const isShown = ext.deviceErrorManager.errorModalList.some((error) => error.code === code);
    if (!isShown) ext.onReceiveError(deviceExceptions[code]!);
  }
}
