import { boxOfRect } from './bounds';
import { pixelCount } from './density';
import { manifestPower, manifestSpeed } from './element-fields';
import { buildSvgDocument, fillPathSvg, outlinePathSvg, rectPathData } from './svg';
import type { BoundingRect, Box, WalkBorderParams } from './types';
import type { JobWorkspace } from './workspace';

const DEFAULT_DENSITY = 5;

export type BorderElementParams = WalkBorderParams & {
  /** Dots per centimetre of a scanned border. */
  density?: number;
};

/** Replaces the elements of a job by the single one that frames it. */
export async function createBorderElement(
  job: JobWorkspace,
  rect: BoundingRect,
  pathData: string,
  params: BorderElementParams,
  fileName?: string,
): Promise<void> {
  const box = boxOfRect(rect);
  if (!Number.isFinite(box.width)) throw new Error('There is nothing to frame.');
  if (params.mode === 'scan') addScannedBorder(job, box, pathData, params);
  else await addBorderOutline(job, box, pathData, params, fileName);
}

export async function addBorderOutline(
  { source, folder, files }: JobWorkspace,
  box: Box,
  pathData: string,
  params: WalkBorderParams,
  filename = 'border.svg',
): Promise<void> {
  source.clearElementData();
  const element = {
    ...commonFields(box, params),
    filename,
    planningMode: 'Default',
    type: 'Vector',
    overDist: 0,
    processingLightSource: 'blue',
    tab_type: 'None',
  };
  source.updateElementData(element, false, false);
  await files.write(folder + filename, buildSvgDocument(box, outlinePathSvg(pathData)));
}

/** A straight line would vanish from the image, so it gets the width of a dot, towards the machine's zero. */
function atLeastDots({ x, y, width, height }: Box, dot: number): Box {
  const [w, h] = [Math.max(width, dot), Math.max(height, dot)];
  // On an attachment that turns, a design may also lie beyond the zero.
  const from = (start: number, missing: number) => Math.min(start, Math.max(0, start - missing));
  return { x: from(x, w - width), y: from(y, h - height), width: w, height: h };
}

/** The image itself is rendered by the kit, with the other documents of the manifest. */
function addScannedBorder(
  { source }: JobWorkspace,
  outline: Box,
  pathData: string,
  params: BorderElementParams,
): void {
  const density = params.density ?? DEFAULT_DENSITY;
  const dot = 10 / density;
  const isThin = Math.min(outline.width, outline.height) < dot;
  const box = isThin ? atLeastDots(outline, dot) : outline;
  const path = isThin ? rectPathData(box) : pathData;
  const size = { width: pixelCount(box.width, density), height: pixelCount(box.height, density) };
  source.clearElementData();
  source.updateProcessParams({ imagePlanning: 'default' });
  source.addFillSvg(buildSvgDocument(box, fillPathSvg(path, 'evenodd'), size), 'border');
  const element = {
    ...commonFields(box, params),
    ...size,
    filename: 'border.png',
    dpi: [density * 2.54, density * 2.54],
    type: 'bitmap',
    merge_id: -1,
  };
  source.updateElementData(element, true, false);
}

const commonFields = ({ x, y }: Box, { power, speed }: WalkBorderParams) => ({
  x,
  y,
  power: manifestPower(power),
  speed: manifestSpeed(speed),
  layer_id: 1,
  priority_id: 1,
  repeat: 1,
});
