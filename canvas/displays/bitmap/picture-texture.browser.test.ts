import { autoDetectRenderer, Container, type WebGLRenderer } from 'pixi.js';
import { expect, test } from 'vitest';
import { createDisplayFn } from '../all-displays';
import { extractDisplayToCanvas } from '../extract-display';
import { createCanvas } from './image-conversion';

const WIDTH = 3000;
const HEIGHT = 1500;

/** Every second column is black, which no smaller copy can show. */
function stripes(): string {
  const { canvas, context } = createCanvas({ width: WIDTH, height: HEIGHT });
  for (let x = 0; x < WIDTH; x++) {
    context.fillStyle = x % 2 ? 'black' : 'white';
    context.fillRect(x, 0, 1, HEIGHT);
  }
  return canvas.toDataURL();
}

test('the graphics card has whole photos only while they show more than a small copy, what is painted is whole', async () => {
  const renderer = (await autoDetectRenderer({
    preference: 'webgl',
    width: 400,
    height: 400,
  })) as WebGLRenderer;
  const photo = createDisplayFn('BITMAP', { base64: stripes() })!;
  await photo.asyncRenderComputeTask();
  const view = new Container({ children: [photo] });
  const stage = new Container({ children: [view] });
  const frame = (x: number, scale: number) => {
    view.x = x;
    view.scale.set(scale);
    renderer.render(stage);
    return Math.max(...renderer.texture.managedTextures.map((texture) => texture?.pixelWidth ?? 0));
  };
  const small = 1024;
  expect(frame(0, 0.1)).toBe(small);
  // Not while a finger zooms.
  expect([frame(0, 0.9), frame(0, 1), frame(0, 1)]).toEqual([small, small, WIDTH]);
  expect([frame(-WIDTH - 1, 1), frame(-WIDTH - 1, 1)]).toEqual([small, small]);

  const { canvas } = extractDisplayToCanvas(renderer, photo);
  const { data } = canvas.getContext('2d')!.getImageData(0, HEIGHT - 1, WIDTH, 1);
  const columns = Array.from({ length: WIDTH }, (_, x) => data[4 * x]);
  expect(columns).toEqual(columns.map((_, x) => (x % 2 ? 0 : 255)));
  expect(frame(0, 0.1)).toBe(small);
  renderer.destroy();
});
