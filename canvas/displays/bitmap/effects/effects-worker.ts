import { type ImageOperation, runImageOperations } from './image-effects';
import type { PixelImage } from './pixel-image';

export interface EffectsJob {
  id: number;
  image: PixelImage;
  operations: readonly ImageOperation[];
  /** The answer comes as a file, which takes a fraction of the memory; as pixels where the browser can't write one here. */
  asFile?: boolean;
}

export interface EffectsAnswer {
  id: number;
  image: PixelImage;
  file?: Blob;
  gamma?: number;
  error?: string;
}

const thread = globalThis as unknown as {
  onmessage: (event: MessageEvent<EffectsJob>) => void;
  postMessage(answer: EffectsAnswer, transfer: Transferable[]): void;
};

async function writePng({ data, width, height }: PixelImage): Promise<Blob | undefined> {
  try {
    const canvas = new OffscreenCanvas(width, height);
    const pixels = new ImageData(data as Uint8ClampedArray<ArrayBuffer>, width, height);
    canvas.getContext('2d')!.putImageData(pixels, 0, 0);
    const file = await canvas.convertToBlob();
    // Given back at once, and not when the browser looks for garbage.
    canvas.width = 0;
    return file;
  } catch {
    return undefined;
  }
}

thread.onmessage = async ({ data: { id, image, operations, asFile } }) => {
  const answer: EffectsAnswer = { id, image };
  try {
    answer.gamma = runImageOperations(image, operations).gamma;
    if (asFile) answer.file = await writePng(image);
  } catch (error) {
    answer.error = String(error);
  }
  if (answer.file) answer.image = { ...image, data: new Uint8ClampedArray() };
  thread.postMessage(answer, answer.file ? [] : [image.data.buffer as ArrayBuffer]);
};
