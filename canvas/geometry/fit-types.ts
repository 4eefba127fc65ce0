import { type FitOptions, fitSizeByMode, limitSize, type SizeLimits } from './sizes';
import type { Size } from './types';

/** The size that a source gets in a box: filling it, fitting inside, or as wide or as high. Undefined for unknown types. */
export function getSizeByFitType({
  sourceSize,
  targetSize,
  fitType,
}: {
  sourceSize: Size;
  targetSize: Size & SizeLimits;
  fitType: string;
}): Size {
  const { width, height } = targetSize;
  if (fitType === 'fill') return { width, height };
  if (fitType === 'fit') return limitSize(sourceSize, targetSize);
  const sides: FitOptions | undefined = { fitWidth: { width }, fitHeight: { height } }[fitType];
  return sides ? fitSizeByMode(sourceSize, sides) : { width: 0, height: 0 };
}

/** What has to be subtracted from the source's position to align it in the target. */
export function getAlignOffset({
  sourceSize,
  targetSize,
  align,
}: {
  sourceSize: Size;
  targetSize: Size;
  align: string;
}): { offsetX: number; offsetY: number } {
  const dx = sourceSize.width - targetSize.width;
  const dy = sourceSize.height - targetSize.height;
  if (align === 'center') return { offsetX: dx / 2, offsetY: dy / 2 };
  return { offsetX: align === 'right' ? dx : 0, offsetY: align === 'bottom' ? dy : 0 };
}
