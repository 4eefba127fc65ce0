/*
 * Checks the effects on tiny pictures that are built from lists of colours. The operations change
 * a picture in place, so a test builds it, runs them and reads the pixels back. Exact colours are
 * expected where the result can be worked out by hand, otherwise only a direction or a limit.
 * Several tests deal with the surroundings of a subject, which must neither affect it nor be
 * burnt.
 */
import { expect, test } from 'vitest';
import { simpleCmyk } from './cmyk';
import { cmykHalftoneDots, grayHalftoneDots, separateCmykChannels } from './halftone';
import { type ImageOperation, runImageOperations } from './image-effects';
import { loadInkProfile } from './ink-profile';
import { LiveEffects } from './live-effects';
import type { PixelImage } from './pixel-image';
import { clearSimilarRegion } from './similar-region';

/**
 * Without a fourth number, the colour is opaque.
 */
type Color = readonly [number, number, number, number?];

/**
 * The colours are given row by row, and their number has to be a multiple of the width.
 */
const imageOf = (width: number, colors: readonly Color[]): PixelImage => ({
  width,
  height: colors.length / width,
  data: Uint8ClampedArray.from(colors.flatMap(([r, g, b, a = 255]) => [r, g, b, a])),
});
const colorsOf = ({ data }: PixelImage) =>
  Array.from({ length: data.length / 4 }, (_, at) => [...data.slice(4 * at, 4 * at + 4)]);

const gray = (value: number): Color => [value, value, value];

// Brightness 50 adds 200, so 100 and 240 both stop at 255. Saturation -50 leaves the middle
// between the largest and the smallest colour, (200 + 100) / 2 = 150, and not the mean of all
// three. Contrast skips clear pixels, and a comic style without a function changes nothing.
test.each<[ImageOperation, Color, Color]>([
  [{ name: 'brightness', value: 50 }, [10, 100, 240], [210, 255, 255]],
  [{ name: 'brightness', value: -50 }, [10, 100, 240], [0, 0, 40]],
  [{ name: 'colorInverted', value: true }, [10, 100, 240, 7], [245, 155, 15, 7]],
  [{ name: 'grayValue', value: [255, 0] }, gray(80), gray(80)],
  [{ name: 'grayValue', value: [100, 100] }, gray(80), gray(100)],
  [{ name: 'grayValue', value: [100, 200] }, gray(150), gray(127)],
  [{ name: 'sharpness', value: 50 }, [10, 100, 240], [10, 100, 240]],
  [{ name: 'saturation', value: -50 }, [200, 100, 100], gray(150)],
  [{ name: 'tone', value: 0 }, [10, 100, 240], [10, 100, 240]],
  [{ name: 'contrast', value: 20 }, [10, 100, 240, 0], [10, 100, 240, 0]],
  [{ name: 'binary', value: { threshold: 90 } }, gray(100), gray(255)],
  [{ name: 'binary', value: {} }, gray(100), gray(0)],
  [{ name: 'comic', value: 'comic9' }, [10, 100, 240], [10, 100, 240]],
])('%j makes %j to %j', (operation, before, after) => {
  const image = imageOf(1, [before]);
  runImageOperations(image, [operation]);
  expect(colorsOf(image)).toEqual(colorsOf(imageOf(1, [after])));
});

test('warm light takes the blue away, cold light the red', () => {
  const [warm, cold] = [-50, 50].map((value) => {
    const image = imageOf(1, [gray(200)]);
    runImageOperations(image, [{ name: 'temperature', value }]);
    return colorsOf(image)[0]!;
  });
  expect(warm![2]).toBeLessThan(50);
  expect(cold![0]).toBeLessThan(cold![2]!);
});

/** Dark on the left, bright on the right. */
const edge = () =>
  imageOf(
    32,
    Array.from({ length: 32 * 32 }, (_, at) => gray(at % 32 < 16 ? 60 : 190)),
  );
/**
 * Reads the red value in row 16, far from the upper and lower borders. Only for pictures that are
 * 32 pixels wide.
 */
const spreadAt = ({ data }: PixelImage, column: number) => data[4 * (16 * 32 + column)]!;

