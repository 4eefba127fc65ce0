import { mayMove, readEnds } from './file-ends';
import { imageToCanvas } from './image-conversion';
import { assertShowsSomething, assertTakesPixels, releaseCanvas, takesPixels } from './plain-canvas';

/** The last bytes of complete JPEG and PNG files. */
const FILE_END = /(?:\xff\xd9|\xaeB`\x82)$/;

async function canBeCopied(image: HTMLImageElement, end: string): Promise<boolean> {
  // A complete file needs no test, for which the browser would read the whole file once more.
  if (FILE_END.test(end)) return true;
  try {
    (await createImageBitmap(image, 0, 0, 1, 1)).close();
    return true;
  } catch (error) {
    // Older browsers can't copy any picture, so another error says nothing about the file.
    return (error as Error).name !== 'InvalidStateError' || image.naturalWidth === 0;
  }
}

async function toShown(image: HTMLImageElement): Promise<HTMLImageElement | HTMLCanvasElement> {
  const { start, end } = await readEnds(image);
  // Of an animated picture WebKit shows the current frame, but a job would get the first one.
  if (mayMove(start)) return imageToCanvas(image);
  if (await canBeCopied(image, end)) return image;
  const painted = imageToCanvas(image);
  // A canvas that is too large for the device is blank, too. Such a picture is made smaller later.
  if (takesPixels(painted)) assertShowsSomething(painted);
  return painted;
}

/**
 * If a photo's file is cut off, even by two bytes, the graphics card refuses it and shows it all black. So the part that the
 * browser can read is painted instead. Of an animated picture this is the first frame. Fails if nothing can be read, or the
 * device lacks the memory.
 */
export async function paintIfCutOff(image: HTMLImageElement): Promise<HTMLImageElement | HTMLCanvasElement> {
  const shown = await toShown(image);
  if (shown instanceof HTMLCanvasElement) assertTakesPixels(shown);
  return shown;
}

/** Fails for a damaged file of which the browser can only read the size. */
export async function assertCanBeShown(image: HTMLImageElement): Promise<void> {
  const shown = await toShown(image);
  if (shown instanceof HTMLCanvasElement) releaseCanvas(shown);
}
