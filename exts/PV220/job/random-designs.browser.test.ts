/*
 * Prepares randomly drawn designs with the real processing code and compares the result with what
 * the design itself predicts. The first group paints the expected plate from the boxes, rebuilds
 * the printed one from the prepared pictures and their places, and compares both square by square.
 * The second group prepares five elements together, then each by itself, and expects equal print
 * parameters. The randomness is seeded, so a failing seed gives the same design again.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { UvSku } from '../model/hardware';
import { type FakeElement, openOnPrinter } from './fake-printer';
import { newCanvas } from './print-images';
import type { ElementSettings } from './print-settings';

afterEach(() => vi.unstubAllGlobals());

const DESIGNS = 40;
const FRAME = { frameWidth: 16, frameHeight: 12 };

/** Settings by which prints differ, so that not all of them become one picture. */
const kinds: Pick<FakeElement, 'processingType' | 'customize'>[] = [
  { customize: { inkMode: 'WC' } },
  { customize: { inkMode: 'WC', 'inkLayer-1': 2 } },
  { customize: { inkMode: 'C' } },
  { processingType: 'BITMAP_RELIEF_PRINT', customize: { inkMode: 'WC', printThickness: 0.2 } },
];

/** Answers random numbers below a limit. The same seed gives the same numbers. */
function randomBy(seed: number) {
  // The seed must not be 0 or a multiple of the modulus, or each number would be 0. The products
  // stay below 2^53 and are therefore exact. Seed 7919 first gives 133094633, so a limit of 8
  // answers 1.
  let last = seed;
  return (limit: number) => {
    last = (last * 16_807) % 2_147_483_647;
    return last % limit;
  };
}

/** Boxes of whole millimetres, each of its own colour, also at the edges of the frame and beyond. */
function drawDesign(below: (limit: number) => number): FakeElement[] {
  // The order of the calls decides the design: another call in between changes what each seed
  // draws. x runs from -4 to 17 and y from -4 to 13, so a box may lie wholly outside the frame.
  return Array.from({ length: 1 + below(8) }, (_, at) => ({
    ...{ id: `element-${at}`, zOrder: at, fill: `rgb(${at * 25 + 10} 90 200)` },
    ...{ x: below(22) - 4, y: below(18) - 4, width: 1 + below(7), height: 1 + below(7) },
    ...kinds[below(kinds.length)],
  }));
}

type Plate = Map<string, number>;

/** The red value in the middle of each square millimetre. */
function plateOf(redAt: (x: number, y: number) => number | undefined): Plate {
  const plate: Plate = new Map();
  for (let x = 0.5; x < FRAME.frameWidth; x++) {
    for (let y = 0.5; y < FRAME.frameHeight; y++) {
      const red = redAt(x, y);
      // Bare squares get no entry, so a plate without any print has size 0.
      if (red !== undefined) plate.set(`${x} ${y}`, red);
    }
  }
  return plate;
}

/** Only what the frame shows is mirrored. */
function canvasOf(elements: readonly FakeElement[], isMirrored: boolean): Plate {
  const { frameWidth, frameHeight } = FRAME;
  const shown = elements.filter(
    ({ x, y, width, height }) => x < frameWidth && x + width > 0 && y < frameHeight && y + height > 0,
  );
  // The mirror axis is the middle of the shown span, cut to the frame. With nothing shown, the
  // span is infinite, but no box is found and the plate stays empty.
  const left = Math.max(0, Math.min(...shown.map(({ x }) => x)));
  const right = Math.min(frameWidth, Math.max(...shown.map(({ x, width }) => x + width)));
  return plateOf((plateX, y) => {
    const x = isMirrored ? left + right - plateX : plateX;
    // A box at x 10 with width 7 gives left 10 and right 16. Plate position 9.5 then reads x 16.5,
    // which is in the box but beyond the frame, so it must stay bare.
    if (x < 0 || x > frameWidth) return undefined;
    const top = shown.findLast(
      (box) => x > box.x && x < box.x + box.width && y > box.y && y < box.y + box.height,
    );
    // The index comes from the full list, because the fill colours were numbered before the
    // filter.
    return top && elements.indexOf(top) * 25 + 10;
  });
}

