import { createTaggedLogger } from '@/common/log';
import { startLimit } from '@/common/timing';
import type { Size } from '../../geometry/types';
import { type ImageOperation, runImageOperations } from './effects/image-effects';
import type { PixelImage } from './effects/pixel-image';
import type { PictureFile } from './picture-file';
import type { EffectsJob, Numbered, StoredPicture, ThreadAnswer, ThreadJob } from './picture-worker';

const log = createTaggedLogger('[bitmap]');

interface EffectsResult {
  image: PixelImage;
  /** The result as a file instead of pixels, if that was asked for and could be written. */
  file?: Blob;
  gamma?: number;
}

let thread: Worker | undefined;
let isRefused = typeof Worker === 'undefined';
let lastId = 0;
const waiting = new Map<number, (answer: ThreadAnswer | undefined) => void>();

/** In milliseconds; several times as long as a slow phone needs for a photo. */
const LONGEST_SILENCE = 180_000;
let stopLimit = () => {};

/**
 * A browser that ends a thread for lack of memory doesn't tell the page. So a thread that is silent for too long is given
 * up.
 */
function limitSilence(): void {
  stopLimit();
  if (waiting.size > 0) stopLimit = startLimit(LONGEST_SILENCE, () => endThread('It has no answer'));
}

interface EffectsOptions extends Pick<EffectsJob, 'asFile'> {
  /** The file with the same pixels. The thread reads it itself, as reading a photo would block the page for a second. */
  stored?: StoredPicture;
}

/**
 * Runs effects on another thread, or on the page if the browser refuses one. Changes the pixels that `readImage` returns.
 */
export async function runEffectsAside(
  readImage: () => PixelImage,
  operations: readonly ImageOperation[],
  { asFile, stored }: EffectsOptions = {},
): Promise<EffectsResult> {
  const done = stored && (await ask({ image: stored, operations, asFile }));
  if (done?.image) return done as EffectsResult;
  const answer = isRefused ? undefined : await askWithPixels(plain(readImage()), { operations, asFile });
  if (answer?.error) throw new Error(answer.error);
  if (answer) return answer as EffectsResult;
  const image = plain(readImage());
  return { image, ...runImageOperations(image, operations) };
}

const askWithPixels = (image: PixelImage, job: Omit<EffectsJob, 'image'>) =>
  ask({ ...job, image }, [image.data.buffer as ArrayBuffer]);

/**
 * Writes a picture in the best quality, which would block the page for seconds with a photo. Undefined if the thread can't
 * do it.
 */
export async function writeAside<As extends 'file' | 'address'>(
  picture: ImageBitmap | StoredPicture,
  type: string,
  as: As,
): Promise<ThreadAnswer[As]> {
  const transfer = picture instanceof ImageBitmap ? [picture] : [];
  return (await ask({ picture, type, asAddress: as === 'address' }, transfer))?.[as];
}

/** A smaller copy of a picture. Undefined if the thread can't make it. */
export const copyAside = async (file: PictureFile, copySize: Size): Promise<ImageBitmap | undefined> =>
  (await ask({ file, copySize }))?.copy;

/** The file in a data URL. Undefined if the thread can't read it. */
export const openAside = async (address: string): Promise<Blob | undefined> => (await ask({ address }))?.file;

/** Whether the device has a canvas of this size, as far as the thread can tell. */
export async function isCanvasAside(triedSize: Size): Promise<boolean> {
  const answer = await ask({ triedSize });
  return !!answer && !answer.error;
}

/** A plain object, as the pixels of an `ImageData` would be copied on the way to the thread. */
const plain = ({ data, width, height }: PixelImage): PixelImage => ({ data, width, height });

async function ask(job: ThreadJob, transfer: Transferable[] = []): Promise<ThreadAnswer | undefined> {
  if (isRefused) return undefined;
  const id = ++lastId;
  return new Promise((resolve) => {
    waiting.set(id, resolve);
    try {
      thread ??= startThread();
      thread.postMessage({ ...job, id }, transfer);
      if (waiting.size === 1) limitSilence();
    } catch (error) {
      giveUp(error);
    }
  });
}

function startThread(): Worker {
  const worker = new Worker(new URL('./picture-worker.ts', import.meta.url), { type: 'module' });
  worker.onmessage = ({ data }: MessageEvent<Numbered<ThreadAnswer>>) => {
    waiting.get(data.id)?.(data);
    waiting.delete(data.id);
    limitSilence();
  };
  worker.onerror = giveUp;
  worker.onmessageerror = giveUp;
  return worker;
}

function giveUp(error: unknown): void {
  isRefused = true;
  endThread(error);
}

/** Gives up the thread. The page itself does the waiting jobs. */
function endThread(error: unknown): void {
  log.warn('Pictures are read and written on the page itself:', error);
  thread?.terminate();
  thread = undefined;
  for (const resolve of waiting.values()) resolve(undefined);
  waiting.clear();
  stopLimit();
}
