import { mayMove, readEnds } from './file-ends';
import { imageToCanvas } from './image-conversion';
import { assertShowsSomething, assertTakesPixels, releaseCanvas, takesPixels } from './plain-canvas';

/** How whole JPEG and PNG files end. */
const FILE_END = /(?:\xff\xd9|\xaeB`\x82)$/;

async function canBeCopied(image: HTMLImageElement, end: string): Promise<boolean> {
  // To copy a single pixel, the browser reads the whole file once more.
  if (FILE_END.test(end)) return true;
  try {
    (await createImageBitmap(image, 0, 0, 1, 1)).close();
    return true;
  } catch (error) {
    // Older browsers can't copy any.
    return (error as Error).name !== 'InvalidStateError' || image.naturalWidth === 0;
  }
}

async function toShown(image: HTMLImageElement): Promise<HTMLImageElement | HTMLCanvasElement> {
  const { start, end } = await readEnds(image);
  // WebKit gives the graphics card whatever such a picture shows now, and a job its first one.
  if (mayMove(start)) return imageToCanvas(image);
  if (await canBeCopied(image, end)) return image;
  const painted = imageToCanvas(image);
  // One that is too large for the device shows nothing, either, and is made smaller later.
  if (takesPixels(painted)) assertShowsSomething(painted);
  return painted;
}

/**
 * The graphics card refuses a photo whose file is cut off, if only by its last two bytes, and would show it all black: it
 * gets what the browser has read of it. Of an animated picture it gets the first one. Fails when nothing can be read, or
 * the device has no memory for it.
 */
export async function paintIfCutOff(image: HTMLImageElement): Promise<HTMLImageElement | HTMLCanvasElement> {
  const shown = await toShown(image);
  if (shown instanceof HTMLCanvasElement) assertTakesPixels(shown);
  return shown;
}

/** Of half a file, a browser may read the size alone. */
export async function assertCanBeShown(image: HTMLImageElement): Promise<void> {
  const shown = await toShown(image);
  if (shown instanceof HTMLCanvasElement) releaseCanvas(shown);
}
