import { afterEach, beforeEach, expect, test } from 'vitest';
import { KCanvas } from '../../index';
import type { PrintImageOptions } from './print-image';

let canvas: KCanvas;

beforeEach(async () => {
  canvas = new KCanvas({
    appConfig: { view: document.createElement('canvas'), width: 300, height: 300, resolution: 1 },
    viewportConfig: { worldWidth: 200, worldHeight: 200 },
  });
  await canvas.ready;
  const filled = { type: 'RECT', isFill: true, height: 10 };
  canvas.addDisplayToContainerByJSON([
    { ...filled, id: 'red', x: 40, y: 20, width: 60, layerColor: '#ff0000' },
    { ...filled, id: 'blue', x: 40, y: 80, width: 20, layerColor: '#0000ff' },
  ]);
});
afterEach(() => canvas.destroy());

const NAMES: Record<string, string> = {
  '0,0,0,0': '-',
  '255,0,0,255': 'red',
  '0,0,255,255': 'blue',
  '0,0,0,255': 'black',
  '255,255,255,255': 'white',
  '0,255,255,255': 'aqua',
};

/** Colours by name, at points in millimetres of the picture. */
function colorsOf(picture: HTMLCanvasElement, points: [number, number][]): string[] {
  const painter = picture.getContext('2d')!;
  return points.map(([x, y]) => {
    const color = painter.getImageData(x * 10, y * 10, 1, 1).data.join();
    return NAMES[color] ?? color;
  });
}

const print = (options: PrintImageOptions) =>
  canvas.exportPrintImg({ ...options, objShot: { scaleNum: 10, ...options.objShot } });

const TRIM = { trimSpace: { enabled: true, maxSpace: 10 } };
const BARS: PrintImageOptions = {
  worldSize: { width: 200, height: 200 },
  worldPadding: { left: 20, top: 0, right: 30, bottom: 0 },
  colorBar: {
    enabled: true,
    barWidth: 4,
    barColors: ['aqua', 'black'],
    position: 'left-right',
    maxExtension: 25,
  },
};

test('a long gap between objects is shortened, also in a picture upside down', async () => {
  const whole = await print({});
  expect(whole).toMatchObject({ x: 40, y: 20, width: 60, height: 70 });
  expect(whole.canvas).toBe(whole.shotRes.canvas);

  const trimmed = await print(TRIM);
  expect(trimmed).toMatchObject({ x: 40, y: 20, width: 60 });
  // Blank rows are looked for in thirds of a millimetre, and half a row belongs to the object.
  expect(Math.floor(trimmed.height)).toBe(30);
  expect(trimmed.canvas.height / 10).toBeCloseTo(trimmed.height);
  expect(
    colorsOf(trimmed.canvas, [
      [1, 9],
      [1, 11],
      [1, 21],
      [1, 29],
      [30, 25],
    ]),
  ).toEqual(['red', '-', 'blue', 'blue', '-']);

  const turned = await print({ ...TRIM, mirrorFlip: 'xy' });
  expect(
    colorsOf(turned.canvas, [
      [59, 1],
      [59, 9],
      [59, 11],
      [59, 21],
      [1, 29],
      [1, 5],
    ]),
  ).toEqual(['blue', 'blue', '-', 'red', 'red', '-']);
});

test('bars stand on the asked sides of the printed rows, however the picture is mirrored', async () => {
  for (const mirrorFlip of ['', 'x', 'y']) {
    const { canvas: picture, x, width, minContentRect } = await print({ ...TRIM, ...BARS, mirrorFlip });
    // 20 mm to the left margin; to the right one there would be 70.
    expect([x, width, picture.width]).toEqual([20, 105, 1050]);
    expect(minContentRect).toMatchObject({ x: 40, width: 60 });
    const rows = colorsOf(picture, [
      [1, 5],
      [3, 5],
      [102, 25],
      [104, 25],
      [1, 15],
      [10, 5],
    ]);
    expect(rows, mirrorFlip).toEqual(['aqua', 'black', 'aqua', 'black', '-', '-']);
  }
});

test('white ink lies under what is printed, in the same places', async () => {
  const options = { ...TRIM, ...BARS, mirrorFlip: 'x' };
  const points: [number, number][] = [
    [1, 5],
    [25, 5],
    [25, 25],
    [75, 25],
    [50, 15],
  ];
  const covered = await print({ ...options, binaryImg: { enabled: true } });
  expect(covered.binaryCanvas!.width).toBe(covered.canvas.width);
  expect(colorsOf(covered.binaryCanvas!, points)).toEqual(['black', 'black', 'white', 'black', 'white']);
  const bare = await print({ ...options, binaryImg: { enabled: true, excludeColorBar: true } });
  expect(colorsOf(bare.binaryCanvas!, points)).toEqual(['white', 'black', 'white', 'black', 'white']);
});

test('a picture brings its own white ink, except where something lies over it', async () => {
  const picture = document.createElement('canvas');
  Object.assign(picture, { width: 20, height: 10 });
  picture.getContext('2d')!.fillRect(0, 0, 20, 10);
  // Ink on the right half only.
  const ink = Uint8Array.from({ length: 200 }, (_, at) => (at % 20 < 10 ? 255 : 0));
  const data = URL.createObjectURL(new Blob([ink]));
  const [bitmap] = canvas.addDisplayToContainerByJSON([
    { type: 'BITMAP', base64: picture.toDataURL(), x: 40, y: 40, extraChannels: [{ name: 'W1', data }] },
    { type: 'RECT', isFill: true, x: 42, y: 42, width: 4, height: 4 },
  ]);
  await bitmap!.asyncRenderComputeTask();
  const { binaryCanvas } = await print({ binaryImg: { enabled: true, bitmapAreaType: 'spot-W1' } });
  expect(
    colorsOf(binaryCanvas!, [
      [1, 21],
      [4, 24],
      [15, 25],
      [1, 5],
    ]),
  ).toEqual(['white', 'black', 'black', 'black']);
});

test('the place that is reported moves, the picture does not', async () => {
  const alignTo = { targetRect: { x: 0, y: 0, width: 200, height: 10 }, anchor: 'center-top' };
  expect(await print({ alignTo })).toMatchObject({ x: 70, y: 0, width: 60 });
  expect(await print({ moveWholePositionTo: { x: 5, y: 6 } })).toMatchObject({ x: 5, y: 6 });
  await expect(canvas.exportPrintImg({ query: [] })).rejects.toThrow('nothing to print');
});
