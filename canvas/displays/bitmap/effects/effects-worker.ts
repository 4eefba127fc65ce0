import { type ImageOperation, runImageOperations } from './image-effects';
import type { PixelImage } from './pixel-image';

export interface EffectsJob {
  id: number;
  image: PixelImage;
  operations: readonly ImageOperation[];
}

export interface EffectsAnswer {
  id: number;
  image: PixelImage;
  gamma?: number;
  error?: string;
}

const thread = globalThis as unknown as {
  onmessage: (event: MessageEvent<EffectsJob>) => void;
  postMessage(answer: EffectsAnswer, transfer: Transferable[]): void;
};

thread.onmessage = ({ data: { id, image, operations } }) => {
  const answer: EffectsAnswer = { id, image };
  try {
    answer.gamma = runImageOperations(image, operations).gamma;
  } catch (error) {
    answer.error = String(error);
  }
  thread.postMessage(answer, [image.data.buffer as ArrayBuffer]);
};
