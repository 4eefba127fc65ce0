/*
 * Prints small designs on a real canvas in the browser and checks the result by its pixels and its
 * reported place. Each test starts with a new canvas that holds a red bar of 60 by 10 mm at (40,
 * 20) and a blue one of 20 by 10 mm at (40, 80); tests with a design of their own remove these or
 * ask for certain objects. The print helper fixes the scale at 10 pixels per millimetre, and the
 * helpers that read colours and ink count on that scale. Many checks run once per drawing mode, so
 * that the modes have to agree.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { canvasFit } from '../../displays/bitmap/canvas-fit';
import { imageToDataURL } from '../../displays/bitmap/image-conversion';
import { createCanvas } from '../../displays/bitmap/plain-canvas';
import { BitmapSizeLimit } from '../../displays/bitmap/texture-size';
import { KCanvas } from '../../index';
import { limitCanvases } from '../../testing/canvas-memory';
import type { PrintImageOptions } from './print-image';

// The spy keeps the real function at work until a test replaces it, as the one about designs that
// are too large does.
vi.mock('../../displays/bitmap/canvas-fit', { spy: true });

/**
 * The print helper reads this variable at each call, so it reaches the canvas of the current test.
 */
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
  // A pixel is read as "r,g,b,a": the point [1, 11] is pixel (10, 110). Colours without a name
  // come back as numbers, which also makes a failed comparison readable. Tests that print at
  // another scale have to read their pixels themselves.
  const painter = picture.getContext('2d')!;
  return points.map(([x, y]) => {
    const color = painter.getImageData(x * 10, y * 10, 1, 1).data.join();
    return NAMES[color] ?? color;
  });
}

/**
 * The inner spread keeps the scale of 10 when a test sets only the mode, and lets a test set
 * another scale.
 */
const print = (options: PrintImageOptions) =>
  canvas.exportPrintImg({ ...options, objShot: { scaleNum: 10, ...options.objShot } });

/**
 * The gap between the two bars runs from y = 30 to y = 80, so 50 mm shrink to 10 and the height
 * falls from 70 to about 30.
 */
const TRIM = { trimSpace: { enabled: true, maxSpace: 10 } };
/**
 * The design spans x = 40 to 100. On the left 20 mm remain up to the padding; on the right there
 * would be 200 - 30 - 100 = 70, which maxExtension cuts to 25. The two colours share the 4 mm of a
 * bar, 2 mm each.
 */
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
  // Without trimming or bars the shot's own canvas is handed out, not a copy.
  expect(whole.canvas).toBe(whole.shotRes.canvas);

  const trimmed = await print(TRIM);
  expect(trimmed).toMatchObject({ x: 40, y: 20, width: 60 });
  // Blank rows are looked for in thirds of a millimetre, and half a row belongs to the object.
  expect(Math.floor(trimmed.height)).toBe(30);
  expect(trimmed.canvas.height / 10).toBeCloseTo(trimmed.height);
  // Red takes the first 10 mm, the shortened gap the next 10 and blue the last 10. The last point
  // is right of the blue bar, which is only 20 mm wide.
  expect(
    colorsOf(trimmed.canvas, [
      [1, 9],
      [1, 11],
      [1, 21],
      [1, 29],
      [30, 25],
    ]),
  ).toEqual(['red', '-', 'blue', 'blue', '-']);

  // Turned both ways, blue comes first and at the right edge, from 40 to 60 mm, and red comes
  // last. The gap has to stay between them.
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
    // The bars widen the picture, but this rectangle still tells where the design itself lies.
    expect(minContentRect).toMatchObject({ x: 40, width: 60 });
    // The left bar covers 0 to 4 mm and the right one 101 to 105. Both start with aqua even when
    // the design is mirrored. The row at 15 mm lies in the gap and gets no bar, and the point at
    // 10 mm lies between the bar and the design.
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
  // Black stands for ink. The points are the colour bar, red, the empty place beside blue, blue
  // and the gap; as the picture is mirrored, blue is at the right end. Without the bar, only the
  // first point may change.
  expect(colorsOf(covered.binaryCanvas!, points)).toEqual(['black', 'black', 'white', 'black', 'white']);
  const bare = await print({ ...options, binaryImg: { enabled: true, excludeColorBar: true } });
  expect(colorsOf(bare.binaryCanvas!, points)).toEqual(['white', 'black', 'white', 'black', 'white']);
});

