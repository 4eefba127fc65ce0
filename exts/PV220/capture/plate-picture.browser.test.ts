/*
 * Paints photographs of a plate, puts them through the cropping and turning of the capture, and
 * reads colours back from the result. The painted plate is red with one blue corner at its top
 * left, so the place of the blue tells whether a picture was turned, and any grey in a corner
 * tells that the surroundings are still there. Colours are compared instead of bytes, because the
 * pictures are encoded as JPEG on the way.
 */
import { expect, test, vi } from 'vitest';
import { fittedSize } from '@/canvas/displays/bitmap/canvas-fit';
import { CisScanMode } from '../scan/scan-modes';
import type { UvPrinter } from '../uv-printer';
import { CaptureFailure } from './capture-codes';
import { rotateForDtg, showBehindDesign } from './plate-picture';

// With `spy`, the real `fittedSize` keeps working, and a single test can replace it for one call.
vi.mock('@/canvas/displays/bitmap/canvas-fit', { spy: true });

const MARGIN = 10;

/** Two pixels for each mm: a red plate with a blue corner at its top left, and grey around it. */
async function photograph(width: number, height: number): Promise<Blob> {
  // A plate of 330 x 420 mm gives 700 x 880 pixels, 20 of them on each side for the margin.
  const canvas = new OffscreenCanvas(2 * (width + 2 * MARGIN), 2 * (height + 2 * MARGIN));
  const context = canvas.getContext('2d')!;
  const fill = (color: string, ...place: [number, number, number, number]) => {
    context.fillStyle = color;
    context.fillRect(...place);
  };
  fill('grey', 0, 0, canvas.width, canvas.height);
  fill('red', 2 * MARGIN, 2 * MARGIN, 2 * width, 2 * height);
  fill('blue', 2 * MARGIN, 2 * MARGIN, 40, 40);
  return canvas.convertToBlob({ type: 'image/jpeg', quality: 1 });
}

async function read(picture: Blob) {
  const bitmap = await createImageBitmap(picture);
  const { width, height } = bitmap;
  const context = new OffscreenCanvas(width, height).getContext('2d')!;
  context.drawImage(bitmap, 0, 0);
  const colorAt = (x: number, y: number) => {
    const [red = 0, , blue = 0] = context.getImageData(x, y, 1, 1).data;
    // Grey has about 128 in each channel, so it passes neither limit, even after JPEG has shifted
    // the values a little.
    return red > 200 ? 'red' : blue > 200 ? 'blue' : 'grey';
  };
  const [right, bottom] = [width - 5, height - 5];
  return {
    width,
    height,
    corners: [colorAt(4, 4), colorAt(right, 4), colorAt(4, bottom), colorAt(right, bottom)],
  };
}

test.each([
  [CisScanMode.LARGE_BOARD, 330, 420],
  [CisScanMode.SMALL_BOARD, 330, 122],
])('the photo behind the design shows only the plate: %s', async (mode, width, height) => {
  const updateCanvasBackImg = vi.fn();
  const ext = { updateCanvasBackImg, instanceId: 'PV220:1' } as unknown as UvPrinter;
  await showBehindDesign(ext, await photograph(width, height), mode);
  const [{ img, ...place }] = updateCanvasBackImg.mock.calls[0]!;
  expect(place).toEqual({ targetWidth: width, targetHeight: height });
  // For the large plate, 20 pixels go from each edge of 700 x 880, which leaves 660 x 840, still
  // two pixels for each mm.
  expect(await read(await (await fetch(img)).blob())).toEqual({
    ...{ width: 2 * width, height: 2 * height },
    corners: ['blue', 'red', 'red', 'red'],
  });
});

test.each([
  ['', 1],
  [', also one whose picture is too large for the canvas of the phone', 0.5],
])('the plate for textiles is turned around%s', async (_, fit) => {
  // Stands in for a canvas limit: at 0.5 the turned picture has half the width and height, and the
  // turn has to follow that smaller size.
  vi.mocked(fittedSize).mockImplementationOnce(({ width, height }) => ({
    width: fit * width,
    height: fit * height,
  }));
  const turned = await rotateForDtg({} as UvPrinter, await photograph(330 - 2 * MARGIN, 420 - 2 * MARGIN));
  // The painted plate measures 310 x 400 mm, or 620 x 800 pixels. The margin is cut off here
  // because turning keeps it; at 0.5 it is 10 pixels wide.
  const [margin, width, height] = [2 * MARGIN * fit, 620 * fit, 800 * fit];
  const bitmap = await createImageBitmap(turned, margin, margin, width, height);
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext('2d')!.drawImage(bitmap, 0, 0);
  // The corners are listed top left, top right, bottom left, bottom right. Half a turn moves the
  // blue from the first to the last; a mere mirroring would leave it in the second or third.
  expect((await read(await canvas.convertToBlob())).corners).toEqual(['red', 'red', 'red', 'blue']);
});

test('a photo of the plate that can’t be turned is refused, not shown unturned', async () => {
  const ext = { logError() {} } as unknown as UvPrinter;
  await expect(rotateForDtg(ext, new Blob(['no picture']))).rejects.toBeInstanceOf(CaptureFailure);
});
