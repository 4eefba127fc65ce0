import { safeCall } from '@/common/safe-call';

/** The analytics kit, if the app provides one. The page works the same without it. */
export interface AnalyticsKit {
  track(eventName: string, properties?: Record<string, unknown>): void;
  /** Sets properties that are added to all later events of the page. */
  registerPage(properties: Record<string, unknown>): void;
  bind(key: string, value: string): void;
  unbind(key: string, value: string): void;
}

declare global {
  var sensors: AnalyticsKit | undefined;
}

/** The current identity bindings. */
const analyticsBindings = new Map<string, string>();

const kit = globalThis.sensors;
if (kit) {
  // Events are sent before alarms are shown and machines are stopped. An error in the kit must not prevent that.
  for (const name of ['track', 'registerPage', 'bind', 'unbind'] as const) {
    const operation = kit[name] as (...args: unknown[]) => void;
    kit[name] = (...args: unknown[]) => safeCall(() => operation.apply(kit, args));
  }
  const { bind, unbind } = kit;
  kit.bind = (key, value) => {
    analyticsBindings.set(key, value);
    bind(key, value);
  };
  kit.unbind = (key, value) => {
    analyticsBindings.delete(key);
    unbind(key, value);
  };
}