// The picture is 600 pixels wide. Trimmed, it is slightly higher than 300 rows, so 310 leaves it
// some room. The export has to reject here, since a result without its white ink could pass for a
// complete one.
test('a phone without memory for the white ink prints nothing, and not the colours alone', async () => {
  // The whole picture, and twice what is left of it without its gap.
  limitCanvases(600 * (700 + 2 * 310));
  await expect(print({ ...TRIM, binaryImg: { enabled: true } })).rejects.toThrow('too large');
});

test.each([
  ['changed', () => canvas.getViewportDisplayObjects(['blue'])[0]!.parseJSON({ x: 80 })],
  ['edited', () => canvas.updateSubEditMode('VECTOR_EDITOR', { display: 'blue' })],
])(
  'a print fails when the design is %s while it is read, and mixes no old and new parts',
  async (_, change) => {
    const binaryImg = {
      enabled: true,
      // The getter serves as a hook: the design changes at the very moment the export reads this
      // option, so the test needs no timing. The helper copies only the reference to binaryImg and
      // does not set the getter off.
      get bitmapAreaType() {
        change();
        return 'bounds';
      },
    };
    await expect(print({ binaryImg })).rejects.toThrow('changed while it was read');
  },
);

// Both stubs fail in silence: one paints nothing, the other leaves its buffer as it was. The
// export has to notice this from the pixels, and the expected message shows which of the two it
// noticed.
test.each([
  [
    'is too large for the canvas of the phone',
    'too large',
    () => vi.spyOn(CanvasRenderingContext2D.prototype, 'putImageData').mockReturnValue(undefined),
  ],
  [
    'loses the graphics card while it is painted',
    'context was lost',
    () => vi.spyOn(WebGL2RenderingContext.prototype, 'readPixels').mockReturnValue(undefined),
  ],
])('no design is printed blank that %s', async (_, failure, fail) => {
  // The browser reports neither of these failures.
  const call = fail();
  await expect(print(TRIM)).rejects.toThrow(failure);
  call.mockRestore();
});

// The shot has 600 * 700 = 420,000 pixels, which is over the first limit by itself. It fits the
// second one, but with the bars the width is 1050, and 1050 * 700 = 735,000 does not fit.
test.each([
  ['by itself', 300_000],
  ['with its bars', 600_000],
])(
  'a design that is too large %s for the canvas of the phone is printed as large, with fewer dots',
  async (_, most) => {
    const whole = await print({ ...TRIM, ...BARS });
    // The result is a factor for each side, hence the root: 735,000 pixels under a limit of
    // 600,000 give about 0.9. It never enlarges.
    vi.mocked(canvasFit).mockImplementation(({ width, height }) =>
      Math.min(1, Math.sqrt(most / (width * height))),
    );
    const { canvas: picture, shotRes, ...place } = await print({ ...TRIM, ...BARS });
    // The mock belongs to the whole file, so the replacement must not stay for later tests.
    vi.mocked(canvasFit).mockReset();
    // One percent is left for sides that are rounded to whole pixels.
    expect(picture.width * shotRes.canvas.height).toBeLessThan(1.01 * most);
    expect(picture.width / place.width).toBeCloseTo(shotRes.scaleNum, 1);
    // Fewer dots must not change the place or the size in millimetres, as these decide how large
    // the design comes out on paper.
    expect([place.x, place.width, place.height].map(Math.round)).toEqual(
      [whole.x, whole.width, whole.height].map(Math.round),
    );
  },
);

test.each([
  ['', undefined],
  [' that is too large for the device', 10],
])('a picture%s brings its own white ink, except where something lies over it', async (_, maxSize) => {
  // The limit is shared by all bitmaps, so it is lifted again as soon as this one has been
  // rendered under it.
  BitmapSizeLimit.maxSize = maxSize;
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
  BitmapSizeLimit.maxSize = undefined;
  const { binaryCanvas } = await print({ binaryImg: { enabled: true, bitmapAreaType: 'spot-W1' } });
  // The print starts at (40, 20), so the picture's corner is at [0, 20]. Its left half has no ink
  // at [1, 21], but at [4, 24] the rectangle lies over it and needs ink. At [15, 25] the picture's
  // own channel brings it, and [1, 5] is the red bar.
  expect(
    colorsOf(binaryCanvas!, [
      [1, 21],
      [4, 24],
      [15, 25],
      [1, 5],
    ]),
  ).toEqual(['white', 'black', 'black', 'black']);
});

