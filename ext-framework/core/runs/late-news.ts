import { isSameData } from '@/common/plain-data';
import { hasPassed } from '@/common/timing';

/** For how long after a change a machine may still report the former value. */
const OLD_NEWS_MS = 1000;

/** Finds the present value of a setting, also right after a change. */
export class LateNews {
  private readonly changes = new Map<string, { was: unknown; is: unknown; at: number }>();

  noteChange(name: string, was: unknown, is: unknown): void {
    this.changes.set(name, { was, is, at: Date.now() });
  }

  forget(name: string): void {
    this.changes.delete(name);
  }

  /** Gets what the machine reports. */
  async newest(name: string, told: unknown): Promise<unknown> {
    const change = this.changes.get(name);
    const mayBeOld = change && !hasPassed(OLD_NEWS_MS, change.at);
    const value = await told;
    return mayBeOld && isSameData(value, change.was) ? change.is : value;
  }
}
