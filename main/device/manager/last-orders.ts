import { withTimeout } from '@/common/timing';
import type { Ext } from '@/ext-framework/contract/ext';
import { begunStages, LONGEST_REST_MS } from '@/ext-framework/contract/job-stages';
import type { DeviceItem } from '../list/device-item';
import { whileAlarmIsOff } from './alarm-visits';

/** So long a device that is left stays connected at most, unless its alarm is still off. */
const LIMIT_MS = 5000;
/**
 * The same for one that may still begin: a slow one takes up what it was ordered after 10 seconds, behind the first stop, and
 * one that was cancelled as it rested goes on later still.
 */
const LATE_LIMIT_MS = LONGEST_REST_MS + 5000;

interface Closing {
  closes: (() => void)[];
  /** The device or its user has left the account: no connection of theirs may go on. */
  isForGood: boolean;
}

/**
 * A job that is still made or sent would begin when nobody can stop it any more: the cloud carries orders on. The order to
 * go on with one that has begun is left to the device.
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
 * Devices that are left in the middle of what nobody could end afterwards, such as the marks of a calibration, for which
 * the flame alarm is off. Their connections are closed behind the orders that end it.
 */
export class LastOrders {
  private readonly closings = new Map<Ext, Closing>();

  /** `isAlarmOff` tells of a device whose alarm has to be switched on again. */
  constructor(private readonly isAlarmOff: (ext: Ext) => boolean) {}

  get exts(): Ext[] {
    return [...this.closings.keys()];
  }

  /** Closes at once where there is nothing to end. */
  close(ext: Ext, close: () => void, { isForGood = false } = {}): void {
    const known = this.closings.get(ext);
    if (known) {
      // It may leave the account as well, which ends more than its connection.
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

  /** At once for a device that hears no last orders: those know what it may still begin. */
  whenLeft(ext: Ext, act: () => void): void {
    const closing = this.closings.get(ext);
    if (closing) closing.closes.push(act);
    else act();
  }

  /** The user has gone, and with him his machines. */
  leaveForGood(): void {
    for (const closing of this.closings.values()) closing.isForGood = true;
  }

  isLeaving(device: Pick<DeviceItem, 'id' | 'sn'>): boolean {
    return this.find(device) !== undefined;
  }

  /** The user is back at a device. Its connection stays, and brings the rest of the orders. */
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
