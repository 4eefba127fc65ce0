import { imageToCanvas } from './image-conversion';
import { fileOf, isFileKept, openFile } from './picture-file';
import { assertShowsSomething, assertTakesPixels, releaseCanvas, takesPixels } from './plain-canvas';

/** How whole JPEG and PNG files end. */
const FILE_END = /(?:\xff\xd9|\xaeB`\x82)$/;

/** The first bytes and the last ones; nothing where they can't be read: the host may have released the file. */
async function readEnds(image: HTMLImageElement): Promise<{ start: string; end: string }> {
  const { src: address } = image;
  try {
    if (address.startsWith('data:')) {
      const from = address.indexOf(',') + 1;
      return { start: atob(address.slice(from, from + 56)), end: atob(address.slice(-8)) };
    }
    if (address.startsWith('blob:')) {
      const file = await openFile(await fileOf(image));
      const read = async (part: Blob) => String.fromCharCode(...new Uint8Array(await part.arrayBuffer()));
      return { start: await read(file.slice(0, 42)), end: await read(file.slice(-4)) };
    }
  } catch {}
  return { start: '', end: '' };
}

/** GIF files, and WebP and PNG files whose head says so. */
const mayMove = (start: string) =>
  start.startsWith('GIF8') ||
  start.slice(37, 41) === 'acTL' ||
  (start.slice(8, 16) === 'WEBPVP8X' && (start.charCodeAt(20) & 2) !== 0);

/** Only where the file is at hand: any other would be read as a whole for this. */
export const isAnimated = async (image: HTMLImageElement): Promise<boolean> =>
  (image.src.startsWith('data:') || isFileKept(image)) && mayMove((await readEnds(image)).start);

/** Of a picture whose file can't be read any more, nobody knows. */
export async function isKnownAsNoJpeg(image: HTMLImageElement): Promise<boolean> {
  const { start } = await readEnds(image);
  return start !== '' && !start.startsWith('\xff\xd8');
}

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
