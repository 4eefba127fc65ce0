import { withTimeout } from '@/common/timing';
import type { Ext } from '@/ext-framework/contract/ext';
import { begunStages, LONGEST_REST_MS } from '@/ext-framework/contract/job-stages';
import type { DeviceItem } from '../list/device-item';
import { whileAlarmIsOff } from './alarm-visits';

/** The longest that a device stays connected after the user has left it, unless its alarm is still off. */
const LIMIT_MS = 5000;
/**
 * The same for a device that may still begin something. A slow one takes up its order 10 seconds later, after the first
 * stop, and a job that was cancelled while it rested may go on even later.
 */
const LATE_LIMIT_MS = LONGEST_REST_MS + 5000;

interface Closing {
  closes: (() => void)[];
  /** The device has left the account, or the user has signed out, so the connection may not be used again. */
  isForGood: boolean;
}

/**
 * A job that is still being made or sent would begin when nobody can stop it any more, as the cloud delivers orders late. An
 * order to continue a job that has begun is left to the device.
 */
function takeBackJob({ job, orders }: Ext): Promise<unknown> | undefined {
  if (!orders.isSending('job', { orWithdrawn: true })) {
    job?.abandon();
    return job?.whenRestOver?.();
  }
  const goesOn = orders.isSending('job') && begunStages.includes(job?.state.stage ?? '');
  return goesOn ? undefined : job?.cancelUpload().finally(() => job.whenRestOver?.());
}

/**
 * Devices that the user leaves while something runs that could not be ended later, such as the marks of a calibration,
 * during which the flame alarm is off. Their connections are closed after the orders that end it.
 */
export class LastOrders {
  private readonly closings = new Map<Ext, Closing>();

  /** `isAlarmOff` tells whether a device's alarm still has to be switched on again. */
  constructor(private readonly isAlarmOff: (ext: Ext) => boolean) {}

  get exts(): Ext[] {
    return [...this.closings.keys()];
  }

  /** Closes at once if there is nothing to end. */
  close(ext: Ext, close: () => void, { isForGood = false } = {}): void {
    const known = this.closings.get(ext);
    if (known) {
      // The device may now leave the account as well, which ends more than its connection.
      known.closes.push(close);
      known.isForGood ||= isForGood;
      return;
    }
    const mayBegin = ext.frame?.isRunning || ext.orders.isSending(undefined, { orWithdrawn: true });
    const parked = ext.whenParked?.();
    const framed = ext.endFrameAndRuns?.();
    const job = takeBackJob(ext);
    const ends = [framed, job].filter((end) => end !== undefined);
    if (!ends.length && !parked && !this.mustWatchAgain(ext)) {
      close();
      return;
    }
    const closing = { closes: [close], isForGood };
    this.closings.set(ext, closing);
    const ended = this.whenEnded(ext, ends, mayBegin || job ? LATE_LIMIT_MS : LIMIT_MS);
    void Promise.allSettled([ended, parked]).then(() => {
      if (this.closings.get(ext) === closing) this.end(ext);
    });
  }

  /**
   * Acts when the device has got its last orders, or at once if there are none. Until then the app must not forget its job.
   */
  whenLeft(ext: Ext, act: () => void): void {
    const closing = this.closings.get(ext);
    if (closing) closing.closes.push(act);
    else act();
  }

  /** The user has signed out, so none of these connections may be used again. */
  leaveForGood(): void {
    for (const closing of this.closings.values()) closing.isForGood = true;
  }

  isLeaving(device: Pick<DeviceItem, 'id' | 'sn'>): boolean {
    return this.find(device) !== undefined;
  }

  /** The user has turned to a device again. Its connection stays, and also delivers the rest of the orders. */
  comeBack(device: Pick<DeviceItem, 'id' | 'sn'>): void {
    const ext = this.find(device);
    if (!ext) return;
    if (this.closings.get(ext)!.isForGood) this.end(ext);
    else this.closings.delete(ext);
  }

  private find({ id, sn }: Pick<DeviceItem, 'id' | 'sn'>): Ext | undefined {
    return this.exts.find(
      ({ deviceInfo }) => (id && deviceInfo.id === id) || (sn && deviceInfo.snCode === sn),
    );
  }

  private mustWatchAgain(ext: Ext): boolean {
    return ext.connected && this.isAlarmOff(ext);
  }

  private async whenEnded(ext: Ext, ends: readonly Promise<unknown>[], limit: number): Promise<void> {
    await withTimeout(Promise.allSettled(ends), limit).catch(() => undefined);
    await whileAlarmIsOff(() => this.mustWatchAgain(ext));
  }

  private end(ext: Ext): void {
    const { closes = [] } = this.closings.get(ext) ?? {};
    this.closings.delete(ext);
    for (const close of closes) close();
  }
}
