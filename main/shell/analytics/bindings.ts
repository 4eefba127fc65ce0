import { safeCall } from '@/common/safe-call';

/** The analytics kit, where the app brings one: the page works the same without it. */
export interface AnalyticsKit {
  track(eventName: string, properties?: Record<string, unknown>): void;
  /** Sets properties that go along with every later event of the page. */
  registerPage(properties: Record<string, unknown>): void;
  bind(key: string, value: string): void;
  unbind(key: string, value: string): void;
}

declare global {
  var sensors: AnalyticsKit | undefined;
}

/** The identity bindings that are in force. */
const analyticsBindings = new Map<string, string>();

const kit = globalThis.sensors;
if (kit) {
  // Events are told ahead of alarms and stops, which a kit that fails must not keep back.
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
