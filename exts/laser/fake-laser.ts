import { afterEach, beforeEach, vi } from 'vitest';
import type { DeviceApis } from '@/ext-framework/contract/device-api';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { type LaserContexts, SabloMaxDevice } from './device/sablo-max-device';

interface FakeLaserOptions {
  appContext?: object;
  deviceContext?: object;
  /** Answers of the machine; everything else is answered with an empty record. */
  apis?: Record<string, (...request: never[]) => unknown>;
}

/** What lasers find on every page. `KWS` is there when the page runs inside the app. */
export function useFakePage({ isNative = false } = {}): void {
  beforeEach(() => {
    vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
    vi.stubGlobal('KWS', isNative ? {} : undefined);
  });
  afterEach(() => {
    vi.unstubAllGlobals();
  });
}

type LaserClass<L> = new (contexts: LaserContexts, platform: 'Mobile') => L;

/** A connected laser without a machine or a host: for tests, which put in place what they watch. */
export function createFakeLaser<L extends SabloMaxDevice = SabloMaxDevice>(
  Laser: LaserClass<L> = SabloMaxDevice as unknown as LaserClass<L>,
  { apis = {}, ...contexts }: FakeLaserOptions = {},
): L {
  const appContext = {
    utils: {
      storage: () => ({ get() {}, set() {} }),
      gtmDeviceException() {},
      getVYXStorage: () => '',
      taskManager: { tempTask: { gcode: 'task/gcode.txt' }, getTask: () => ({ id: '' }) },
    },
    ...contexts.appContext,
  };
  const ext = new Laser(fakeContexts({ ...contexts, appContext }), 'Mobile');
  ext.apis = new Proxy(apis, {
    get: (known, name: string) => async (request: never) => (known[name] ? known[name](request) : {}),
  }) as unknown as DeviceApis;
  ext.connected = true;
  ext.deviceInfo = { connected: true };
  return ext;
}
