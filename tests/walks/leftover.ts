import { isSameData } from '@/common/plain-data';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { Machine } from '@/sim/machines/machine';

const activities = ['move', 'make', 'care', 'feed', 'update', 'reset'] as const;

/** The offsets of the lights have another form once they were written. */
const plain = (setting: unknown) =>
  typeof setting === 'string' ? setting.replace(/^M531(.*)[RBP]$/, '$1') : setting;

/**
 * What the app still blocks, or has not yet restored on the machine. Empty once everything is in order. `before` are the
 * machine's settings from before the first order.
 */
export function leftoverOf(
  { turns, runs }: Pick<DeviceExtBase, 'turns' | 'runs'>,
  { configs, mode, isInMode }: Machine,
  before: Readonly<Record<string, unknown>>,
): string {
  const busy = activities.filter((activity) => turns.isAt(activity));
  const changed = Object.keys(before)
    .filter((name) => name !== 'taskId' && !isSameData(plain(configs[name]), plain(before[name])))
    .map((name) => `${name} ${JSON.stringify(configs[name])}`);
  const left = [
    busy.length > 0 && `the app is still at ${busy}`,
    runs.isUnderWay() && 'the app has a run under way',
    isInMode && `the machine is still in ${mode}`,
    changed.length > 0 && `the machine still has ${changed}`,
  ];
  return left.filter(Boolean).join('; ');
}
