import type { Size } from '../../geometry/types';

/** A file or a data URL. A photo's data URL isn't converted here, as that would block the page for a tenth of a second. */
export type PictureFile = Blob | string;

/** Each copy of a picture with this many pixels takes 64 MB. */
const MANY_PIXELS = 16_000_000;

export const isHuge = ({ width, height }: Size): boolean => width * height > MANY_PIXELS;

/** The files of pictures whose address has been released. */
const files = new WeakMap<HTMLImageElement, Blob>();

export const keepFile = (image: HTMLImageElement, file: Blob) => void files.set(image, file);

export const isFileKept = (image: HTMLImageElement): boolean => files.has(image);

/** The picture's file, which other threads can read, unlike the picture itself. */
export async function fileOf(image: HTMLImageElement): Promise<PictureFile> {
  const kept = files.get(image);
  if (kept) return kept;
  return image.src.startsWith('data:') ? image.src : (await fetch(image.src)).blob();
}

/** Decodes data URLs by hand, as `fetch` would block the page for a second with a photo's. */
export async function openFile(file: PictureFile): Promise<Blob> {
  if (typeof file !== 'string') return file;
  const [head, type] = /^data:([^,;]*);base64,/.exec(file) ?? [];
  if (!head) return (await fetch(file)).blob();
  const text = atob(file.slice(head.length));
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < bytes.length; at++) bytes[at] = text.charCodeAt(at);
  return new Blob([bytes], { type });
}

/** Whether the file may say how a photo has to be turned. Cameras write that near its beginning. */
const mayBeTurned = async (file: Blob) => (await file.slice(0, 65_536).text()).includes('Exif\0\0');

/** Fails for a photo that the browser might leave lying on its side. An `img` element always turns it. */
export async function readPicture(file: PictureFile, options?: ImageBitmapOptions): Promise<ImageBitmap> {
  const blob = await openFile(file);
  try {
    // Set explicitly, as some browsers have another default and would leave a camera's photo lying on its side.
    return await createImageBitmap(blob, { ...options, imageOrientation: 'from-image' });
  } catch (error) {
    // Older web views, such as that of iOS 15, don't know this value.
    if (error instanceof TypeError && !(await mayBeTurned(blob))) return createImageBitmap(blob, options);
    throw error;
  }
}

export const copyPicture = (file: PictureFile, { width, height }: Size): Promise<ImageBitmap> =>
  readPicture(file, { resizeWidth: width, resizeHeight: height, resizeQuality: 'high' });