test('an edge gets softer or sharper, stays as a line or stands out', () => {
  const run = (operation: ImageOperation) => {
    const image = edge();
    runImageOperations(image, [operation]);
    return image;
  };
  // Column 15 is the last dark one, with 60 beside 190. Blurring pulls it up towards its
  // neighbour, sharpening pushes it further down. 50 is the neutral value.
  expect(spreadAt(run({ name: 'sharpness', value: 40 }), 15)).toBeGreaterThan(60);
  expect(spreadAt(run({ name: 'sharpness', value: 60 }), 15)).toBeLessThan(60);
  for (const operation of [
    { name: 'sketch', value: {} },
    { name: 'emboss', value: {} },
  ] as const) {
    const image = run(operation);
    // Column 3 lies in the even area, so the difference shows that the edge stands out from it.
    expect(Math.abs(spreadAt(image, 15) - spreadAt(image, 3))).toBeGreaterThan(20);
  }
  const dots = run({ name: 'halftone', value: { radius: 4 } });
  // Sums up the darkness of a half that is 16 columns wide, as single pixels only tell whether a
  // dot happens to be there.
  const inkIn = (from: number) =>
    colorsOf(dots).reduce(
      (sum, [value], at) => sum + (at % 32 >= from && at % 32 < from + 16 ? 255 - value! : 0),
      0,
    );
  expect(inkIn(0)).toBeGreaterThan(1.3 * inkIn(16));
});

test('the automatic strength returns the gamma that it has used', () => {
  const strengths = [{ gamma: 0.5 }, {}].map((value) =>
    runImageOperations(edge(), [{ name: 'autoStrength', value }]),
  );
  // A given gamma is returned as it is. Without one it is chosen by brightness, and 0.1 is the
  // lower limit of that choice.
  expect(strengths[0]!.gamma).toBe(0.5);
  expect(strengths[1]!.gamma).toBeGreaterThan(0.1);
});

test.each<ImageOperation>([
  { name: 'autoStrength', value: {} },
  { name: 'sketch', value: {} },
  { name: 'emboss', value: {} },
  { name: 'sharpness', value: 0 },
])('the background that was cut away from a photo does not change the result of %j', (operation) => {
  // A dark line in column 21, close to the cut at column 20. The clear pixels are stored as black,
  // so an effect that counted them would take the surroundings of the line for much darker than
  // they are.
  const subject = Array.from({ length: 32 * 32 }, (_, at) => gray(at % 32 === 21 ? 60 : 110));
  const cutOut = subject.map((color, at): Color => (at % 32 < 20 ? [0, 0, 0, 0] : color));
  const [whole, part] = [subject, cutOut].map((colors) => {
    const image = imageOf(32, colors);
    runImageOperations(image, [operation]);
    return spreadAt(image, 21);
  });
  expect(Math.abs(part! - whole!)).toBeLessThan(5);
});

test.each<[ImageOperation, bare: number]>([
  [{ name: 'sharpness', value: 25 }, 255],
  [{ name: 'sharpness', value: 45 }, 255],
  [{ name: 'autoStrength', value: {} }, 255],
  [{ name: 'autoStrength', value: { materialColor: 'dark' } }, 0],
])('%j leaves the material around the subject of a photo blank', (operation, bare) => {
  // The subject is a square of 16 by 16 pixels in the upper left corner.
  const isShown = (at: number) => at % 64 < 16 && at < 16 * 64;
  const image = imageOf(
    64,
    Array.from({ length: 64 * 64 }, (_, at) => gray(isShown(at) ? 100 : bare)),
  );
  runImageOperations(image, [operation]);
  // At least 24 pixels away from the subject, where a wide blur can still reach. Even a level of
  // 254 fails here, as a laser would burn it. On dark material the picture is inverted, so a bare
  // 0 has to end as 255.
  const isFar = (at: number) => at % 64 > 40 || at > 40 * 64;
  expect(new Set(colorsOf(image).flatMap(([level], at) => (isFar(at) ? level! : [])))).toEqual(
    new Set([255]),
  );
});

