import type { PlainRecord } from '@/common/records';
import { PrintFile } from './file-names';
import type { DesignImage } from './prn-param';

/** What the phone's kit tells of the pictures that it has drawn. */
interface ImageNames {
  rawColor?: string;
  thumb?: string;
  whiteLayer?: string;
  retainedWhite?: string;
  width?: number;
  height?: number;
  x?: number;
  y?: number;
  /** Why a picture is missing or wrong, though the call has succeeded. */
  error?: string;
}

export function readDesignImage({ data }: PlainRecord): DesignImage {
  const told = (data as { data?: unknown } | undefined)?.data ?? {};
  const names: ImageNames = typeof told === 'string' ? JSON.parse(told) : told;
  if (names.error) throw new Error(names.error);
  const imgName = names.rawColor || PrintFile.IMAGE;
  return {
    imgName,
    thumbImgName: names.thumb || PrintFile.THUMB,
    imgNameList: [imgName],
    whiteLayerImgName: names.whiteLayer || '',
    retainedWhiteImgName: names.retainedWhite || '',
    canvasWidth: names.width,
    canvasHeight: names.height,
    x: names.x,
    y: names.y,
  };
}

/** The pictures of a print and its white ink, as its parameters name them. */
export interface PrintPictures
  extends Pick<DesignImage, 'imgName' | 'whiteLayerImgName' | 'retainedWhiteImgName'> {
  whiteInkLayer?: string;
  isRetainedWhite?: boolean;
}

/** The names of the pictures that are printed. A print without white ink needs no white picture. */
export function printedPictures(print: PrintPictures): string[] {
  const white = print.whiteInkLayer !== 'none' && print.whiteLayerImgName;
  const retained = print.isRetainedWhite && print.retainedWhiteImgName;
  return [print.imgName, white, retained].filter((name): name is string => Boolean(name));
}
