import { createTaggedLogger } from '@/common/log';

export const componentLog = createTaggedLogger('[component]');

/** Developers set `debugComponent` on the global object. */
const switches = globalThis as { debugComponent?: boolean };

/** Only logs when that is set, as whole designs would be logged at every step of a slider. */
export function trace(...args: unknown[]): void {
  if (switches.debugComponent === true) componentLog.log(...args);
}
