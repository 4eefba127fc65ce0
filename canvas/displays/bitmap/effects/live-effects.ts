import { isSameData } from '@/common/plain-data';
import { type ImageOperation, runImageOperations } from './image-effects';
import { copyPixels, type PixelImage } from './pixel-image';

/** Effects on a small copy while a slider moves: what comes before the one that changes is computed once. */
export class LiveEffects {
  private source?: PixelImage;
  private last: readonly ImageOperation[] = [];
  /** Used again and again: fresh memory costs more than most effects. */
  private work?: PixelImage;
  /** The image after the first `count` of the last operations. */
  private kept?: { image: PixelImage; count: number };

  /** `fullWidth` is that of the picture that the copy stands in for. The answer holds until the next run. */
  run(
    source: PixelImage,
    fullWidth: number,
    operations: readonly ImageOperation[],
  ): { image: PixelImage; gamma?: number } {
    // What was kept of another picture is of no use, not even before the first operation.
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
