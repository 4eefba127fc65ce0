import { expect, test, vi } from 'vitest';
import { nextTick, shallowRef } from 'vue';
import { EventEmitter } from '@/common/events';
import type { Ext } from '@/ext-framework/contract/ext';
import { ModuleService } from '@/main/shell/modules/module-service';
import { subscribeHost } from './host-events';

test('a message without the name of a machine is passed on only if it comes from the current one', async () => {
  const current = shallowRef('LR310:A');
  const distributeExtensionMessage = vi.fn();
  const [a, b] = ['A', 'B'].map((sn) => {
    const ext = Object.assign(new EventEmitter(), { instanceId: `LR310:${sn}` });
    subscribeHost(ext as unknown as Ext, {
      currentInstanceId: () => current.value,
      updateCurrentData() {},
      distributeExtensionMessage,
    });
    return ext as unknown as { emit(name: string, message: object): void };
  });
  const cleanCanvasBackdrop = vi.fn();
  vi.spyOn(ModuleService, 'editorService').mockReturnValue({ cleanCanvasBackdrop } as never);
  b!.emit('CLEAN_CANVAS_BACK_DROP', {});
  expect(cleanCanvasBackdrop).not.toHaveBeenCalled();
  a!.emit('CLEAN_CANVAS_BACK_DROP', {});
  expect(cleanCanvasBackdrop).toHaveBeenCalledOnce();
  const told = () => distributeExtensionMessage.mock.calls.splice(0).map(([message]) => message);
  const height = { eventType: 'ext:laserHead:z', payload: { z: 33.5, thickness: 10 } };
  const alarm = { eventType: 'ext:device:alarm', payload: {} };
  const request = { eventType: 'ext:need:calibration', payload: { type: 'redBlue' } };
  const cover = { eventType: 'ext:cm420:resetState', payload: { resetting: true } };
  const updates = [10, 20].map((progress) => ({ eventType: 'ext:update:firmware', payload: { progress } }));
  for (const message of [height, alarm, request, cover, ...updates]) b!.emit('EXTENSION_MESSAGE', message);
  expect(told()).toEqual([alarm]);
  a!.emit('EXTENSION_MESSAGE', height);
  expect(told()).toEqual([height]);
  // The user comes back to this machine, or has chosen it while it was still being connected.
  const turnTo = async (instanceId: string) => {
    current.value = instanceId;
    await nextTick();
    return told();
  };
  expect(await turnTo('LR310:B')).toEqual([height, request, cover, updates[1]]);
  expect(await turnTo('LR310:A')).toEqual([height]);
  b!.emit('EXTENSION_MESSAGE', request);
  b!.emit('disconnect', {});
  expect(await turnTo('LR310:B')).toEqual([height]);
  const head = { eventType: 'ext:cm420:laserHeadInfo', payload: { instanceId: 'LR310:A', type: 'PRINTER' } };
  a!.emit('EXTENSION_MESSAGE', head);
  expect(told()).toEqual([head]);
  expect(await turnTo('LR310:A')).toEqual([height, head]);
});
