import { startLimit } from '@/common/timing';
import type { BoundDevice } from '../../cloud/account-messages';

type Listener = (device: BoundDevice) => void;

/** The machines that were added to the account, as the cloud reports them. */
export class BoundDeviceNotices {
  private latest: BoundDevice | undefined;
  /** All machines that were added since the binding began. */
  private readonly ids = new Set<string>();
  private readonly listeners = new Set<Listener>();

  record(device: BoundDevice): void {
    this.latest = device;
    this.ids.add(device.deviceId);
    for (const listener of this.listeners) listener(device);
    this.listeners.clear();
  }

  /** Must be called when a binding begins, as earlier notices are about other machines. */
  forget(): void {
    this.latest = undefined;
    this.ids.clear();
  }

  /** Undefined if another phone has added a machine at the same time: then nobody knows which of them is this one's. */
  get onlyId(): string | undefined {
    return this.ids.size === 1 ? this.latest?.deviceId : undefined;
  }

  get(): BoundDevice | undefined {
    return this.latest;
  }

  /** The next machine that is added, or undefined if none is in time. */
  next(timeout: number): Promise<BoundDevice | undefined> {
    return new Promise((resolve) => {
      const listener: Listener = (device) => {
        stopLimit();
        resolve(device);
      };
      const stopLimit = startLimit(timeout, () => {
        this.listeners.delete(listener);
        resolve(undefined);
      });
      this.listeners.add(listener);
    });
  }
}
