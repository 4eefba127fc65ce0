import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { fittedSize } from '../../displays/bitmap/canvas-fit';
import { imageSize, toStoredPicture } from '../../displays/bitmap/image-conversion';
import { loadImage } from '../../displays/bitmap/load-image';
import { assertTakesPixels, createCanvas, releaseCanvas } from '../../displays/bitmap/plain-canvas';
import { invertMatrix, matrixToArray, multiplyMatrices } from '../../geometry/matrix';
import type { Matrix } from '../../geometry/types';
import { readHref } from './clean-svg';
import { imageMatrix } from './view-boxes';

/**
 * A picture used as a mask: its brightness is the opacity of other pictures. Files converted from PDF cut out photos in this
 * way.
 */
export interface PictureMask {
  image: SVGImageElement;
  toDrawing: Matrix;
}

/** Applies an opacity to the picture's pixels, as its record has no field for that. */
export async function fadePicture(
  display: BitmapDisplay,
  { opacity, masks, toDrawing }: { opacity: number; masks: readonly PictureMask[]; toDrawing: Matrix },
): Promise<void> {
  const picture = display.getTextureImageSource();
  if (!picture) return;
  const { canvas, context } = createCanvas(imageSize(picture));
  context.globalAlpha = opacity;
  context.drawImage(picture, 0, 0);
  context.globalAlpha = 1;
  context.globalCompositeOperation = 'destination-in';
  for (const { image, toDrawing: fromImage } of masks) {
    const light = await loadImage(readHref(image)).catch(() => undefined);
    if (!light) continue;
    const size = imageSize(light);
    const fromLight = multiplyMatrices(fromImage, imageMatrix(image, size));
    context.setTransform(...matrixToArray(multiplyMatrices(invertMatrix(toDrawing), fromLight)));
    const opacities = asOpacity(light);
    context.drawImage(opacities, 0, 0, size.width, size.height);
    releaseCanvas(opacities);
  }
  assertTakesPixels(canvas);
  const { width: originWidth, height: originHeight } = imageSize(picture);
  // The stored picture may be smaller if the device can't handle the original. Its place stays the same.
  display.parseJSON({ base64: toStoredPicture(canvas).base64, originWidth, originHeight });
  releaseCanvas(canvas);
  await display.ready;
}

/** Converts a mask to opacity. Some files write it as grey levels, others as the opacity itself. */
function asOpacity(light: HTMLImageElement): HTMLCanvasElement {
  // Reduced to what the device can paint. A blank mask would leave the photo unmasked.
  const { canvas, context } = createCanvas(fittedSize(imageSize(light)));
  context.drawImage(light, 0, 0, canvas.width, canvas.height);
  assertTakesPixels(canvas);
  const pixels = context.getImageData(0, 0, canvas.width, canvas.height);
  const { data } = pixels;
  if (new Uint32Array(data.buffer).every((pixel) => pixel >>> 24 === 255)) {
    for (let at = 0; at < data.length; at += 4) {
      data[at + 3] = 0.2126 * data[at]! + 0.7152 * data[at + 1]! + 0.0722 * data[at + 2]!;
    }
    context.putImageData(pixels, 0, 0);
  }
  return canvas;
}
