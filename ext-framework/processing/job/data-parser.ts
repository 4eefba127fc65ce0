/*
 * Adapts the shared job parser to jobs that an extension prepares: the constructor fixes the rules
 * for raster types, resizing and fill density, `parse` sets the layer order and the framing flags
 * before it reads the canvas, and `saveElements` widens the job's rectangle before the inherited
 * saving.
 */
import { type AlphaKit, alphaResizer } from '@/gcode/job/bitmap-resize';
import { JobDataParser } from '@/gcode/job/data-parser';
import type { JobKit, JobPlatform } from '@/gcode/job/platform';
import type { CanvasDeviceData, CanvasElement, MaskInfo } from '@/gcode/job/types';

const BITMAP_MERGE_TYPES = ['FILL_VECTOR_ENGRAVING', 'BITMAP_ENGRAVING'] as const;

export interface ExtJobPlatform extends JobPlatform {
  readonly zqm: JobKit & AlphaKit;
}

/** The parser for jobs that an extension prepares itself. */
export class ProcessDataParser extends JobDataParser {
  constructor(platform: ExtJobPlatform, maskInfo?: MaskInfo) {
    const rules = {
      rasterTypes: BITMAP_MERGE_TYPES,
      resizeBitmap: alphaResizer(platform.zqm),
      raiseFillDensity: false,
    };
    super(platform, rules, maskInfo);
  }

  parse(
    canvasData: readonly CanvasElement[],
    deviceData: CanvasDeviceData,
    layerOrder: readonly string[] = [],
    isWalkBorder = false,
  ): void {
    // Copied, so that a later change to the caller's list doesn't reorder this job. Both flags are
    // set on every call, so a parse without `isWalkBorder` ends an earlier framing.
    this.layerOrder = [...layerOrder];
    this.isWalkBorder = isWalkBorder;
    this.isReadForFrame = isWalkBorder;
    this.parseCanvas(canvasData, deviceData);
  }

  /** Elements that the canvas doesn't count are burnt, too, so they belong to the job's rectangle. */
  override async saveElements(): Promise<void> {
    for (const { elementConfig } of this.elementsData) {
      for (const element of elementConfig) this.jobBounds.add(element);
    }
    await super.saveElements();
  }
}
