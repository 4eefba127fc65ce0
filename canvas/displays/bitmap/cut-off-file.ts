import { imageToCanvas } from './image-conversion';

/** How whole JPEG and PNG files end. */
const FILE_END = /(?:\xff\xd9|\xaeB`\x82)$/;

/** Nothing where they can't be read: the host may have released the file. */
async function lastBytes(address: string): Promise<string> {
  try {
    if (address.startsWith('data:')) return atob(address.slice(-8));
    if (!address.startsWith('blob:')) return '';
    const end = (await (await fetch(address)).blob()).slice(-4);
    return String.fromCharCode(...new Uint8Array(await end.arrayBuffer()));
  } catch {
    return '';
  }
}

async function canBeCopied(image: HTMLImageElement): Promise<boolean> {
  // To copy a single pixel, the browser reads the whole file once more.
  if (FILE_END.test(await lastBytes(image.src))) return true;
  try {
    (await createImageBitmap(image, 0, 0, 1, 1)).close();
    return true;
  } catch (error) {
    // Older browsers can't copy any.
    return (error as Error).name !== 'InvalidStateError' || image.naturalWidth === 0;
  }
}

/**
 * The graphics card refuses a photo whose file is cut off, if only by its last two bytes, and would show it all black: it
 * gets what the browser has read of it.
 */
export async function paintIfCutOff(image: HTMLImageElement): Promise<HTMLImageElement | HTMLCanvasElement> {
  return (await canBeCopied(image)) ? image : imageToCanvas(image);
}