// The photo claims 5000 by 4000 pixels, that is 20 million, while the stub below paints nothing on
// canvases above 4096 * 4096, about 16.8 million. The embedded image has only 5 by 4 pixels, which
// keeps the test quick.
test('a photo that the phone has no canvas for brings its own white ink, too', async () => {
  const [originWidth, originHeight] = [5000, 4000];
  const base64 = imageToDataURL(createCanvas({ width: 5, height: 4 }).canvas);
  // On the lower half only.
  const ink = new Uint8Array(originWidth * originHeight).fill(255, 0, (originWidth * originHeight) / 2);
  const extraChannels = [{ name: 'W1', data: URL.createObjectURL(new Blob([ink])) }];
  const photo = { type: 'BITMAP', id: 'photo', base64, originWidth, originHeight, extraChannels };
  canvas.addDisplayToContainerByJSON([{ ...photo, x: 0, y: 0, scale: { x: 0.001, y: 0.001 } }]);
  // The real method has to be taken before the spy replaces it, or the stub would call itself.
  const put = CanvasRenderingContext2D.prototype.putImageData as (...drawing: unknown[]) => void;
  const call = vi.spyOn(CanvasRenderingContext2D.prototype, 'putImageData');
  call.mockImplementation(function (this: CanvasRenderingContext2D, ...drawing: unknown[]) {
    if (this.canvas.width * this.canvas.height <= 4096 ** 2) put.apply(this, drawing);
  });
  const binaryImg = { enabled: true, bitmapAreaType: 'spot-W1' };
  const { binaryCanvas } = await print({ query: ['photo'], binaryImg });
  call.mockRestore();
  // At a scale of 0.001 the photo measures 5 by 4 mm, so 1 mm down is in the half without ink and
  // 3 mm down in the half with it.
  expect(
    colorsOf(binaryCanvas!, [
      [4, 1],
      [4, 3],
    ]),
  ).toEqual(['white', 'black']);
});

// The channel is all zeros, which means ink everywhere, and the mask keeps the left 10 of 20 mm.
// White at 15 mm can therefore only come from the mask.
test('white ink from a picture’s own channel is not printed where the picture is cut away', async () => {
  const base64 = imageToDataURL(createCanvas({ width: 20, height: 10 }).canvas);
  const extraChannels = [{ name: 'W1', data: URL.createObjectURL(new Blob([new Uint8Array(200)])) }];
  const mask = { type: 'RECT', offsetX: 0, offsetY: 0, width: 10, height: 10 };
  const [bitmap] = canvas.addDisplayToContainerByJSON([
    { type: 'BITMAP', base64, x: 40, y: 40, extraChannels, mask },
  ]);
  await bitmap!.asyncRenderComputeTask();
  const { binaryCanvas } = await print({ binaryImg: { enabled: true, bitmapAreaType: 'spot-W1' } });
  expect(
    colorsOf(binaryCanvas!, [
      [5, 25],
      [15, 25],
    ]),
  ).toEqual(['black', 'white']);
});

// The photo's render task is deliberately not awaited here: the export has to wait for it. The
// photo is black and inverted, so white proves that it was both loaded and inverted, where a
// missing photo would give "-".
test.each(['pixi', 'svg-canvas'] as const)(
  'a photo that was just added is printed whole: %s',
  async (mode) => {
    const { canvas: photo, context } = createCanvas({ width: 1000, height: 500 });
    context.fillRect(0, 0, 1000, 500);
    const base64 = imageToDataURL(photo);
    canvas.addDisplayToContainerByJSON([
      { type: 'BITMAP', id: 'photo', base64, x: 0, y: 0, width: 20, height: 10, colorInverted: true },
    ]);
    const { canvas: picture, ...size } = await print({ query: ['photo'], objShot: { mode } });
    expect(size).toMatchObject({ width: 20, height: 10 });
    expect(colorsOf(picture, [[10, 5]])).toEqual(['white']);
  },
);

// The photo shrinks to a tenth, so the line of 4 pixels becomes less than half a pixel wide.
// Picking single pixels would miss it in some rows.
test('a thin line of a large photo is printed without gaps', async () => {
  const { canvas: photo, context } = createCanvas({ width: 3000, height: 3000 });
  context.lineWidth = 4;
  context.moveTo(100, 0);
  context.lineTo(1700, 3000);
  context.stroke();
  const base64 = imageToDataURL(photo);
  canvas.addDisplayToContainerByJSON([
    { type: 'BITMAP', id: 'photo', base64, x: 0, y: 0, scale: { x: 0.01, y: 0.01 } },
  ]);
  const { canvas: picture } = await print({ query: ['photo'], objShot: { mode: 'svg-canvas' } });
  const { data } = picture.getContext('2d')!.getImageData(0, 0, picture.width, picture.height);
  // Every fourth value is an alpha, and its index divided by 4 and by the width gives the row. As
  // the line runs from top to bottom, each row has to appear in the set.
  const rows = new Set(
    [...data].flatMap((level, at) => (level > 0 && at % 4 === 3 ? Math.floor(at / 4 / picture.width) : [])),
  );
  expect(rows.size).toBe(picture.height);
});

