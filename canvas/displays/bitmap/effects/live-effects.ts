import { isSameData } from '@/common/plain-data';
import { type ImageOperation, runImageOperations } from './image-effects';
import { copyPixels, type PixelImage } from './pixel-image';

/** Runs effects on a small copy while a slider moves. The result of all effects before the changed one is kept. */
export class LiveEffects {
  private source?: PixelImage;
  private last: readonly ImageOperation[] = [];
  /** Reused, as allocating new memory takes longer than most effects. */
  private work?: PixelImage;
  /** The result of the first `count` of the last operations. */
  private kept?: { image: PixelImage; count: number };

  /** `fullWidth` is the width of the whole picture. The returned image is overwritten by the next run. */
  run(
    source: PixelImage,
    fullWidth: number,
    operations: readonly ImageOperation[],
  ): { image: PixelImage; gamma?: number } {
    // Even if its count is 0, the kept image shows the picture before.
    if (source !== this.source) this.kept = undefined;
    const same = source === this.source ? countSame(operations, this.last) : 0;
    const kept = this.kept && this.kept.count <= same ? this.kept : undefined;
    const image = this.startFrom(kept?.image ?? source);
    image.reduction = source.width / fullWidth;
    const first = runImageOperations(image, operations.slice(kept?.count ?? 0, same));
    if (kept?.count !== same) this.kept = { image: copyPixels(image), count: same };
    const { gamma = first.gamma } = runImageOperations(image, operations.slice(same));
    this.source = source;
    this.last = operations;
    return { image, gamma };
  }

  private startFrom(image: PixelImage): PixelImage {
    if (this.work?.data.length === image.data.length) this.work.data.set(image.data);
    else this.work = copyPixels(image);
    const { width, height } = image;
    return Object.assign(this.work!, { width, height });
  }
}

function countSame(operations: readonly ImageOperation[], others: readonly ImageOperation[]): number {
  const different = operations.findIndex((operation, at) => !isSameData(operation, others[at]));
  return different === -1 ? operations.length : different;
}
