/*
 * Builds an extension on fake contexts and links it to a simulated machine for one test.
 * createExtension comes first, and its result goes to linkForTest, which also registers the
 * clean-up.
 */
import { expect, onTestFinished, vi } from 'vitest';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { linkApp } from './join-extension';
import type { SimulatedMachine } from './simulated-machine';

type LinkedExt = DeviceExtBase & { deviceCmdParsing(): void };

/** For tests: the extension of an app that has stored nothing yet. */
export function createExtension<E = LinkedExt>(Ext: unknown, appContext: object = {}): E {
  const utils = {
    // Writes are dropped, so even a value set during the test reads as the fallback.
    storage: () => ({ get: (_: string, fallback: unknown) => fallback, set() {}, remove() {} }),
    gtmDeviceException() {},
    getVYXStorage: () => '',
    taskManager: {
      tempTask: { id: '', gcode: '' },
      getTask: () => ({ id: '' }),
      getTaskById: () => undefined,
    },
  };
  const fileHelper = { exists: async () => false, writeData: async () => undefined };
  // The spread is shallow: an appContext with its own utils replaces the whole set above.
  const contexts = fakeContexts({ appContext: { utils, ...appContext }, deviceContext: { fileHelper } });
  return new (Ext as new (...args: unknown[]) => E)(contexts, 'Mobile');
}

/** Connects the extension and the machine until the test ends. */
export async function linkForTest(ext: LinkedExt, machine: SimulatedMachine) {
  const link = linkApp(ext, machine);
  await link.findLink();
  onTestFinished(async () => {
    link.close();
    machine.setSwitches({ usb: false });
    machine.job.stop();
    // Waits until the machine has noticed the closing, so that the next test finds it without
    // connections and with no job.
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  return link;
}
