import { isRecord } from '@/common/records';
import { rectOfBox } from './bounds';
import { pixelCount } from './density';
import { splitIntoCalls } from './kit-calls';
import { assertKitSuccess } from './kit-reply';
import type { BoundingRect, Box, MaskInfo, ProcessElement, ProcessParams } from './types';
import type { JobWorkspace } from './workspace';

const MASK_FILE = 'mask.svg';
const CONFIG_FILE = 'maskCutInput.json';
const PREVIEW_FILE = 'maskCutPreview.png';
const OUTPUT_INFO_JSON_FILE = 'maskCutOutput.json';
const WHITE = [255, 255, 255, 255];

/** Paths with this prefix are for the phone's file service. The algorithm kit takes them without it. */
const LOCAL_FILE_PREFIX = 'localhost/';

interface CutElement {
  id: string;
  /** Whether the kit left something of the element. */
  valid: boolean;
  width: number;
  height: number;
  center_x: number;
  center_y: number;
}

/** Has the native kit crop the element files of a job by a mask shape. */
export class MaskProcessor {
  private readonly prefix: string;
  private readonly folder: string;

  constructor(
    private readonly job: JobWorkspace,
    private readonly mask?: MaskInfo,
  ) {
    this.prefix = job.folder.startsWith(LOCAL_FILE_PREFIX) ? LOCAL_FILE_PREFIX : '';
    this.folder = job.folder.slice(this.prefix.length);
  }

  get hasMaskInfo(): boolean {
    return Boolean(this.mask?.svgText);
  }

  /** The mask's rectangle on the canvas, which frames the job in place of its elements. */
  getMaskBoundingRect(): BoundingRect | undefined {
    const box = this.hasMaskInfo && this.mask?.canvasElementState;
    return box ? rectOfBox(box) : undefined;
  }

  /** True when the manifest's elements were cropped. A failure is logged and gives false. */
  async processMaskCutting(): Promise<boolean> {
    const { logger } = this.job.platform;
    if (!this.mask?.svgText) {
      logger.info('no mask info, skip mask cutting');
      return false;
    }
    try {
      return await this.cut(this.mask, this.mask.svgText);
    } catch (error) {
      logger.error('maskCut failed:', error);
      return false;
    }
  }

  private async cut(mask: MaskInfo, svgText: string): Promise<boolean> {
    const { source, files } = this.job;
    const { size } = source.params;
    if (source.elements.length === 0) throw new Error('No elements found for mask cutting');
    // The layers of an engraved shape share one file, which must be cropped only once.
    const cropped = [...new Map(source.elements.map((element) => [element.filename!, element])).values()];

    // The kit overwrites the element files, so every copy has to be there first.
    for (const { filename } of cropped) files.addImgProcessTask(() => this.backUp(filename!));
    await files.finishImgSave();

    await files.write(this.prefix + this.folder + MASK_FILE, svgText);
    for (const elements of splitIntoCalls(cropped, pixelsOf)) {
      // A stopped job fails because of its stop, not here.
      if (files.isStopped()) break;
      if (!(await this.crop(mask, size, elements))) return false;
    }
    return true;
  }

  private async crop(
    mask: MaskInfo,
    { w: width, h: height }: ProcessParams['size'],
    elements: readonly ProcessElement[],
  ): Promise<boolean> {
    const { platform, files } = this.job;
    const config = {
      canvas: { width, height, background: WHITE },
      mask: { file: this.folder + MASK_FILE, transform: placement(mask, mask.angle) },
      inputs: elements.map((element) => this.inputOf(element)),
    };
    await this.step('Failed to save mask cut data:', 'Failed to save mask cut configuration', () =>
      files.writeJson(this.prefix + this.folder + CONFIG_FILE, config),
    );
    // In a job that is prepared twice the files are whole again, so the result of the last cropping is removed.
    await platform.fs.emptyAppDirSync(this.prefix + this.folder + OUTPUT_INFO_JSON_FILE, true);
    const result = await this.step(
      'Failed to crop canvas elements with mask:',
      'Failed to execute mask cutting operation',
      () =>
        platform.zqm.cropCanvasElementsWithMask({
          configJsonFile: this.folder + CONFIG_FILE,
          previewOutputFile: this.folder + PREVIEW_FILE,
          outputInfoJsonFile: this.folder + OUTPUT_INFO_JSON_FILE,
        }),
    );
    platform.logger.info('maskCut completed successfully', result);
    if (!result) return false;
    if (isRecord(result)) assertKitSuccess(result, 'The elements could not be cropped');
    await this.applyMaskCutOutput();
    return true;
  }

  private async step<T>(logText: string, failure: string, run: () => Promise<T>): Promise<T> {
    try {
      return await run();
    } catch (error) {
      this.job.platform.logger.error(logText, error);
      throw new Error(failure);
    }
  }

  private async backUp(filename: string): Promise<void> {
    const { fs, logger } = this.job.platform;
    const path = this.prefix + this.folder + filename;
    try {
      await fs.copy(path, path.replace(/(\.[^.]*)$/, '_original$1'));
    } catch (error) {
      logger.info('Failed to backup elements source:', error);
    }
  }

  private inputOf(element: ProcessElement) {
    const { id, x, y, filename, density, cWidth, cHeight, width, height } = element;
    const file = this.folder + filename;
    const isBitmap = element.type === 'bitmap';
    const size = isBitmap ? { width: cWidth!, height: cHeight! } : { width: width!, height: height! };
    return {
      id,
      type: isBitmap ? 'bitmap' : 'svg',
      density: isBitmap ? density! / 10 : 1,
      file,
      transform: placement({ x, y, ...size }),
      output_file: file,
    };
  }

  private async applyMaskCutOutput(): Promise<void> {
    const { platform, source } = this.job;
    const { logger } = platform;
    const output = (await platform.fs.read2JSON(this.folder + OUTPUT_INFO_JSON_FILE)) as {
      elements?: CutElement[];
    };
    if (!Array.isArray(output?.elements)) {
      logger.error('outputInfo is not an array:', typeof output, output);
      throw new Error(`Expected outputInfo to be an array, but got ${typeof output}`);
    }
    const files = new Map(source.elements.map(({ id, filename }) => [id, filename]));
    const cuts = new Map(output.elements.map((cut) => [files.get(cut.id), cut]));
    for (const element of source.elements) {
      const cut = cuts.get(element.filename);
      if (cut?.valid) applyCut(element, cut);
    }
    logger.info('maskCut output info:', output);
    logger.info('maskCut elements:', source.elements);
  }
}

/** A drawing of lines takes no time. */
const pixelsOf = ({ type, width = 0, height = 0 }: ProcessElement) =>
  type === 'bitmap' ? Number(width) * Number(height) : 0;

function applyCut(element: ProcessElement, { width, height, center_x, center_y }: CutElement): void {
  if (element.type === 'bitmap') {
    element.width = pixelCount(width, element.density!);
    element.height = pixelCount(height, element.density!);
    element.cWidth = width;
    element.cHeight = height;
  } else {
    Object.assign(element, { width, height, oWidth: width, oHeight: height });
  }
  element.x = center_x - width / 2;
  element.y = center_y - height / 2;
}

/** The box by its centre; it turns about its top-left corner. */
function placement({ x, y, width, height }: Box, angle = 0) {
  const radians = (angle * Math.PI) / 180;
  const cos = Math.cos(radians);
  const sin = Math.sin(radians);
  const centerX = x + (width / 2) * cos - (height / 2) * sin;
  const centerY = y + (width / 2) * sin + (height / 2) * cos;
  return { position: [centerX, centerY], width, height, rotation_deg: angle };
}
