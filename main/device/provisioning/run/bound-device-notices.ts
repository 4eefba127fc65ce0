import { startLimit } from '@/common/timing';
import type { BoundDevice } from '../../cloud/account-messages';

type Listener = (device: BoundDevice) => void;

/** The machine that came into the account last, as the cloud has told it. */
export class BoundDeviceNotices {
  private latest: BoundDevice | undefined;
  /** Since the binding began. */
  private readonly ids = new Set<string>();
  private readonly listeners = new Set<Listener>();

  record(device: BoundDevice): void {
    this.latest = device;
    this.ids.add(device.deviceId);
    for (const listener of this.listeners) listener(device);
    this.listeners.clear();
  }

  /** To be called when a binding begins: what was told before is about another machine. */
  forget(): void {
    this.latest = undefined;
    this.ids.clear();
  }

  /** Nothing when another phone has added a machine at the same time: nobody can tell which of them is this one's. */
  get onlyId(): string | undefined {
    return this.ids.size === 1 ? this.latest?.deviceId : undefined;
  }

  get(): BoundDevice | undefined {
    return this.latest;
  }

  /** The next one, or nothing when none comes in time. */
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