/** What the printer prints from its files, one picture on top of the other. */
async function print(elements: FakeElement[], imagePrinting: boolean): Promise<Plate> {
  const settings = { ...FRAME, imagePrinting };
  const { ext, files, processing } = await openOnPrinter({ mode: 'UV_PRINT', settings, elements });
  await processing.parseData({ isWalkBorder: false });
  const prints = await Promise.all(
    processing.uvElements.map(async ({ printPos, reliefPara }) => {
      const picture = await createImageBitmap(
        await files.read2Blob(`${ext.previewPath}/${reliefPara.imgName}`),
      );
      const { context } = newCanvas(picture.width, picture.height);
      context.drawImage(picture, 0, 0);
      return { ...printPos, pixels: context.getImageData(0, 0, picture.width, picture.height) };
    }),
  );
  return plateOf((x, y) => {
    const reds = prints.map(({ pixels, ...place }) => {
      // From millimetres to pixels: at x 2.5, a picture 40 pixels wide placed at 2 with width 4
      // gives column 5.
      const column = Math.floor(((x - place.x) * pixels.width) / place.width);
      const row = Math.floor(((y - place.y) * pixels.height) / place.height);
      const isInside = column >= 0 && row >= 0 && column < pixels.width && row < pixels.height;
      const at = (row * pixels.width + column) * 4;
      // A fully transparent pixel counts as no print, so the picture beneath shows through.
      return isInside && pixels.data[at + 3] ? pixels.data[at] : undefined;
    });
    return reds.findLast((red) => red !== undefined);
  });
}

const seeds = Array.from({ length: DESIGNS }, (_, at) => at + 1);

test.for(seeds)('the print of design %i looks like the canvas', async (seed) => {
  const below = randomBy(seed * 7919);
  const elements = drawDesign(below);
  const isMirrored = below(2) === 1;
  const expected = canvasOf(elements, isMirrored);
  // A refused design becomes its error code, which is the expected result when the frame shows
  // nothing.
  const printed = await print(elements, isMirrored).catch(({ code }) => code);
  expect(printed).toEqual(expected.size ? expected : 'NO_PROCESSABLE_ELEMENT');
});

const usual = { inkMode: 'WC', imageCorrection: false };
/**
 * The empty entry stands twice, which makes elements with equal settings more frequent.
 */
const flat: ElementSettings[] = [
  ...[{}, {}, { 'inkLayer-1': 3 }, { inkMode: 'CW' }, { inkMode: 'WCV' }, { imageCorrection: true }],
  ...[{ inkMode: 'WCV', glossType: 'fluorescentRed' }, { whiteInkType: 'HW' }, { whiteEdgeReduction: 0.1 }],
];
const raised: ElementSettings[] = [
  ...[{}, {}, { printThickness: 1 }, { smoothness: 3 }, { inverted: true }, { sidePrintColor: true }],
];

/** The settings that matter for a print on a turning object, by a printer with two UV heads. */
const looks = Object.entries({ VECTOR_PRINT: flat, VECTOR_TEXTURE_PRINT: raised }).flatMap(
  ([processingType, settings]) =>
    settings.map((own) => ({ processingType, customize: { ...usual, ...own } })),
);

/** How each element is printed, wherever it lies. */
async function readLooks(elements: FakeElement[]) {
  const design = { mode: 'ROTATE_ATTACHMENT', settings: { frameWidth: 100, frameHeight: 100 }, elements };
  const { ext, files, processing } = await openOnPrinter(design, { sku: UvSku.DOUBLE_UV });
  await processing.parseData({ isWalkBorder: false });
  const slices: object[] = await files.read2JSON(`${ext.previewPath}/slice_param.json`);
  // The place and the index depend on the rest of the design, so they are left out of the
  // comparison.
  return processing.uvElements.flatMap(({ id: ids, index, printPos: _place, reliefPara, ...look }) => {
    const { smoothness, edge_color, layerCount } = reliefPara;
    const slice = { ...slices[index], input_dir: '', output_dir: '' };
    // Elements that share one picture have their ids joined by a plus sign. Each gets its own
    // entry here, so it can be compared with its print alone.
    return ids.split('+').map((id) => ({ id, ...look, smoothness, edge_color, layerCount, slice }));
  });
}

test.for(seeds.slice(0, 15))('each element of design %i is printed as if it were alone', async (seed) => {
  const below = randomBy(seed * 7919);
  const elements = Array.from({ length: 5 }, (_, at): FakeElement => {
    // The boxes are 5 wide and start 6 apart, so they never overlap.
    const place = { x: at * 6, y: 5, width: 5, height: 4 };
    return { id: `element-${at}`, zOrder: at, ...place, ...looks[below(looks.length)] };
  });
  const together = await readLooks(elements);
  for (const element of elements) {
    expect(together.filter(({ id }) => id === element.id)).toEqual(await readLooks([element]));
  }
});
