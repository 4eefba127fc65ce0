import type { Logger } from '@/common/log';

export const MM_PER_INCH = 25.4;
/** For everything that is exported at once. */
export const MAX_EXPORT_PIXEL_AREA = 65e6;
export const EXPORT_AREA_SAFETY = 0.95;

/** The pixels for each mm, reduced for a frame that would get too many of them. */
export function clampExportScaleByFrame(
  scale: number,
  width: number,
  height: number,
  logger: Logger,
): number {
  const area = width * height;
  if (!(area > 0) || area * scale ** 2 <= MAX_EXPORT_PIXEL_AREA) return scale;
  const clamped = Math.sqrt((MAX_EXPORT_PIXEL_AREA * EXPORT_AREA_SAFETY) / area);
  logger.warn('画幅过大，渲染前降低 DPI', {
    ...{ width, height, area },
    dpi: [scale, clamped].map((each) => each * MM_PER_INCH),
    pixels: [scale, clamped].map((each) => area * each ** 2),
  });
  return clamped;
}
