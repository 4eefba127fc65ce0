import { isSameData } from '@/common/plain-data';
import { hasPassed } from '@/common/timing';

/** So long a machine may still tell what a setting was before a change. */
const OLD_NEWS_MS = 1000;

/** Tells what a setting is, right behind its change as well. */
export class LateNews {
  private readonly changes = new Map<string, { was: unknown; is: unknown; at: number }>();

  noteChange(name: string, was: unknown, is: unknown): void {
    this.changes.set(name, { was, is, at: Date.now() });
  }

  forget(name: string): void {
    this.changes.delete(name);
  }

  /** Takes what the machine tells. */
  async newest(name: string, told: unknown): Promise<unknown> {
    const change = this.changes.get(name);
    const mayBeOld = change && !hasPassed(OLD_NEWS_MS, change.at);
    const value = await told;
    return mayBeOld && isSameData(value, change.was) ? change.is : value;
  }
}
