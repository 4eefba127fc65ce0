/*
 * Draws the strips on a test canvas with a fake extension and checks that they follow the form's
 * strip position.
 */
import { expect, it } from 'vitest';
import { CanvasDriver } from '@/canvas/testing/driver';
import { createFakeExt } from '@/ext-framework/core/fake-ext';
import type { PageMarginPlugin } from './page-margin-plugin';
import { showPageMargins } from './page-margins';

it('shades the strips that the design leaves to the printer, and only those', () => {
  const { canvas } = new CanvasDriver();
  const form: Record<string, unknown> = { frameWidth: 356, frameHeight: 460, stripPosition: 'right' };
  const ext = createFakeExt();
  ext.dataSource = {
    currentDeviceData: { mode: 'LASER_PLANE' },
    currentModeData: form,
    canvasManager: { canvas },
  } as never;
  // Each call draws again and reads back everything on the plugin, so strips left over from the
  // call before would show up too.
  const shown = () => {
    showPageMargins(ext);
    const { rect } = canvas.getPluginByName('LASER_PLANE') as unknown as PageMarginPlugin;
    return rect!.children.map(({ x, width, height }) => [x, width, height]);
  };
  // A strip is 8 wide, so the right one starts at 356 − 8 = 348.
  expect(shown()).toEqual([[348, 8, 460]]);
  form.stripPosition = 'left-right';
  expect(shown()).toEqual([
    [0, 8, 460],
    [348, 8, 460],
  ]);
  // Strips of width 0 aren't added at all, hence an empty list.
  form.stripPosition = 'none';
  expect(shown()).toEqual([]);
  canvas.unRegisterPluginByName('LASER_PLANE');
});
