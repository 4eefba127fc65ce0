import type { Size } from '../../geometry/types';

/** A file, or a data URL: of a photo, the page itself would read it for a tenth of a second. */
export type PictureFile = Blob | string;

/** Of so many pixels, each copy takes 64 MB. */
const MANY_PIXELS = 16_000_000;

export const isHuge = ({ width, height }: Size): boolean => width * height > MANY_PIXELS;

/** Those of pictures whose address is no longer known. */
const files = new WeakMap<HTMLImageElement, Blob>();

export const keepFile = (image: HTMLImageElement, file: Blob) => void files.set(image, file);

export const isFileKept = (image: HTMLImageElement): boolean => files.has(image);

/** Others can read it beside the page, where the picture itself can only be read on the page. */
export async function fileOf(image: HTMLImageElement): Promise<PictureFile> {
  const kept = files.get(image);
  if (kept) return kept;
  return image.src.startsWith('data:') ? image.src : (await fetch(image.src)).blob();
}

/** Of a photo's data URL, `fetch` would hold up the page for a second. */
export async function openFile(file: PictureFile): Promise<Blob> {
  if (typeof file !== 'string') return file;
  const [head, type] = /^data:([^,;]*);base64,/.exec(file) ?? [];
  if (!head) return (await fetch(file)).blob();
  const text = atob(file.slice(head.length));
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < bytes.length; at++) bytes[at] = text.charCodeAt(at);
  return new Blob([bytes], { type });
}

export async function readPicture(file: PictureFile, options?: ImageBitmapOptions): Promise<ImageBitmap> {
  // Said aloud: browsers that don't know it would leave a photo of a camera lying on its side.
  return createImageBitmap(await openFile(file), { ...options, imageOrientation: 'from-image' });
}

export const copyPicture = (file: PictureFile, { width, height }: Size): Promise<ImageBitmap> =>
  readPicture(file, { resizeWidth: width, resizeHeight: height, resizeQuality: 'high' });