test('the dots along the edge of a photo that was cut out are as large as the others', () => {
  const cutOut = Array.from({ length: 64 * 64 }, (_, at): Color => (at % 64 < 28 ? [0, 0, 0, 0] : gray(220)));
  const sizes = grayHalftoneDots(imageOf(64, cutOut), 10, 0)[0]!.map(({ radius }) => radius);
  // Black from the clear pixels would enlarge the dots at the cut. An empty list fails as well, as
  // its largest and smallest values are opposite infinities.
  expect(Math.max(...sizes)).toBeCloseTo(Math.min(...sizes));
});

test('a region of one colour is cleared up to the line around it', () => {
  const image = imageOf(
    5,
    Array.from({ length: 15 }, (_, at) => gray(at % 5 === 2 ? 0 : 255)),
  );
  // Starts at the left border in the middle row and clears columns 0 and 1 in all three rows; the
  // black column 2 stops it.
  clearSimilarRegion(image, 0, 1, 10);
  expect(
    colorsOf(image)
      .map(([, , , alpha]) => (alpha ? 1 : 0))
      .join(''),
  ).toBe('001110011100111');
  clearSimilarRegion(image, 4, 0, 0);
  // Six pixels are clear from the first call. With 0 as the last argument, the second one adds
  // just the pixel where it starts.
  expect(colorsOf(image).filter(([, , , alpha]) => alpha === 0)).toHaveLength(7);
});

test('a moved slider gives the same picture as running all effects again', () => {
  // One object for all steps and both sources, so anything it wrongly kept from an earlier run
  // would show up in a later one.
  const live = new LiveEffects();
  const at = (sharpness: number, brightness: number): ImageOperation[] => [
    { name: 'sharpness', value: sharpness },
    { name: 'brightness', value: brightness },
    { name: 'colorInverted', value: true },
  ];
  // Moves a later slider, then an earlier one, then drops operations, up to an empty list, and
  // brings them back.
  const steps = [at(60, 5), at(60, 6), at(60, 7), at(70, 7), at(70, 7).slice(0, 1), [], at(70, 8)];
  for (const source of [edge(), imageOf(2, [gray(9), gray(99)])]) {
    for (const operations of steps) {
      // A copy, as the operations change the pixels and the source is needed again for the next
      // step.
      const image = { ...source, data: source.data.slice() };
      runImageOperations(image, operations);
      expect(live.run(source, source.width, operations).image.data).toEqual(image.data);
    }
  }
});

test('colours are split into the inks of a printer', () => {
  expect(simpleCmyk(255, 255, 255)).toEqual([0, 0, 0, 0]);
  // Black is a case of its own, as the formula would divide 0 by 0.
  expect(simpleCmyk(0, 0, 0)).toEqual([0, 0, 0, 1]);
  expect(simpleCmyk(255, 0, 0)).toEqual([0, 1, 1, 0]);
});

test('dots of ink follow the printer’s profile: black is more than a mix of colours, and paper stays blank', async () => {
  // Has to be finished before the dots are computed, as they depend on the profile.
  await loadInkProfile();
  const dots = (color: readonly [number, number, number]) =>
    cmykHalftoneDots(
      imageOf(
        24,
        Array.from({ length: 24 * 24 }, () => [...color, 255]),
      ),
      4,
    ).map((list) => list.reduce((largest, { radius }) => Math.max(largest, radius), 0));
  // The largest radius for each ink, or 0 for an ink without dots. Red is mixed from magenta and
  // yellow.
  const [cyan, magenta, yellow, black] = dots([255, 0, 0]);
  expect(Math.min(magenta!, yellow!)).toBeGreaterThan(2 * Math.max(cyan!, black!));
  expect(dots([0, 0, 0])[3]).toBeGreaterThan(2);
  expect(Math.max(...dots([255, 255, 255]))).toBeLessThan(0.5);
  const inksOf = (color: Color) => separateCmykChannels(imageOf(1, [color])).map(({ data }) => data[0]);
  expect(inksOf([255, 0, 0])).toEqual([0, 255, 255, 0]);
  // A clear pixel gets no ink, although its stored colour is black.
  expect(inksOf([0, 0, 0, 0])).toEqual([0, 0, 0, 0]);
});
