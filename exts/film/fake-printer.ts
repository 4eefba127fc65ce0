/*
 * Builds a real extension on fake contexts and answers, marks it as connected and returns it with
 * a spy that keeps its toasts silent.
 */
import { vi } from 'vitest';
import type { DeviceApis } from '@/ext-framework/contract/device-api';
import type { Platform } from '@/ext-framework/contract/platform';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { pv230Definition } from '../PV230/definition';
import { FilmPrinterExt } from './device/film-printer-ext';

/** A connected printer without a machine or a host, for tests: `apis` are its answers. */
export function createFakePrinter(apis: Record<string, (request: never) => unknown> = {}) {
  // Outlives this call, so a test undoes it with `vi.unstubAllGlobals`.
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  const utils = {
    storage: () => ({ get: (_: string, fallback: unknown) => fallback, set() {} }),
    gtmDeviceException() {},
    taskManager: { getTaskById: () => undefined },
  };
  const contexts = fakeContexts({ appContext: { utils } });
  const ext = new FilmPrinterExt({ ...contexts, config: pv230Definition }, 'Mobile' as Platform);
  // The id exists only once the extension is built, so it joins the context afterwards.
  Object.assign(contexts.appContext, { instanceId: ext.instanceId });
  ext.apis = new Proxy(apis, {
    // With only `deviceSleep` given, `deviceWakeup` still resolves, to an empty object.
    get: (known, name: string) => async (request: never) => (known[name] ? known[name](request) : {}),
  }) as unknown as typeof ext.apis & DeviceApis;
  ext.connected = true;
  ext.deviceInfo = { connected: true };
  const toasts = vi.spyOn(ext, 'showToast').mockReturnValue(undefined);
  return { ext, toasts };
}
