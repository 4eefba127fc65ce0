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

async function whenRead(image: HTMLImageElement): Promise<void> {
  // Chromium has no answer from `decode` in a page that was opened in the background, but paints all that has loaded.
  // WebKit, which doesn't mix all pixels, may not.
  if (document.hidden && mixesAllPixels()) {
    await whenLoaded(image);
    return;
  }
  await image.decode();
  // Of a file that is cut off, WebKit would paint nothing, and says so when it is asked again.
  await image.decode();
}

/** What can be read of a file that is cut off, as a whole picture. Fails for what is no picture. */
async function loadDamaged(address: string): Promise<HTMLImageElement> {
  // An address of its own: under the old one the browser keeps the picture as unreadable.
  const copy = URL.createObjectURL(await (await fetch(address)).blob());
  try {
    const image = new Image();
    image.src = copy;
    await whenLoaded(image);
    // Painted at once: a second time there may be nothing of it.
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
  // Pixels of other origins can only be read when their server allows it.
  image.crossOrigin = 'anonymous';
  image.src = address;
  try {
    await whenRead(image);
    return image;
  } catch (error) {
    return loadDamaged(address).catch(() => Promise.reject(error));
  }
}

/** Fails for what is no picture. */
export async function loadImageFile(file: Blob): Promise<HTMLImageElement> {
  const address = URL.createObjectURL(file);
  try {
    const image = await openImage(address);
    // What is left of a damaged one is another picture.
    if (image.src === address) keepFile(image, file);
    return image;
  } finally {
    URL.revokeObjectURL(address);
  }
}

/** Characters of a data URL. A photo has tens of millions, which the browser itself would read on the page for seconds. */
const MANY_CHARACTERS = 500_000;

/** One after the other: each is copied on its way. */
const openings = new AsyncQueue();

/** Fails for what is no picture. */
export async function loadImage(address: string): Promise<HTMLImageElement> {
  const isLong = address.length > MANY_CHARACTERS && /^data:image\/[^,;]*;base64,/.test(address);
  const file = isLong ? await openings.pushAsync(() => openAside(address)) : undefined;
  return file ? loadImageFile(file).catch(() => openImage(address)) : openImage(address);
}

/** A picture by the address in its design. */
export async function loadStoredImage(address: string): Promise<HTMLImageElement> {
  const file = await fetchOutside(address);
  return file ? loadImageFile(file) : loadImage(address);
}
