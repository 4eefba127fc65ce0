import { withTimeout } from '@/common/timing';
import type { Ext } from '@/ext-framework/contract/ext';
import type { DeviceItem } from '../list/device-item';

/** So long a device that is left stays connected at most. */
const LIMIT_MS = 5000;

/**
 * Devices that are left in the middle of what nobody could end afterwards, such as the marks of a calibration, for which
 * the flame alarm is off. Their connections are closed behind the orders that end it.
 */
export class LastOrders {
  private readonly closings = new Map<Ext, () => void>();

  get exts(): Ext[] {
    return [...this.closings.keys()];
  }

  /** Closes at once where there is nothing to end. */
  close(ext: Ext, close: () => void): void {
    if (this.closings.has(ext)) return;
    const ending = ext.endFrameAndRuns?.();
    if (!ending) {
      close();
      return;
    }
    // What is still being sent would otherwise begin on a machine that nobody follows.
    ext.job?.abandon();
    const finish = () => {
      if (this.closings.get(ext) !== finish) return;
      this.closings.delete(ext);
      close();
    };
    this.closings.set(ext, finish);
    withTimeout(ending, LIMIT_MS).then(finish, finish);
  }

  /** Somebody connects the device anew, whose connection must not be the one that is closed. */
  finish({ id, sn }: Pick<DeviceItem, 'id' | 'sn'>): void {
    for (const [{ deviceInfo }, finish] of [...this.closings]) {
      if ((id && deviceInfo.id === id) || (sn && deviceInfo.snCode === sn)) finish();
    }
  }
}
