/*
 * Checks that gtmDeviceException does not throw although every method of the kit does.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { gtmDeviceException } from './tracking';

afterEach(() => {
  globalThis.sensors = undefined;
});

test('an analytics kit that fails keeps no alarm back', async () => {
  const fail = () => {
    throw new Error('the kit is broken');
  };
  globalThis.sensors = { track: fail, registerPage: fail, bind: fail, unbind: fail };
  // The bindings module wraps the kit while it is being evaluated, so it must be loaded anew after
  // the kit is set.
  vi.resetModules();
  await import('./bindings');
  expect(() => gtmDeviceException({ code: 'FIRE' }, { snCode: 'A' })).not.toThrow();
});
