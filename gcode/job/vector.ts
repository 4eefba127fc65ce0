import type { BitmapProcessor } from './bitmap';
import { Bounds, boxOfRect } from './bounds';
import { densitiesOf, pixelCount } from './density';
import { fillDefaults, VECTOR_DEFAULT_FIELDS } from './element-fields';
import { buildSvgDocument, fillPathSvg, outlinePathSvg } from './svg';
import type { Box, CanvasElement, DisplayParams } from './types';
import type { JobWorkspace } from './workspace';

const DEFAULT_FILL_DENSITY = 100;

/** How many times finer a fill is rendered, so that its lines keep their gap. */
export function fillGapNum(density: number): number {
  return density < 250 ? Math.ceil(300 / density) : 1;
}

/** Turns a group of paths into one manifest element: an SVG file of outlines, or one filled image. */
export class VectorProcessor {
  constructor(
    private readonly job: JobWorkspace,
    private readonly bitmaps: BitmapProcessor,
    private readonly raiseFillDensity: boolean,
  ) {}

  async parseFill(elements: readonly CanvasElement[], params: DisplayParams): Promise<void> {
    const box = boxOfRect(Bounds.around(elements).rect);
    const paths = elements.map(pathDataOf);
    const markup = elements.map((element, at) => fillPathSvg(paths[at]!, element.fillRule ?? 'nonzero'));

    const parameters = { ...params };
    if (!densitiesOf(params).density) {
      this.job.platform.logger.error('fill element density is null');
      parameters.density = DEFAULT_FILL_DENSITY;
    }
    const { density, densityY } = densitiesOf(parameters);
    let rendered = { density, densityY };
    if (this.raiseFillDensity) {
      const gapNum = fillGapNum(density);
      rendered = { density: density * gapNum, densityY: densityY * gapNum };
      if (params.notResize) rendered = { density: 300, densityY: 300 };
      Object.assign(parameters, { needGapNumDensity: true, isFill: true, gapNum, paths: paths.join(' ') });
    }
    const size = {
      width: pixelCount(box.width, rendered.density),
      height: pixelCount(box.height, rendered.densityY),
    };
    await this.bitmaps.prepare({
      ...box,
      ...parameters,
      imgData: buildSvgDocument(box, markup.join('\n'), size),
    });
  }

  parseOutline(elements: readonly CanvasElement[], params: DisplayParams): void {
    const box = boxOfRect(Bounds.around(elements).rect);
    const markup = elements.map((element) => outlinePathSvg(pathDataOf(element))).join('');
    const { width: oWidth, height: oHeight } = box;
    this.prepare({ ...box, oWidth, oHeight, ...params }, markup);
  }

  private prepare(record: DisplayParams & Box, markup: string): void {
    const { source, files, folder } = this.job;
    const filename = `${record.id}.svg`;
    // Kerf and tabs are never made from a display's settings.
    const element: Record<string, unknown> = {
      ...record,
      enableKerf: false,
      enableBreakPoint: false,
      filename,
    };
    if (record.processingType === 'VECTOR_CUTTING') element.planningMode = 'InsideFirst';
    fillDefaults(element, VECTOR_DEFAULT_FIELDS);
    source.updateElementData(element, false);
    files.add(() => files.write(folder + filename, buildSvgDocument(record, markup)));
  }
}

const pathDataOf = ({ path, dPath }: CanvasElement) => path || dPath || '';
