/*
 * Compares what the display canvas draws with what the browser draws from equivalent SVG, pixel by
 * pixel and with some tolerance. Both pictures are brought to one size and read as raw pixels,
 * then the differences are counted by sample, so that a failure names the shape. The tests share
 * one view, and each loads its own records first.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { loadPathGeometryKit } from '@/canvas/kit/path-kit';
import { DesignView } from './design-view';
import { CELL, COLUMNS, DESIGN_HEIGHT, DESIGN_WIDTH, sampleRecords, samples, samplesAsSvg } from './samples';

/**
 * Pixels per millimetre. The world's scale and the size of the SVG both come from it, so the two
 * pictures cover each other.
 */
const SCALE = 4;
const width = DESIGN_WIDTH * SCALE;
const height = DESIGN_HEIGHT * SCALE;
/**
 * How far colours may differ, of 256. Two renderers smooth edges differently, and lines of one pixel are nothing but edges.
 */
const SAME_COLOR = 24;
/**
 * A line of one pixel may fall on one dark row in one picture and on two paler rows in the other,
 * so lines need more room.
 */
const SAME_LINE = 100;

let view: DesignView;

beforeAll(async () => {
  await loadPathGeometryKit();
  view = await DesignView.create(document.createElement('canvas'), width, height);
  view.world.scale.set(SCALE);
});
afterAll(() => view.destroy());

function pixelsOf(source: CanvasImageSource): Uint8ClampedArray {
  const context = new OffscreenCanvas(width, height).getContext('2d')!;
  // Without a white ground, transparent parts of the SVG would read as black.
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  context.drawImage(source, 0, 0);
  return context.getImageData(0, 0, width, height).data;
}

async function drawnByBrowser(svg: string): Promise<Uint8ClampedArray> {
  const image = new Image();
  image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`;
  // An image can't be drawn before it is decoded.
  await image.decode();
  return pixelsOf(image);
}

function drawnByCanvas(): Uint8ClampedArray {
  view.render();
  return pixelsOf(view.renderer.canvas as HTMLCanvasElement);
}

/** Counts, for each sample, the pixels that the other picture has neither at the same place nor right beside it. */
function differences(
  one: Uint8ClampedArray,
  other: Uint8ClampedArray,
  tolerance = SAME_COLOR,
): Record<string, number> {
  const found: Record<string, number> = {};
  // Leaves out the outermost pixels, as isNear() reads the neighbours on every side.
  for (let y = 1; y < height - 1; y++) {
    for (let x = 1; x < width - 1; x++) {
      // Both directions are needed. If only the other picture has a thin line, a white pixel here
      // still lies between its white and its black; only the look from the line's own pixel finds
      // the difference.
      if (isNear(one, other, x, y, tolerance) && isNear(other, one, x, y, tolerance)) continue;
      // Pixel 170,170 lies in column 1 of row 1, as 170 / 4 / 40 is 1.06, and so in cell 7. Cells
      // of the last row that hold no sample get the fallback name.
      const cell = Math.floor(y / SCALE / CELL) * COLUMNS + Math.floor(x / SCALE / CELL);
      const name = samples[cell]?.name ?? 'beside the samples';
      found[name] = (found[name] ?? 0) + 1;
    }
  }
  return found;
}

/** Whether each channel of the pixel lies within those of the other picture's pixels around it. */
function isNear(
  one: Uint8ClampedArray,
  other: Uint8ClampedArray,
  x: number,
  y: number,
  tolerance: number,
): boolean {
  // Alpha is left out, as the white ground makes it the same everywhere.
  for (let channel = 0; channel < 3; channel++) {
    const value = one[4 * (y * width + x) + channel]!;
    let low = 255;
    let high = 0;
    for (let dy = -1; dy <= 1; dy++) {
      for (let dx = -1; dx <= 1; dx++) {
        const around = other[4 * ((y + dy) * width + x + dx) + channel]!;
        low = Math.min(low, around);
        high = Math.max(high, around);
      }
    }
    if (value < low - tolerance || value > high + tolerance) return false;
  }
  return true;
}

test('the print view looks like the same shapes in SVG, also after the records were written back and loaded again', async () => {
  const expected = await drawnByBrowser(samplesAsSvg(SCALE));
  view.load(sampleRecords, 'print');
  expect(differences(drawnByCanvas(), expected)).toEqual({});
  view.load(view.save(), 'print');
  expect(differences(drawnByCanvas(), expected)).toEqual({});
});

test('the laser view draws the outlines of the same shapes', async () => {
  // Style rules win over the attributes in the markup. The non-scaling stroke keeps lines one
  // pixel wide although the viewBox is enlarged four times.
  const lines =
    '*{fill:none!important;stroke:#000!important;stroke-width:1px!important;clip-path:none!important;stroke-opacity:1!important;vector-effect:non-scaling-stroke}';
  // A string pattern replaces only the first match, here the end of the root tag, so the style
  // lands inside the SVG.
  const svg = samplesAsSvg(SCALE).replace('>', `><style>${lines}</style>`);
  const outlines = sampleRecords.map((record) => ({ ...record, isFill: false, layerColor: '#000000' }));
  view.load(outlines, 'laser');
  expect(differences(drawnByCanvas(), await drawnByBrowser(svg), SAME_LINE)).toEqual({});
});

test('a design is there again after the graphics context was lost', async () => {
  view.load(sampleRecords, 'print');
  const before = drawnByCanvas();
  await new Promise<void>((resolve) => view.loseContext(50, resolve));
  expect(differences(drawnByCanvas(), before)).toEqual({});
});
