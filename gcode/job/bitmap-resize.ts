export interface ResizeOptions {
  bitmapMode: string;
  /** The file with the source pixels. */
  extraPath: string;
  oWidth: number;
  oHeight: number;
  destWidth: number;
  destHeight: number;
}

/** Converts source pixels to the grey or dithered image of a job and answers its path. */
export type BitmapResizer = (options: ResizeOptions) => Promise<string>;

const DITHER_THRESHOLD = 127;

export interface GrayKit {
  bitmap_processGray(
    pixelFile: string,
    width: number,
    height: number,
    destWidth: number,
    destHeight: number,
    mode: string,
    threshold: number,
  ): Promise<string>;
}

export function grayResizer(kit: GrayKit): BitmapResizer {
  return ({ extraPath, oWidth, oHeight, destWidth, destHeight, bitmapMode: mode }) =>
    kit.bitmap_processGray(extraPath, oWidth, oHeight, destWidth, destHeight, mode, DITHER_THRESHOLD);
}

/** Each step answers the path of the file it wrote. */
export interface AlphaKit {
  bitmap_dataToGray(pixelFile: string, alphaFile: string): Promise<string>;
  bitmap_resize(
    dataFile: string,
    width: number,
    height: number,
    destWidth: number,
    destHeight: number,
  ): Promise<string>;
  bitmap_calDataWithMode(
    mode: string,
    grayFile: string,
    width: number,
    height: number,
    threshold: number,
  ): Promise<string>;
  bitmap_grayDataToImg(grayFile: string, width: number, height: number, alphaFile: string): Promise<string>;
}

/** Keeps the transparency of the source. */
export function alphaResizer(kit: AlphaKit): BitmapResizer {
  return async ({ extraPath, oWidth, oHeight, destWidth, destHeight, bitmapMode: mode }) => {
    const alphaPath = `${extraPath}_alpha`;
    let gray = await kit.bitmap_dataToGray(extraPath, alphaPath);
    gray = await kit.bitmap_resize(gray, oWidth, oHeight, destWidth, destHeight);
    const alpha = await kit.bitmap_resize(alphaPath, oWidth, oHeight, destWidth, destHeight);
    // Transparent pixels are stored as black, so without this they would be burnt.
    if (!alpha) throw new Error('The transparency of a photo could not be kept.');
    if (mode.toLowerCase() !== 'grayscale') {
      gray = await kit.bitmap_calDataWithMode(mode, gray, destWidth, destHeight, DITHER_THRESHOLD);
    }
    return kit.bitmap_grayDataToImg(gray, destWidth, destHeight, alpha);
  };
}
