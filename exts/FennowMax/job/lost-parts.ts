import type { PartExt } from '../device/fennow-max-ext';
import { deviceErrorKeys, deviceExceptions } from '../device-errors';

const FAN = deviceErrorKeys.Qx_smoking_fan!;

/** By the alarm that the machine itself has for it. */
const parts = [
  [FAN, 'smokingFan'],
  [deviceErrorKeys.Qx_drawer_open!, 'drawerStatus'],
  [deviceErrorKeys.Qx_heighten_disconnect!, 'heightenStatus'],
] as const;

/**
 * What a job of this phone lacks while it burns. The machine tells a loss only once, which nobody may have heard, or the part
 * was lost before the machine's button was pressed.
 */
export class LostParts {
  /** Without the fan no job is sent. The others are needed where they were in place. */
  private readonly needed = new Set([FAN]);

  constructor(private readonly ext: PartExt<'deviceErrorManager' | 'onReceiveError'>) {}

  follow({ isFree, isBurning }: { isFree: boolean; isBurning: boolean }): void {
    for (const [code, part] of parts) {
      const isThere = this.ext.deviceInfo[part];
      // While nobody knows what the machine is at, nobody knows whether the part is needed.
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
