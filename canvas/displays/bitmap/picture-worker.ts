import type { Size } from '../../geometry/types';
import { type ImageOperation, runImageOperations } from './effects/image-effects';
import type { PixelImage } from './effects/pixel-image';
import { copyPicture, isHuge, openFile, type PictureFile, readPicture } from './picture-file';

/** What the page would otherwise have to read itself. */
export interface StoredPicture {
  file: PictureFile;
  /** As the page shows it. */
  size: Size;
}

export interface EffectsJob {
  image: PixelImage | StoredPicture;
  operations: readonly ImageOperation[];
  /** The answer comes as a file, which takes a fraction of the memory; as pixels where the browser can't write one here. */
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

/** Answers the file that a data URL holds. */
interface OpeningJob {
  address: string;
}

/** Whether there is a canvas of this size. */
interface SizeJob {
  triedSize: Size;
}

export type ThreadJob = EffectsJob | WritingJob | CopyingJob | OpeningJob | SizeJob;

export interface ThreadAnswer {
  image?: PixelImage;
  /** The picture as it was written. */
  file?: Blob;
  address?: string;
  copy?: ImageBitmap;
  gamma?: number;
  error?: string;
}

/** An answer has the number of its job. */
export type Numbered<T> = T & { id: number };

const thread = globalThis as unknown as {
  onmessage: (event: MessageEvent<Numbered<ThreadJob>>) => void;
  postMessage(answer: Numbered<ThreadAnswer>, transfer: Transferable[]): void;
  FileReaderSync: new () => { readAsDataURL(file: Blob): string };
};

/** Its memory is given back at once, and not when the browser looks for garbage. */
async function onCanvas<T>(
  { width, height }: Size,
  work: (canvas: OffscreenCanvas, context: OffscreenCanvasRenderingContext2D) => T | Promise<T>,
): Promise<T> {
  const canvas = new OffscreenCanvas(width, height);
  try {
    // As the page paints it: a graphics card may round otherwise.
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

/** In a canvas that takes the pixels over. Safari writes none of those. */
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
