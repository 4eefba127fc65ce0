/*
 * Checks which forms of picture reach the canvas, and that a photo goes away with its machine. The
 * editor is replaced by spies, and a ref plays the manager's current device, which the second test
 * switches.
 */
import { expect, test, vi } from 'vitest';
import { nextTick, shallowRef } from 'vue';
import { EventEmitter } from '@/common/events';
import type { Ext } from '@/ext-framework/contract/ext';
import { ModuleService } from '@/main/shell/modules/module-service';
import { showBackdrop } from './canvas-backdrop';
import { subscribeHost } from './host-events';

test('a picture is shown as address, as image, or in a record of one', () => {
  const updateCanvasBackdrop = vi.fn();
  vi.spyOn(ModuleService, 'editorService').mockReturnValue({ updateCanvasBackdrop } as never);
  // An instance of a class must not count as a record: its `img` would be undefined, and nothing
  // would be shown.
  class Image {}
  const image = new Image() as HTMLImageElement;
  // Four pictures, but three calls expected: the empty record has no image and is skipped.
  for (const picture of ['data:,a', image, { img: image }, {}]) showBackdrop(picture, {} as Ext);
  expect(updateCanvasBackdrop.mock.calls.map(([, shown]) => shown)).toEqual(['data:,a', image, image]);
});

test('the photo of one machine’s bed is removed when the user turns to another machine', async () => {
  const cleanCanvasBackdrop = vi.fn();
  const editor = { updateCanvasBackdrop() {}, cleanCanvasBackdrop };
  vi.spyOn(ModuleService, 'editorService').mockReturnValue(editor as never);
  const current = shallowRef('LR390:A');
  const machines = ['LR390:A', 'PV220:B'].map((instanceId) => {
    const ext = Object.assign(new EventEmitter(), { instanceId }) as unknown as Ext;
    subscribeHost(ext, { currentInstanceId: () => current.value } as never);
    return ext;
  });
  const removalsBehind = async (instanceId: string) => {
    current.value = instanceId;
    await nextTick();
    // Taking the calls out makes each count cover one switch only.
    return cleanCanvasBackdrop.mock.calls.splice(0).length;
  };
  showBackdrop('data:,a', machines[0]!);
  // Without a current device the photo stays, as the device may be back in a moment.
  expect(await removalsBehind('')).toBe(0);
  // The same machine has come back, so its photo stays.
  expect(await removalsBehind('LR390:A')).toBe(0);
  expect(await removalsBehind('PV220:B')).toBe(1);
  // The second machine's photo replaces the record of whose picture is shown, so turning back to
  // the first removes it.
  showBackdrop('data:,b', machines[1]!);
  expect(await removalsBehind('LR390:A')).toBe(1);
});
