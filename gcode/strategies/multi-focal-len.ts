import { commandNumber } from '../command-number';
import type { GenerateContext } from '../context';
import { GeneratorLogger } from '../generator-logger';
import { isIgnored } from '../job/arrange';
import { processingOf } from '../job/component-parts';
import type { JobDataParser } from '../job/data-parser';
import type { CanvasElement } from '../job/types';

/** In these modes the piece lies in an attachment, high above the bed. */
const ATTACHMENT_MODES = ['LASER_CYLINDER', 'CONVEYOR_EXTENSION', 'LASER_CONVEYOR_FEEDER'];

/**
 * If everything that is burnt has a height, a layer is made for each height, the lowest first. Heights count from the bed,
 * and displays keep them in every mode. So they are ignored with an attachment, into which they would lead the head.
 */
export function handleMultiFocalLen(ctx: GenerateContext, dataParser: JobDataParser): void {
  const { canvasData, deviceData } = ctx;
  const isBurnt = (element: CanvasElement) => {
    const display = processingOf(element, deviceData.displays);
    return !display || !isIgnored(display);
  };
  if (ATTACHMENT_MODES.includes(deviceData.mode) || !canvasData.filter(isBurnt).every(hasHeight)) return;
  ctx.canvasData = canvasData.map((element) => {
    const z = commandNumber(element.style?.customZ || element.stroke?.customZ, 'customZ');
    return { ...element, z, layerTag: String(z) };
  });

  const { mode, data } = deviceData;
  const settings = data[mode] && { ...data[mode], isMultiFocalLen: true };
  ctx.deviceData = { ...deviceData, data: { ...data, [mode]: settings } };
  const heights = ctx.canvasData.map(({ z }) => z!).sort((a, b) => a - b);
  dataParser.layerOrder = heights.map(String);
  GeneratorLogger.info('genMultiFocalLen ==>', heights.join(','));
}

/** An empty field is no height: with 0, the head would go down to the bed. */
const hasHeight = ({ style, stroke }: CanvasElement) =>
  [style?.customZ, stroke?.customZ].some((height: unknown) => (height ?? '') !== '');
