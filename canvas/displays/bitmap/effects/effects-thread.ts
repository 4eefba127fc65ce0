import { createTaggedLogger } from '@/common/log';
import type { EffectsAnswer, EffectsJob } from './effects-worker';
import { type ImageOperation, runImageOperations } from './image-effects';
import type { PixelImage } from './pixel-image';

const log = createTaggedLogger('[bitmap]');

export interface EffectsResult {
  image: PixelImage;
  /** In place of the pixels, where one was asked for and could be written. */
  file?: Blob;
  gamma?: number;
}

let thread: Worker | undefined;
let isRefused = typeof Worker === 'undefined';
let lastId = 0;
const waiting = new Map<number, (answer: EffectsAnswer | undefined) => void>();

/** Computes beside the page, or on its thread where a browser refuses another one. The pixels it reads are changed. */
export async function runEffectsAside(
  readImage: () => PixelImage,
  operations: readonly ImageOperation[],
  { asFile }: Pick<EffectsJob, 'asFile'> = {},
): Promise<EffectsResult> {
  const answer = isRefused
    ? undefined
    : await ask({ id: ++lastId, image: plain(readImage()), operations, asFile });
  if (answer?.error) throw new Error(answer.error);
  if (answer) return answer;
  const image = plain(readImage());
  return { image, ...runImageOperations(image, operations) };
}

/** The record of an `ImageData` would be copied on its way. */
const plain = ({ data, width, height }: PixelImage): PixelImage => ({ data, width, height });

function ask(job: EffectsJob): Promise<EffectsAnswer | undefined> {
  return new Promise((resolve) => {
    waiting.set(job.id, resolve);
    try {
      thread ??= startThread();
      thread.postMessage(job, [job.image.data.buffer as ArrayBuffer]);
    } catch (error) {
      giveUp(error);
    }
  });
}

function startThread(): Worker {
  const worker = new Worker(new URL('./effects-worker.ts', import.meta.url), { type: 'module' });
  worker.onmessage = ({ data }: MessageEvent<EffectsAnswer>) => {
    waiting.get(data.id)?.(data);
    waiting.delete(data.id);
  };
  worker.onerror = giveUp;
  return worker;
}

function giveUp(error: unknown): void {
  log.warn('Pictures are adjusted on the page itself:', error);
  isRefused = true;
  thread?.terminate();
  thread = undefined;
  for (const resolve of waiting.values()) resolve(undefined);
  waiting.clear();
}
