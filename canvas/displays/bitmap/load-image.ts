import { AsyncQueue } from '@/common/queue';
import { imageToCanvas, writeDataURL } from './image-conversion';
import { fetchOutside } from './outside-file';
import { keepFile } from './picture-file';
import { openAside } from './picture-thread';
import { assertShowsSomething, mixesAllPixels, releaseCanvas } from './plain-canvas';

const whenLoaded = (image: HTMLImageElement) =>
  new Promise((resolve, reject) => {
    image.onload = resolve;
    image.onerror = () => reject(new Error('The picture can not be read'));
  });

/** Waits until the image can be painted. Fails if its address leads to no picture. */
export async function whenRead(image: HTMLImageElement): Promise<void> {
  // In a page that was opened in the background, `decode` never resolves in Chromium, but a loaded picture can be painted.
  // In WebKit, which doesn't mix all pixels, that may fail.
  if (document.hidden && mixesAllPixels()) {
    await whenLoaded(image);
    return;
  }
  await image.decode();
  // If the file is cut off, WebKit would paint nothing. Only the second `decode` reports it.
  await image.decode();
}

/** The readable part of a damaged file, as a whole picture. Fails if the file is no picture. */
async function loadDamaged(address: string): Promise<HTMLImageElement> {
  // Needs a new address, as the browser remembers the old one as unreadable.
  const copy = URL.createObjectURL(await (await fetch(address)).blob());
  try {
    const image = new Image();
    image.src = copy;
    await whenLoaded(image);
    // Painted at once, as the browser may show nothing the second time.
    const painted = imageToCanvas(image);
    assertShowsSomething(painted);
    const written = await writeDataURL(painted);
    releaseCanvas(painted);
    if (!written) throw new Error('The picture is too large for the device');
    const whole = new Image();
    whole.src = written;
    await whenRead(whole);
    return whole;
  } finally {
    URL.revokeObjectURL(copy);
  }
}

async function openImage(address: string): Promise<HTMLImageElement> {
  const image = new Image();
  // The pixels of a picture from another server can only be read if that server allows it.
  image.crossOrigin = 'anonymous';
  image.src = address;
  try {
    await whenRead(image);
    return image;
  } catch (error) {
    return loadDamaged(address).catch(() => Promise.reject(error));
  }
}

/** Fails if the file is no picture. */
export async function loadImageFile(file: Blob): Promise<HTMLImageElement> {
  const address = URL.createObjectURL(file);
  try {
    const image = await openImage(address);
    // If the file was damaged, the image shows only its readable part, which is another file.
    if (image.src === address) keepFile(image, file);
    return image;
  } finally {
    URL.revokeObjectURL(address);
  }
}

/**
 * Data URLs with more characters are read on another thread. A photo's has tens of millions, which would block the page for
 * seconds.
 */
const MANY_CHARACTERS = 500_000;

/** One at a time, as each address is copied on its way to the other thread. */
const openings = new AsyncQueue();

/** Fails if the address leads to no picture. */
export async function loadImage(address: string): Promise<HTMLImageElement> {
  const isLong = address.length > MANY_CHARACTERS && /^data:image\/[^,;]*;base64,/.test(address);
  const file = isLong ? await openings.pushAsync(() => openAside(address)) : undefined;
  return file ? loadImageFile(file).catch(() => openImage(address)) : openImage(address);
}

/** Loads a picture from an address that a design contains. */
export async function loadStoredImage(address: string): Promise<HTMLImageElement> {
  const file = await fetchOutside(address);
  return file ? loadImageFile(file) : loadImage(address);
}
