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
  private readonly closings = new Map<Ext, (() => void)[]>();

  get exts(): Ext[] {
    return [...this.closings.keys()];
  }

  /** Closes at once where there is nothing to end. */
  close(ext: Ext, close: () => void): void {
    const others = this.closings.get(ext);
    if (others) {
      // It may leave the account as well, which ends more than its connection.
      others.push(close);
      return;
    }
    const ending = ext.endFrameAndRuns?.();
    if (!ending) {
      close();
      return;
    }
    // What is still being sent would otherwise begin on a machine that nobody follows.
    ext.job?.abandon();
    const closes = [close];
    this.closings.set(ext, closes);
    const end = () => {
      if (this.closings.get(ext) === closes) this.end(ext);
    };
    withTimeout(ending, LIMIT_MS).then(end, end);
  }

  /** Somebody connects the device anew, whose connection must not be the one that is closed. */
  finish({ id, sn }: Pick<DeviceItem, 'id' | 'sn'>): void {
    for (const ext of this.exts) {
      const { deviceInfo } = ext;
      if ((id && deviceInfo.id === id) || (sn && deviceInfo.snCode === sn)) this.end(ext);
    }
  }

  private end(ext: Ext): void {
    const closes = this.closings.get(ext) ?? [];
    this.closings.delete(ext);
    for (const close of closes) close();
  }
}
