import { numbersIn, withoutWayBack, withWidth } from './bare-lines';
import type { BitmapProcessor } from './bitmap';
import { Bounds, boxOfRect } from './bounds';
import { densitiesOf, pixelCount, withResolution } from './density';
import { fillDefaults, VECTOR_DEFAULT_FIELDS } from './element-fields';
import { buildSvgDocument, fillPathSvg, outlinePathSvg } from './svg';
import type { Box, CanvasElement, DisplayParams } from './types';
import type { JobWorkspace } from './workspace';

/** The density at which a fill has to be rendered to keep the gap between its lines, and how many times finer that is. */
export function fillGapDensity(density: number, keepsGap: boolean): { density: number; gapNum: number } {
  const gapNum = keepsGap && density < 250 ? Math.ceil(300 / density) : 1;
  return { density: density * gapNum, gapNum };
}

/** Turns a group of paths into one manifest element: an SVG file of outlines, or one filled image. */
export class VectorProcessor {
  constructor(
    private readonly job: JobWorkspace,
    private readonly bitmaps: BitmapProcessor,
    private readonly raiseFillDensity: boolean,
  ) {}

  async parseFill(
    elements: readonly CanvasElement[],
    params: DisplayParams,
    pause: () => Promise<void> | undefined,
  ): Promise<void> {
    const known = withResolution(params);
    if (known !== params) this.job.platform.logger.error('fill element density is null');
    const parameters = { ...known };
    const { density: wanted, densityY } = densitiesOf(parameters);
    const gap = 10 / wanted;
    const boxes: Box[] = [];
    const paths: string[] = [];
    const markup: string[] = [];
    for (const element of elements) {
      await pause();
      if (this.job.files.isStopped()) return;
      const drawn = pathDataOf(element);
      // A little wider than the gap, or the line could lie just between two engraved ones.
      const path = withWidth(drawn, 1.1 * gap, element.charJSONs ?? []);
      const hasBareLines = path !== drawn && path.lastIndexOf('M') > 0;
      boxes.push(withSides(element, gap, hasBareLines));
      paths.push(path);
      markup.push(fillPathSvg(path, element.fillRule ?? 'nonzero'));
    }
    const box = boxOfRect(Bounds.around(boxes).rect);
    const { density, gapNum } = fillGapDensity(wanted, this.raiseFillDensity);
    let rendered = { density, densityY: densityY * gapNum };
    if (this.raiseFillDensity) {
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
    const { source, files, folder } = this.job;
    const box = boxOfRect(Bounds.around(elements).rect);
    const { x, y, width, height } = box;
    const filename = `${params.id}.svg`;
    const element: Record<string, unknown> = {
      x,
      y,
      width,
      height,
      oWidth: width,
      oHeight: height,
      ...params,
      // Kerf and tabs never come from a display's settings.
      enableKerf: false,
      enableBreakPoint: false,
      filename,
    };
    if (params.processingType === 'VECTOR_CUTTING') element.planningMode = 'InsideFirst';
    fillDefaults(element, VECTOR_DEFAULT_FIELDS);
    source.updateElementData(element, false);

    const markup = elements.map((member) => outlinePathSvg(lineOf(member))).join('');
    files.addImgProcessTask(() => files.write(folder + filename, buildSvgDocument(box, markup)));
  }
}

function lineOf(element: CanvasElement): string {
  const path = pathDataOf(element);
  return element.charJSONs?.length ? withoutWayBack(path) : path;
}

/** In mm. Lines that were turned or mirrored are hardly ever exactly level or upright. */
const NO_LENGTH = 1e-3;

/**
 * A level or upright line has no height or no width, but its image needs both. And among several bare lines, those at the
 * edges would be lost. So the box gets room around them, but not beyond the bed.
 */
function withSides({ x, y, width, height }: Box, least: number, hasBareLines: boolean): Box {
  const side = (at: number, length: number): [start: number, length: number] => {
    // Missing values of a damaged design are refused later.
    if (!Number.isFinite(length) || (!hasBareLines && Math.abs(length) > NO_LENGTH)) return [at, length];
    const start = at < 0 ? at - least / 2 : Math.max(0, at - least / 2);
    return [start, at + length + least / 2 - start];
  };
  const [left, across] = side(x, width);
  const [top, down] = side(y, height);
  return { x: left, y: top, width: across, height: down };
}

/** In mm. Boxes are rounded. */
const NEAR = 1;

function pathDataOf({ path, dPath, x, y, width, height }: CanvasElement): string {
  if (path || !dPath) return path || '';
  // A display's own path may count from the display's corner. It would be burnt far beside its frame.
  const [startX = x, startY = y] = numbersIn(dPath);
  const isBeside = (at: number, from: number, length: number) =>
    at < from - NEAR || at > from + length + NEAR;
  if (isBeside(startX, x, width) || isBeside(startY, y, height))
    throw new Error('a part of the design would be burnt at another place.');
  return dPath;
}