test('a picture whose mask is being edited is printed as far as the mask leaves it', async () => {
  const mask = { type: 'RECT', offsetX: 10, offsetY: 0, width: 10, height: 20 };
  const base64 = imageToDataURL(createCanvas({ width: 40, height: 20 }).canvas);
  canvas.addDisplayToContainerByJSON([{ id: 'photo', type: 'BITMAP', x: 100, y: 100, base64, mask }]);
  await canvas.getViewportDisplayObjects(['photo'])[0]!.asyncRenderComputeTask();
  canvas.selectSpecDisplays(['photo']);
  canvas.selectedStartEditMaskAction();
  // This makes sure that the mask is really being edited; otherwise the size below would prove
  // nothing about that mode.
  expect(canvas.modeManager.curSubEditModeName).toBe('BITMAP_MASK');
  const { width, height } = await print({ query: ['photo'] });
  expect([width, height].map(Math.round)).toEqual([10, 20]);
});

test('the place that is reported moves, the picture does not', async () => {
  const alignTo = { targetRect: { x: 0, y: 0, width: 200, height: 10 }, anchor: 'center-top' };
  // Centred on 200 mm, a width of 60 starts at (200 - 60) / 2 = 70.
  expect(await print({ alignTo })).toMatchObject({ x: 70, y: 0, width: 60 });
  expect(await print({ moveWholePositionTo: { x: 5, y: 6 } })).toMatchObject({ x: 5, y: 6 });
  await expect(canvas.exportPrintImg({ query: [] })).rejects.toThrow('nothing to print');
});

/** Square millimetres, as much as the ink covers. */
function inkOf(picture: HTMLCanvasElement): number {
  // A pixel counts by its alpha, so smoothed edges add their share. Dividing by 255 gives full
  // pixels, and 100 of these make a square millimetre: the red bar gives 600.
  const { data } = picture.getContext('2d')!.getImageData(0, 0, picture.width, picture.height);
  let alpha = 0;
  for (let at = 3; at < data.length; at += 4) alpha += data[at]!;
  return alpha / 255 / 100;
}

const MODES = ['pixi', 'svg-canvas', 'svg', 'svg-canvas-new'] as const;
/**
 * With the fill hidden, only a stroke leaves ink.
 */
const PRINTED = { type: 'PATH', x: 20, y: 20, viewType: 'print', fill: { visible: false } };
/**
 * A frame of 80 by 50 mm with a hole of 40 by 30. The outlines measure 260 and 140 mm.
 */
const FRAME = { ...PRINTED, dPath: 'M0,0L80,0L80,50L0,50ZM20,10L60,10L60,40L20,40Z', fillRule: 'evenodd' };

// Only the red bar may leave ink, 60 * 10 = 600, with a tolerance of 5. The hidden shapes are a
// blue bar, a part of a component and a rectangle; the first print asks for red and blue alone and
// also checks that blue does not stretch the reported box.
test.each(MODES)('hidden shapes get no ink of any colour (%s)', async (mode) => {
  canvas.getViewportDisplayObjects(['blue'])[0]!.parseJSON({ visible: false, visibleState: false });
  const hidden = {
    type: 'RECT',
    id: 'hidden',
    x: 60,
    y: 20,
    width: 20,
    height: 20,
    isFill: true,
    visible: false,
  };
  canvas.addDisplayToContainerByJSON([
    { type: 'COMPONENT', offsetX: 0, offsetY: 80, template: [{ ...hidden, id: 'part' }] },
    { ...hidden, visibleState: false },
  ]);
  const query = canvas.getViewportDisplayObjects('all').map(({ id }) => id);
  const binaryImg = { enabled: true, bitmapAreaType: 'bounds' };
  const printed = await print({ query: [...query].slice(0, 2), objShot: { mode }, binaryImg });
  expect(inkOf(printed.canvas)).toBeCloseTo(600, -1);
  expect(printed).toMatchObject({ x: 40, y: 20, width: 60, height: 10 });
  expect(inkOf((await print({ objShot: { mode } })).canvas)).toBeCloseTo(600, -1);
});

