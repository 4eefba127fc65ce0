import { createTaggedLogger } from '@/common/log';

export const componentLog = createTaggedLogger('[component]');

/** Developers set it on the global object. */
const switches = globalThis as { debugComponent?: boolean };

/** Whole designs at every move of a slider: only for those who look for a fault. */
export function trace(...args: unknown[]): void {
  if (switches.debugComponent === true) componentLog.log(...args);
}
