/*
 * Sets up a real `UvPrinterExt` on top of stubbed globals and contexts, so that tests run the true
 * code against made-up answers. The globals have to be in place before the printer is made, since
 * its constructor already reads `localStorage`. Reports take the way of real ones, through
 * `deviceCmdParsing`.
 */
import { vi } from 'vitest';
import type { DeviceApis } from '@/ext-framework/contract/device-api';
import type { Platform } from '@/ext-framework/contract/platform';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { UvPrinterExt } from './device/uv-printer-ext';
import { type PushTopic, SOCKET_MESSAGE_URL_MAP } from './model/push-topics';

type Answer = (request: never) => unknown;

/** A connected printer without a machine or a host, for tests: `apis` are its answers. */
export function createFakeUvPrinter(apis: Record<string, Answer> = {}) {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (name: string) => stored.get(name) ?? null,
    setItem: (name: string, value: string) => void stored.set(name, value),
  });
  // Without a database, which would wait for a clock that stands still, and without the records of other tests.
  vi.stubGlobal('indexedDB', undefined);
  BaseProcessManager.setTaskStore(new ProcessingTaskStore());
  const utils = {
    storage: () => ({ get: (_: string, fallback: unknown) => fallback, set() {} }),
    gtmDeviceException() {},
    taskManager: {},
  };
  const contexts = fakeContexts({ appContext: { utils } });
  const ext = new UvPrinterExt(contexts, 'Mobile' as Platform);
  // The id exists only once the printer has been made, so it is added to the context afterwards.
  Object.assign(contexts.appContext, { instanceId: ext.instanceId });
  ext.apis = new Proxy(apis, {
    // A call without an answer of its own gives `{}`, so a test names only those it cares for. As
    // the function is async, an answer that throws becomes a rejected promise, like a failed
    // request.
    get: (known, name: string) => async (request: never) => (known[name] ? known[name](request) : {}),
  }) as unknown as typeof ext.apis & DeviceApis;
  ext.connected = true;
  ext.deviceInfo = { connected: true, currentDeviceMode: 'Idle', currentStatus: 'IDLE' };
  const push = (topic: PushTopic, data?: unknown) =>
    ext.deviceCmdParsing({ method: 'REPORT', data: { [SOCKET_MESSAGE_URL_MAP[topic]]: data } });
  return { ext, push, stored };
}