// The ink is the same on each side, because what the corners of the outer edge gain or lose the
// corners of the hole make up for: 400 mm of outline at about 3.5 mm of stroke give 1400. With the
// hole stroked on the wrong side, the sum would be off by 8 * 3.5 * 3.5 = 98, more than the
// tolerance of 60.
test.each([
  ['inside', 0, 1400],
  ['centred', 0.5, 1400],
  ['outside', 1, 1400],
])('a stroke %s lies on that side of a hole, too', async (_name, alignment, ink) => {
  canvas.removeElements('all');
  canvas.updateDisplayConfig({ viewType: 'print' });
  const stroke = { visible: true, width: 10, color: 0xff0000, alignment };
  canvas.addDisplayToContainerByJSON([{ ...FRAME, fillRule: 'evenodd', stroke }]);
  for (const mode of ['pixi', 'svg-canvas', 'svg'] as const) {
    const { canvas: picture } = await print({ objShot: { mode } });
    expect(Math.abs(inkOf(picture) - ink), mode).toBeLessThan(60);
  }
});

test.each(['pixi', 'svg-canvas', 'svg'] as const)(
  'a thin line alone fills its picture (%s)',
  async (mode) => {
    // At 10 pixels per millimetre these are 4 pixels and less than half a pixel. The picture may
    // be less than one pixel higher than the line, and its first row must have ink.
    for (const height of [0.4, 0.04]) {
      canvas.removeElements('all');
      canvas.addDisplayToContainerByJSON([{ type: 'RECT', isFill: true, x: 40, y: 20, width: 60, height }]);
      const { canvas: picture } = await print({ objShot: { mode } });
      expect(picture.height / 10 - height).toBeLessThan(0.1);
      expect(colorsOf(picture, [[30, 0]])).not.toEqual(['-']);
    }
  },
);

test('a long, low design is printed in its whole length, also in WebKit, where SVG images have whole pixels', async () => {
  // Sizes in the markup are cut to whole pixels, as the title says of WebKit. Each part becomes a
  // string, so this suits only blobs made of text.
  const cut = (text: BlobPart) =>
    String(text).replace(
      /(width|height)="([\d.]+)px"/g,
      (_, side, length) => `${side}="${Math.floor(length)}px"`,
    );
  class WebKitBlob extends Blob {
    constructor(parts: BlobPart[], options?: BlobPropertyBag) {
      super(parts.map(cut), options);
    }
  }
  vi.stubGlobal('Blob', WebKitBlob);
  // Registered before the checks, so that the real Blob returns even if one of them fails.
  onTestFinished(() => void vi.unstubAllGlobals());
  canvas.removeElements('all');
  const red = { layerColor: '#ff0000', isFill: true };
  canvas.addDisplayToContainerByJSON([{ ...red, type: 'RECT', x: 40, y: 20, width: 100, height: 1.18 }]);
  const { canvas: picture } = await print({ objShot: { mode: 'svg-canvas' } });
  // The far end tells: if 11.8 pixels of height became 11 and the whole shrank in proportion, 100
  // mm would come out as about 93 and this point would be empty.
  expect(colorsOf(picture, [[99, 0.5]])).toEqual(['red']);
});

test('an outline’s gradient is mirrored with its shape', async () => {
  canvas.removeElements('all');
  canvas.updateDisplayConfig({ viewType: 'print' });
  const stop = (color: number, offset: number) => ({ color, alpha: 1, offset });
  // Two stops at 0.5 make a hard edge, so a point is either red or blue and no blend has to be
  // judged.
  const stops = [stop(0xff0000, 0), stop(0xff0000, 0.5), stop(0x0000ff, 0.5), stop(0x0000ff, 1)];
  const gradient = { type: 'linear', angle: 90, stops } as const;
  const stroke = { visible: true, width: 10, alignment: 0.5, paintType: 'gradient', gradient } as const;
  // From left to right, so the upper half stays red.
  const mirrored = { x: 80, angle: 180, skew: { x: Math.PI, y: 0 } };
  canvas.addDisplayToContainerByJSON([{ ...PRINTED, ...mirrored, dPath: 'M0,0L40,0L40,40L0,40Z', stroke }]);
  for (const mode of ['pixi', 'svg-canvas', 'svg'] as const) {
    const { canvas: picture } = await print({ objShot: { mode } });
    // The upper stroke has to be red and the lower one blue. A shape that was turned by 180
    // degrees instead of mirrored would show them the other way round.
    const colors = colorsOf(picture, [
      [20, 1],
      [20, 42],
    ]);
    expect(colors, mode).toEqual(['red', 'blue']);
  }
});

