/*
 * Checks device exceptions without a kit, and the order of kit calls when another device or the
 * current one reports.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { gtmDeviceException, registerAnalyticsDevice } from './tracking';

afterEach(() => {
  globalThis.sensors = undefined;
});

it('does nothing without the analytics kit', () => {
  expect(() => gtmDeviceException({ code: 1 }, { snCode: 'X' })).not.toThrow();
});

it("reports another device's exception under that device and returns to the current one", () => {
  const calls: string[] = [];
  // `bind` gets a key and a value, so its second argument is logged. `registerPage` gets one
  // object, of which the serial number and version are logged.
  const record = (name: string) =>
    vi.fn((first: unknown, second?: unknown) => {
      const page = first as { deviceInfo?: { snCode: string; version: string } };
      calls.push(
        `${name} ${page.deviceInfo ? `${page.deviceInfo.snCode} ${page.deviceInfo.version}` : (second ?? first)}`,
      );
    });
  globalThis.sensors = {
    track: vi.fn((name) => calls.push(name)),
    registerPage: record('page'),
    bind: record('bind'),
    unbind: vi.fn(),
  };
  registerAnalyticsDevice({ snCode: 'A', version: 200, showVersion: '2.1' });
  // B has only an `id`: the page's `snCode` is undefined, while the binding falls back on the id.
  // The number 7 is sent as text.
  gtmDeviceException({ code: 5 }, { id: 'B', version: 7 });
  expect(calls).toEqual([
    'page A 2.1',
    'bind A',
    'page undefined 7',
    'bind B',
    'deviceException',
    'page A 2.1',
    'bind A',
  ]);
  // The serial number equals that of the current device, so nothing is registered again and only
  // the event is sent.
  calls.length = 0;
  gtmDeviceException({ code: 5 }, { snCode: 'A' });
  expect(calls).toEqual(['deviceException']);
});
