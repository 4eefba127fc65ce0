import type { Size } from '../../geometry/types';
import { type ImageOperation, runImageOperations } from './effects/image-effects';
import type { PixelImage } from './effects/pixel-image';
import { copyPicture, isHuge, openFile, type PictureFile, readPicture } from './picture-file';

/** A picture that the thread reads itself, so that the page need not. */
export interface StoredPicture {
  file: PictureFile;
  /** The size at which the page shows the picture. */
  size: Size;
}

export interface EffectsJob {
  image: PixelImage | StoredPicture;
  operations: readonly ImageOperation[];
  /** Asks for a file, which takes a fraction of the memory. If the browser can't write one here, the answer has pixels. */
  asFile?: boolean;
}

interface WritingJob {
  picture: ImageBitmap | StoredPicture;
  type: string;
  asAddress?: boolean;
}

interface CopyingJob {
  file: PictureFile;
  copySize: Size;
}

/** Asks for the file in a data URL. */
interface OpeningJob {
  address: string;
}

/** Asks whether there is a canvas of this size. */
interface SizeJob {
  triedSize: Size;
}

export type ThreadJob = EffectsJob | WritingJob | CopyingJob | OpeningJob | SizeJob;

export interface ThreadAnswer {
  image?: PixelImage;
  /** The picture as a file, if that was asked for. */
  file?: Blob;
  address?: string;
  copy?: ImageBitmap;
  gamma?: number;
  error?: string;
}

/** Jobs and answers are matched by their number. */
export type Numbered<T> = T & { id: number };

const thread = globalThis as unknown as {
  onmessage: (event: MessageEvent<Numbered<ThreadJob>>) => void;
  postMessage(answer: Numbered<ThreadAnswer>, transfer: Transferable[]): void;
  FileReaderSync: new () => { readAsDataURL(file: Blob): string };
};

/** Frees the canvas's memory at once instead of waiting for the garbage collector. */
async function onCanvas<T>(
  { width, height }: Size,
  work: (canvas: OffscreenCanvas, context: OffscreenCanvasRenderingContext2D) => T | Promise<T>,
): Promise<T> {
  const canvas = new OffscreenCanvas(width, height);
  try {
    // Painted without the graphics card, as on the page: the card may round differently.
    const context = canvas.getContext('2d', { willReadFrequently: true })!;
    context.fillRect(0, 0, 1, 1);
    if (context.getImageData(0, 0, 1, 1).data[3] !== 255) throw new Error('It is too large');
    context.clearRect(0, 0, 1, 1);
    return await work(canvas, context);
  } finally {
    canvas.width = 0;
  }
}

async function openPicture(picture: ImageBitmap | StoredPicture): Promise<ImageBitmap> {
  if (picture instanceof ImageBitmap) return picture;
  const { file, size } = picture;
  const bitmap = await readPicture(file);
  if (bitmap.width !== size.width || bitmap.height !== size.height) throw new Error('It has another size');
  return bitmap;
}

function paint(context: OffscreenCanvasRenderingContext2D, bitmap: ImageBitmap): void {
  context.drawImage(bitmap, 0, 0);
  bitmap.close();
}

async function readPixels(picture: StoredPicture): Promise<PixelImage> {
  const bitmap = await openPicture(picture);
  const { width, height } = bitmap;
  return onCanvas(picture.size, (_, context) => {
    paint(context, bitmap);
    return { data: context.getImageData(0, 0, width, height).data, width, height };
  });
}

async function writePng({ data, width, height }: PixelImage): Promise<Blob | undefined> {
  try {
    return await onCanvas({ width, height }, (canvas, context) => {
      context.putImageData(new ImageData(data as Uint8ClampedArray<ArrayBuffer>, width, height), 0, 0);
      return canvas.convertToBlob();
    });
  } catch {
    return undefined;
  }
}

async function applyEffects({ image: given, operations, asFile }: EffectsJob): Promise<ThreadAnswer> {
  const image = 'file' in given ? await readPixels(given) : given;
  const { gamma } = runImageOperations(image, operations);
  const file = asFile ? await writePng(image) : undefined;
  return file ? { image: { ...image, data: new Uint8ClampedArray() }, file, gamma } : { image, gamma };
}

/** Writes the picture from a canvas that takes over its pixels without copying them. Safari can't write such a canvas. */
async function writeUncopied(bitmap: ImageBitmap, options: ImageEncodeOptions): Promise<Blob> {
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
  canvas.getContext('bitmaprenderer')!.transferFromImageBitmap(bitmap);
  try {
    return await canvas.convertToBlob(options);
  } finally {
    canvas.width = 0;
  }
}

async function write({ picture, type, asAddress }: WritingJob): Promise<ThreadAnswer> {
  const bitmap = await openPicture(picture);
  const options = { type, quality: 1 };
  const file =
    bitmap === picture && isHuge(bitmap)
      ? await writeUncopied(bitmap, options)
      : await onCanvas(bitmap, (canvas, context) => {
          paint(context, bitmap);
          return canvas.convertToBlob(options);
        });
  return asAddress ? { address: new thread.FileReaderSync().readAsDataURL(file) } : { file };
}

async function run(job: ThreadJob): Promise<ThreadAnswer> {
  if ('operations' in job) return applyEffects(job);
  if ('copySize' in job) return { copy: await copyPicture(job.file, job.copySize) };
  if ('picture' in job) return write(job);
  if ('address' in job) return { file: await openFile(job.address) };
  return onCanvas(job.triedSize, () => ({}));
}

thread.onmessage = async ({ data: job }) => {
  const fail = (error: unknown): ThreadAnswer => ({ error: String(error) });
  const answer = await run(job).catch(fail);
  const { image, copy } = answer;
  const transfer = [...(image ? [image.data.buffer as ArrayBuffer] : []), ...(copy ? [copy] : [])];
  try {
    thread.postMessage({ ...answer, id: job.id }, transfer);
  } catch (error) {
    thread.postMessage({ ...fail(error), id: job.id }, []);
  }
};