test('a stroke has a corner where its path ends in its beginning, as letters do', async () => {
  canvas.removeElements('all');
  canvas.updateDisplayConfig({ viewType: 'print' });
  const stroke = { visible: true, width: 10, color: 0xff0000, alignment: 0.5 };
  // The path returns to its start by a line and has no Z. Treated as open, it would end bluntly
  // there and leave the outer corner empty, which is where the point at 0.5 mm lies.
  canvas.addDisplayToContainerByJSON([{ ...PRINTED, dPath: 'M0,0L20,0L20,20L0,20L0,0', stroke }]);
  for (const mode of ['pixi', 'svg-canvas', 'svg'] as const) {
    expect(colorsOf((await print({ objShot: { mode } })).canvas, [[0.5, 0.5]]), mode).toEqual(['red']);
  }
});

test('a stroke has no hole around a small dot, such as that of a letter', async () => {
  canvas.removeElements('all');
  canvas.updateDisplayConfig({ viewType: 'print' });
  const stroke = { visible: true, width: 10, color: 0xff0000, alignment: 1 };
  const dot = 'M31,10C31,10.5 30.5,11 30,11S29,10.5 29,10S29.5,9 30,9S31,9.5 31,10Z';
  canvas.addDisplayToContainerByJSON([{ ...PRINTED, dPath: `M0,0L20,0L20,20L0,20Z${dot}`, stroke }]);
  for (const mode of ['pixi', 'svg-canvas', 'svg'] as const) {
    // The picture starts about 3.5 mm before the path, so this point is near (31.8, 10): within
    // the stroke and 0.8 mm outside the dot, whose radius is 1 around (30, 10).
    expect(colorsOf((await print({ objShot: { mode } })).canvas, [[35.3, 13.5]]), mode).toEqual(['red']);
  }
});

test('a faint stroke that crosses itself is as faint there in print as on the canvas', async () => {
  canvas.removeElements('all');
  canvas.updateDisplayConfig({ viewType: 'print' });
  const stroke = { visible: true, width: 10, color: 0xff0000, alpha: 0.5 };
  const circle = 'a16,16 0 1 1 32,0a16,16 0 1 1 -32,0Z';
  canvas.addDisplayToContainerByJSON([
    { ...PRINTED, dPath: `M0,16${circle}M16,16${circle}M8,16${circle}`, stroke },
  ]);
  // The first and the second one cross 24 mm to the right.
  const points: [number, number][] = [
    [1.76, 17.76],
    [25.76, 3.9],
  ];
  const [alone, crossing] = colorsOf((await print({})).canvas, points);
  expect(alone).toMatch(/^\d+,0,0,1/);
  // Painted twice, the crossing would have an alpha of about 191 instead of 128. That also starts
  // with a 1, so only this comparison tells them apart.
  expect(crossing).toBe(alone);
});

test('an outside stroke does not cover the gaps of a dense shape', async () => {
  canvas.removeElements('all');
  canvas.updateDisplayConfig({ viewType: 'print' });
  const stroke = { visible: true, width: 10, color: 0xff0000, alignment: 1 };
  const fill = { visible: true, color: 0 };
  // Two arms of 4 mm with a gap of 1 mm between them. The bottom edge goes back in 400 steps of
  // 0.0225, 9 mm in sum, which makes the path dense.
  const dPath = `M0,0H4V16H5V0H9V20${'h-0.0225'.repeat(400)}Z`;
  canvas.addDisplayToContainerByJSON([{ ...PRINTED, dPath, fill, stroke }]);
  for (const mode of ['pixi', 'svg-canvas'] as const) {
    // Less the stroke's 3.5 mm, the point is near (2, 5), inside the left arm, where the fill has
    // to stay visible.
    expect(colorsOf((await print({ objShot: { mode } })).canvas, [[5.5, 8.5]]), mode).toEqual(['black']);
  }
});

test('the outline of a letter does not cover the letter before it, on the canvas and in print', async () => {
  canvas.removeElements('all');
  canvas.updateDisplayConfig({ viewType: 'print' });
  const bbox = { minX: 0, minY: 0, maxX: 10, maxY: 10 };
  const glyph = { dPath: 'M0,0H10V-10H0Z', advanceWidth: 12, advanceHeight: 12, bbox };
  const fontInfo = { unitsPerEm: 1000, lineHeight: 12, ascent: 10, descent: -2, capHeight: 10, xHeight: 7 };
  const fontData = { fontInfo, glyphData: { I: glyph } };
  const stroke = { visible: true, width: 10, color: 0xff0000, alignment: 1 };
  const fill = { visible: true, color: 0 };
  canvas.addDisplayToContainerByJSON([{ type: 'TEXT', text: 'II', x: 40, y: 40, fontData, fill, stroke }]);
  for (const mode of ['pixi', 'svg-canvas'] as const) {
    // The letters are 10 wide and 12 apart, and the outline reaches 3.5 to each side. The first
    // point is in the outline left of the first letter. The second is at about 9.5, inside that
    // letter but within reach of the next one's outline, so it has to stay black. The third is
    // between the letters.
    const points: [number, number][] = [
      [1, 8],
      [13, 8],
      [14.5, 8],
    ];
    expect(colorsOf((await print({ objShot: { mode } })).canvas, points), mode).toEqual([
      'red',
      'black',
      'red',
    ]);
  }
});

