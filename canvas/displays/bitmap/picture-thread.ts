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
  /** In place of the pixels, where one was asked for and could be written. */
  file?: Blob;
  gamma?: number;
}

let thread: Worker | undefined;
let isRefused = typeof Worker === 'undefined';
let lastId = 0;
const waiting = new Map<number, (answer: ThreadAnswer | undefined) => void>();

/** Milliseconds, several times what a slow phone needs for a photo. */
const LONGEST_SILENCE = 180_000;
let stopLimit = () => {};

/** Browsers that end a thread for want of memory don't tell its page. */
function limitSilence(): void {
  stopLimit();
  if (waiting.size > 0) stopLimit = startLimit(LONGEST_SILENCE, () => endThread('It has no answer'));
}

interface EffectsOptions extends Pick<EffectsJob, 'asFile'> {
  /** Where the same pixels are: of a photo, the page would read them for a second. */
  stored?: StoredPicture;
}

/** Computes beside the page, or on its thread where a browser refuses another one. The pixels it reads are changed. */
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

/** In the best quality: of a photo it takes the page seconds. Nothing where it can't be done beside the page. */
export async function writeAside<As extends 'file' | 'address'>(
  picture: ImageBitmap | StoredPicture,
  type: string,
  as: As,
): Promise<ThreadAnswer[As]> {
  const transfer = picture instanceof ImageBitmap ? [picture] : [];
  return (await ask({ picture, type, asAddress: as === 'address' }, transfer))?.[as];
}

/** Nothing where it can't be made beside the page. */
export const copyAside = async (file: PictureFile, copySize: Size): Promise<ImageBitmap | undefined> =>
  (await ask({ file, copySize }))?.copy;

/** The file that a data URL holds; nothing where it can't be read beside the page. */
export const openAside = async (address: string): Promise<Blob | undefined> => (await ask({ address }))?.file;

/** Whether a canvas so large is there, as far as that can be found out beside the page. */
export async function isCanvasAside(triedSize: Size): Promise<boolean> {
  const answer = await ask({ triedSize });
  return !!answer && !answer.error;
}

/** The record of an `ImageData` would be copied on its way. */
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

/** The page itself does what waits. */
function endThread(error: unknown): void {
  log.warn('Pictures are read and written on the page itself:', error);
  thread?.terminate();
  thread = undefined;
  for (const resolve of waiting.values()) resolve(undefined);
  waiting.clear();
  stopLimit();
}
