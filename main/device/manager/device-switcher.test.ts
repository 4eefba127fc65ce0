/*
 * Checks that a switch still activates the new device's extension when binding the project data
 * throws, and that the caller gets the error.
 */
import { expect, test, vi } from 'vitest';
import { shallowRef } from 'vue';
import type { Ext } from '@/ext-framework/contract/ext';
import { DeviceSwitcher } from './device-switcher';

test('a device whose project has unusable values is followed all the same', () => {
  const onActive = vi.fn();
  const switcher = new DeviceSwitcher({
    currentInstanceId: shallowRef(''),
    findExt: () => ({ onActive }) as unknown as Ext,
    bindProjectData() {
      throw new Error('no such mode');
    },
    resetReconnects() {},
  });
  expect(() => switcher.switchTo('LR330:SNA')).toThrow('no such mode');
  // Runs from the `finally` block, before the error reaches the caller.
  expect(onActive).toHaveBeenCalled();
});
