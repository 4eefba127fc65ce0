import { expect, test, vi } from 'vitest';
import type { Ext } from '@/ext-framework/contract/ext';
import { ModuleService } from '@/main/shell/modules/module-service';
import { showBackdrop } from './canvas-backdrop';

test('a picture is shown as address, as image, or in a record of one', () => {
  const updateCanvasBackdrop = vi.fn();
  vi.spyOn(ModuleService, 'editorService').mockReturnValue({ updateCanvasBackdrop } as never);
  class Image {}
  const image = new Image() as HTMLImageElement;
  for (const picture of ['data:,a', image, { img: image }, {}]) showBackdrop(picture, {} as Ext);
  expect(updateCanvasBackdrop.mock.calls.map(([, shown]) => shown)).toEqual(['data:,a', image, image]);
});
