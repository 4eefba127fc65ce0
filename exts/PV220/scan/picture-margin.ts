import { ownEntry } from '@/common/records';
import { meshFrameSize } from '../model/hardware';
import { readJpegSize } from './jpeg-size';
import { CisScanMode } from './scan-modes';

/** The printable area of each plate, in mm. */
export const plateFrames = {
  [CisScanMode.LARGE_BOARD]: meshFrameSize[1],
  [CisScanMode.SMALL_BOARD]: meshFrameSize[2],
} as const;

interface PictureSize {
  imgWidth: number;
  imgHeight: number;
  frameWidth: number;
  frameHeight: number;
}

/**
 * How much the picture shows beyond its plate on each side, in whole mm. With this margin m, (w + 2m) : (h + 2m) is the
 * ratio of the picture's pixels.
 */
export function actualMargin({ imgWidth, imgHeight, frameWidth, frameHeight }: PictureSize): number {
  if (imgWidth === imgHeight) return 0;
  const margin = (imgHeight * frameWidth - imgWidth * frameHeight) / (2 * (imgWidth - imgHeight));
  return Math.max(0, Math.round(margin));
}

/** Describes the picture's margin in a line for the log, as older kits leave the margin out. */
export async function describeMargin(
  picture: Blob,
  scanMode: CisScanMode,
  requested: number,
): Promise<{ isAsRequested: boolean; text: string } | undefined> {
  const frame = ownEntry(plateFrames, scanMode);
  const size = frame && readJpegSize(new Uint8Array(await picture.arrayBuffer()));
  if (!frame || !size) return undefined;
  const { width: imgWidth, height: imgHeight } = size;
  const { frameWidth, frameHeight } = frame;
  const actual = actualMargin({ imgWidth, imgHeight, ...frame });
  const sizes = `img=${imgWidth}x${imgHeight} frame=${frameWidth}x${frameHeight} scanMode=${scanMode}`;
  return { isAsRequested: actual === requested, text: `requested=${requested} actual=${actual} ${sizes}` };
}