test('a print fails when a photo is removed while it is waited for', async () => {
  const photo = Object.assign(document.createElement('canvas'), { width: 200, height: 100 });
  canvas.addDisplayToContainerByJSON([
    { type: 'BITMAP', id: 'photo', base64: photo.toDataURL(), x: 0, y: 0 },
  ]);
  // Not awaited, so that the photo is removed while the export is still under way.
  const printing = print({});
  canvas.removeElements(['photo']);
  await expect(printing).rejects.toThrow('changed');
});

test('a shape that is hidden while the print is prepared gets no white ink either', async () => {
  const printing = print({ binaryImg: { enabled: true, bitmapAreaType: 'bounds' } });
  // Unlike a removal, hiding at this stage does not fail the print: colours and white ink both
  // follow the new state, and only the red bar's box is left.
  canvas.toggleVisibleStateByIds(['blue']);
  expect(await printing).toMatchObject({ y: 20, height: 10 });
});

test('a small round gradient paints the ends of a long shape, too', async () => {
  canvas.removeElements('all');
  canvas.updateDisplayConfig({ viewType: 'print' });
  const stops = [0, 1].map((offset) => ({ offset, color: 0xff0000, alpha: 1 }));
  // The ellipse is tiny beside a bar of 90 mm, so the ends lie far beyond its last stop and have
  // to go on in that colour.
  const gradient = { type: 'radial', angle: 90, r: 0.02, ry: 0.05, stops } as const;
  const fill = { visible: true, paintType: 'gradient', gradient } as const;
  const bar = { type: 'RECT', x: 40, y: 20, width: 90, height: 4 };
  canvas.addDisplayToContainerByJSON([{ ...bar, fill, stroke: { visible: false } }]);
  expect(colorsOf((await print({})).canvas, [[1, 2]])).toEqual(['red']);
});

test('a gradient is as strong in print as on the canvas', async () => {
  canvas.removeElements('all');
  canvas.updateDisplayConfig({ viewType: 'print' });
  const stops = [0, 1].map((offset) => ({ offset, color: 0xff0000, alpha: 1 }));
  const gradient = { type: 'linear', stops } as const;
  const fill = { visible: true, paintType: 'gradient', alpha: 0.5, gradient } as const;
  canvas.addDisplayToContainerByJSON([{ ...FRAME, fill, stroke: { visible: false } }]);
  for (const mode of ['pixi', 'svg-canvas', 'svg'] as const) {
    // The name "red" stands for full alpha, so the fill's own alpha of 0.5 must not weaken a
    // gradient whose stops are opaque.
    expect(colorsOf((await print({ objShot: { mode } })).canvas, [[5, 5]]), mode).toEqual(['red']);
  }
});

test('a gradient lies the same way in print on a photo with a transparent part', async () => {
  canvas.removeElements('all');
  canvas.updateDisplayConfig({ viewType: 'print' });
  const { canvas: photo, context } = createCanvas({ width: 80, height: 20 });
  context.fillRect(0, 0, 20, 20);
  const stop = (color: number, offset: number) => ({ color, alpha: 1, offset });
  const stops = [stop(0xff0000, 0), stop(0xff0000, 0.9), stop(0x0000ff, 1)];
  // A narrow ellipse from the top left to the bottom right.
  const gradient = { type: 'radial', angle: 45, r: 0.5, ry: 0.1, stops } as const;
  const fill = { visible: true, paintType: 'gradient', gradient } as const;
  canvas.addDisplayToContainerByJSON([{ type: 'BITMAP', base64: imageToDataURL(photo), x: 0, y: 0, fill }]);
  for (const mode of ['pixi', 'svg-canvas', 'svg'] as const) {
    const { canvas: picture } = await print({ objShot: { mode } });
    // The gradient spans the opaque 20 by 20 mm, with its centre at (10, 10). Both points are 5.7
    // mm away from it: the first along the ellipse, which reaches 0.5 * 20 = 10 mm, the second
    // across it, where it ends after 2 mm.
    const colors = colorsOf(picture, [
      [14, 14],
      [14, 6],
    ]);
    expect(colors, mode).toEqual(['red', 'blue']);
  }
});

