/*
 * Checks that hit testing of a bitmap goes by its painted pixels and not by its box.
 */
import { expect, test } from 'vitest';
import type { BitmapDisplay } from '../displays/bitmap/bitmap-display';
import { CanvasDriver } from '../testing/driver';

test('a tap on a transparent part of a picture reaches what lies below', async () => {
  const source = document.createElement('canvas');
  source.width = 40;
  source.height = 20;
  // Paints only x 20 to 40; the left half stays fully transparent.
  source.getContext('2d')!.fillRect(20, 0, 20, 20);
  const driver = new CanvasDriver().load([
    { id: 'below', type: 'RECT', x: 0, y: 0, width: 40, height: 20, isFill: true, zOrder: 1 },
    { id: 'picture', type: 'BITMAP', x: 0, y: 0, base64: source.toDataURL(), zOrder: 2 },
  ]);
  const { canvas } = driver;
  await (canvas.getViewportDisplayObjects()[1] as BitmapDisplay).asyncRenderComputeTask();
  // x 5 meets the transparent half and x 30 the painted one.
  const taken = [5, 30].map((x) => canvas.getMinAreaElementByPoint({ x, y: 10 })?.id);
  expect(taken).toEqual(['below', 'picture']);
  driver.destroy();
});
