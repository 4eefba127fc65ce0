import { type GrayKit, grayResizer } from './bitmap-resize';
import { JobDataParser } from './data-parser';
import type { JobFileService, JobKit, JobPlatform } from './platform';
import type { FileReading } from './read-file-content';
import type { CanvasDeviceData, CanvasElement, MaskInfo, ProcessingArea } from './types';

const RASTER_MERGE_TYPES = [
  'FILL_VECTOR_ENGRAVING',
  'BITMAP_ENGRAVING',
  'COLOR_ENGRAVE',
  'COLOR_FILL_ENGRAVE',
] as const;

export interface GeneratorPlatform extends JobPlatform {
  readonly fs: JobFileService &
    FileReading & { exists(path: string): Promise<boolean>; calculateMd5(path: string): Promise<string> };
  readonly zqm: JobKit & GrayKit & SliceKit & ProjectKit;
  /** Contains the user's settings for accessories. */
  readonly storage: Pick<Storage, 'getItem'>;
}

interface ProjectKit {
  /** Writes the displays of one canvas of a project file as a JSON list. */
  parseVyx2CanvasData(options: {
    vyxPath: string;
    canvasDataPath: string;
    activeCanvasId: string;
  }): Promise<unknown>;
}

export interface SliceKit {
  /**
   * Cuts the image of a relief into `count` layers, written to the folder as id + "-1.png" and so on. Both
   * paths are relative to the app data folder. Answers nothing when it failed.
   */
  sliceImage(count: number, imagePath: string, folder: string, id: string): Promise<unknown>;
}

/** The job of one run of the generator library. */
export class GeneratorDataParser extends JobDataParser {
  declare readonly platform: GeneratorPlatform;
  /** The area of the job's mode. */
  processingArea: ProcessingArea | null = null;

  constructor(platform: GeneratorPlatform, maskInfo?: MaskInfo) {
    const rules = {
      extraParams: { uMultiple: 0 },
      rasterTypes: RASTER_MERGE_TYPES,
      resizeBitmap: grayResizer(platform.zqm),
      raiseFillDensity: true,
    };
    super(platform, rules, maskInfo);
  }

  parse(canvasData: readonly CanvasElement[], deviceData: CanvasDeviceData, isWalkBorder = false): void {
    this.isWalkBorder = isWalkBorder;
    this.parseCanvas(canvasData, deviceData);
  }
}