// The expected ink is that of the photo alone, 0.2 * 800 = 160, so even a thin stroke would exceed
// the tolerance of 0.5.
test('a faint photo has no outline, and so no stroke, in print as on the canvas', async () => {
  canvas.removeElements('all');
  canvas.updateDisplayConfig({ viewType: 'print' });
  const stops = [0, 1].map((offset) => ({ offset, color: 0xff0000, alpha: 1 }));
  const gradient = { type: 'linear', stops } as const;
  const stroke = { visible: true, paintType: 'gradient', gradient, width: 12, cap: 'square' } as const;
  const base64 = plainPhoto('rgb(0 0 255 / 0.2)', 40, 20);
  canvas.addDisplayToContainerByJSON([{ type: 'BITMAP', base64, x: 40, y: 40, stroke }]);
  for (const mode of ['pixi', 'svg-canvas'] as const)
    expect(inkOf((await print({ objShot: { mode } })).canvas), mode).toBeCloseTo(0.2 * 40 * 20, 0);
});

function plainPhoto(color: string, width: number, height: number): string {
  const photo = Object.assign(document.createElement('canvas'), { width, height });
  const painter = photo.getContext('2d')!;
  painter.fillStyle = color;
  painter.fillRect(0, 0, width, height);
  return photo.toDataURL();
}

test('a large photo made of dots is printed and burnt with visible dots', async () => {
  canvas.removeElements('all');
  const base64 = plainPhoto('#808080', 2400, 300);
  const record = { type: 'BITMAP', base64, x: 0, y: 0, width: 160, height: 20 };
  const [picture] = canvas.addDisplayToContainerByJSON([{ ...record, filterList: ['dot'] }]);
  await picture!.asyncRenderComputeTask();
  // Counts the steps from dark to light along a row, which does not depend on the picture's scale.
  // The largest count of ten rows is taken, as a row may run between the dots.
  const dotsIn = ({ data, width, height }: ImageData) => {
    const isLight = (x: number, y: number) => data[4 * (y * width + x)]! > 128;
    const dotsOf = (y: number) =>
      Array.from({ length: width - 1 }, (_, x) => !isLight(x, y) && isLight(x + 1, y)).filter(Boolean).length;
    return Math.max(...Array.from({ length: 10 }, (_, row) => dotsOf(Math.floor((row * height) / 10))));
  };
  const [job] = await canvas.getCanvasData();
  // The laser's picture goes through the same check as the prints, so both have to show the same
  // number of dots.
  const pictures: Record<string, ImageData> = { laser: job!.imageData as ImageData };
  for (const mode of ['pixi', 'svg-canvas', 'svg', 'svg-canvas-new'] as const) {
    const { canvas: printed } = await print({ objShot: { mode, scaleNum: 8 } });
    pictures[mode] = printed.getContext('2d')!.getImageData(0, 0, printed.width, printed.height);
  }
  for (const [name, pixels] of Object.entries(pictures)) {
    // Between 92 and 98 dots pass.
    expect(Math.abs(dotsIn(pixels) - 95), name).toBeLessThan(4);
  }
});

test('a picture that is shown as dots is printed as dots', async () => {
  canvas.removeElements('all');
  const base64 = plainPhoto('rgb(160, 120, 100)', 200, 100);
  const record = { type: 'BITMAP', base64, x: 0, y: 0, filterList: ['dot'] };
  const [picture] = canvas.addDisplayToContainerByJSON([record]);
  await picture!.asyncRenderComputeTask();
  for (const mode of ['pixi', 'svg-canvas', 'svg', 'svg-canvas-new'] as const) {
    // One pixel per millimetre gives each pixel of the photo one pixel in print, so dots are not
    // blurred by scaling.
    const { canvas: printed } = await print({ objShot: { mode, scaleNum: 1 } });
    const { data } = printed.getContext('2d')!.getImageData(0, 0, 200, 100);
    const tones = Array.from({ length: 200 * 100 }, (_, at) => data[4 * at]!);
    const share = (isTone: (tone: number) => boolean) => tones.filter(isTone).length / tones.length;
    // The photo's own red level is 160. Large shares of nearly black and nearly white pixels can
    // only come from the dots.
    expect(
      share((tone) => tone < 20),
      mode,
    ).toBeGreaterThan(0.25);
    expect(
      share((tone) => tone > 235),
      mode,
    ).toBeGreaterThan(0.25);
    // Each channel is compared with the red one of its pixel, and alpha is left out: the brown of
    // the photo must not tint the dots.
    expect(
      data.every((value, at) => at % 4 === 3 || Math.abs(value - data[at - (at % 4)]!) < 3),
      mode,
    ).toBe(true);
  }
});
