/*
 * Runs the outline functions on a real canvas with a half transparent picture and a triangle,
 * first for named displays with offset 0, then for the whole scene with offset 2. A wide rectangle
 * is added last, to see the scale of the shot drop.
 */
import { expect, test } from 'vitest';
import { KCanvas } from '../../index';

test('pictures are traced in the pixels of their shot, shapes keep their paths', async () => {
  const canvas = new KCanvas({
    appConfig: { view: document.createElement('canvas'), width: 300, height: 300, resolution: 1 },
    viewportConfig: { worldWidth: 1000, worldHeight: 100 },
  });
  await canvas.ready;
  const picture = document.createElement('canvas');
  Object.assign(picture, { width: 40, height: 20 });
  // The left half stays transparent, so the traced outline has to begin in the middle of the
  // picture.
  picture.getContext('2d')!.fillRect(20, 0, 20, 20);
  canvas.addDisplayToContainerByJSON([
    { type: 'BITMAP', id: 'photo', base64: picture.toDataURL(), x: 10, y: 10 },
    { type: 'PATH', id: 'path', dPath: 'M0 0H20V10Z', x: 100, y: 10 },
  ]);

  const exact = await canvas.getSpecifiedOutlineEleInfo(0, ['photo', 'path']);
  expect(exact!.vectorData!.vectorDisplays).toMatchObject([{ type: 'PATH', x: 100, y: 10 }]);
  expect(exact!.bitmapData).toMatchObject({
    displaysBounds: { x: 10, y: 10, width: 40, height: 20 },
    bitmapScale: 10,
    potracePath: expect.stringMatching(/^M/),
  });
  const { bitmapData } = await canvas.getAllOutlineEleInfo(2);
  const places = bitmapData!.pathPointsList!.flat().map(({ x }) => x);
  // The opaque half begins 20 units from the left edge of the area, which at scale 10 is pixel
  // 200, and ends at 400.
  expect([Math.min(...places), Math.max(...places)].map(Math.round)).toEqual([200, 400]);

  // Too large for ten pixels per millimetre, so the shot's own scale counts.
  canvas.addDisplayToContainerByJSON([{ type: 'RECT', x: 0, y: 0, width: 1000, height: 10 }]);
  const { bitmapData: large } = await canvas.getAllOutlineEleInfo(2);
  expect(large!.bitmapScale * 1000).toBeCloseTo(large!.bitmapShot.oWidth, 0);
  expect(await canvas.getSpecifiedOutlineEleInfo(0, ['nobody'])).toBeUndefined();
  canvas.destroy();
});
