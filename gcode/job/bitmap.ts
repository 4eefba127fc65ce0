import type { BitmapResizer, ResizeOptions } from './bitmap-resize';
import { densitiesOf, pixelCount, withResolution } from './density';
import { BITMAP_DEFAULT_FIELDS, fillDefaults } from './element-fields';
import type { Box, CanvasElement, DisplayParams } from './types';
import type { JobWorkspace } from './workspace';

/** The parameters of an image together with its place and its pixels. */
export type BitmapRecord = DisplayParams &
  Box &
  Pick<CanvasElement, 'imgData' | 'extraPath' | 'oWidth' | 'oHeight' | 'base64'> & {
    /** How many times finer than its density the image is rendered. */
    gapNum?: number;
    /** Keeps the size in millimetres, and the pixels as they are. */
    notResize?: boolean;
    bitmapMode?: string;
  };

/** Turns images into manifest elements with one PNG file each. */
export class BitmapProcessor {
  /** The largest density met, in dots per centimetre. */
  maxDensity = 100;

  constructor(
    private readonly job: JobWorkspace,
    private readonly resize: BitmapResizer,
  ) {}

  /** One image after the other: the pixels of a large design would not fit into memory together. */
  async parseBitmapData(elements: readonly CanvasElement[], told: DisplayParams): Promise<void> {
    const params = withResolution(told);
    for (const element of elements) {
      if (this.job.files.isStopped()) return;
      const { id, extraPath, x, y, width, height, oWidth, oHeight, base64 } = element;
      // Text would be taken for an SVG drawing, but some phones write an empty one where there are no pixels.
      const imgData = element.imgData || undefined;
      const pixels = { imgData, extraPath, oWidth, oHeight, base64 };
      await this.prepare({ ...params, id, x, y, width, height, ...pixels });
    }
  }

  async prepare(record: BitmapRecord): Promise<void> {
    const { source, folder } = this.job;
    const { imgData, oWidth, oHeight, ...element } = record;
    const bitmapMode = source.params.requiredBitmapMode || record.bitmapMode;
    const { density, densityY, dpi, dpiY } = densitiesOf(record);
    const { width, height, notResize, gapNum = 1 } = record;
    const prepared: Record<string, unknown> = {
      ...element,
      filename: `${record.id}.png`,
      bitmapMode,
      dpi: [dpi, dpiY],
      cWidth: width,
      cHeight: height,
      width: notResize ? width : pixelCount(width, gapNum * density),
      height: notResize ? height : pixelCount(height, gapNum * densityY),
    };

    if (typeof imgData === 'string') {
      source.addFillSvg(imgData, record.id);
    } else {
      const extraPath = await this.pixelFile(record);
      prepared.density = density;
      const output = `${folder}${record.id}.png`;
      await this.writeImage(output, Boolean(notResize), {
        bitmapMode: bitmapMode || 'grayscale',
        extraPath,
        oWidth: oWidth!,
        oHeight: oHeight!,
        destWidth: pixelCount(width, density),
        destHeight: pixelCount(height, densityY),
      });
    }

    fillDefaults(prepared, BITMAP_DEFAULT_FIELDS);
    source.updateElementData(prepared, true);
    this.maxDensity = Math.max(this.maxDensity, density);
  }

  /** The file with the source pixels; pixels that the canvas kept in memory are written to one first. */
  private async pixelFile({ id, extraPath, imgData }: BitmapRecord): Promise<string> {
    if (extraPath && extraPath.length > 4) return extraPath;
    // Without the picture, the job would still seem complete.
    if (!imgData) throw new Error(`A picture could not be read, or shows nothing: ${id}`);
    const path = `${this.job.folder}origin_${id}.png`;
    await this.job.files.write(path, imgData);
    return path;
  }

  private async writeImage(output: string, notResize: boolean, options: ResizeOptions): Promise<void> {
    const { zqm, fs, logger } = this.job.platform;
    const values = Object.entries({ ...options, notResize, output });
    logger.info('bitmapResize execute', values.map(([key, value]) => `${key}: ${value}`).join(', '));
    if (notResize) {
      await zqm.bitmap_BytesArrayToImg(output, options.extraPath, options.oWidth, options.oHeight);
    } else {
      await fs.writeData(output, await this.resize(options), 'copy');
    }
  }
}
