import { commandNumber } from '../command-number';
import type { BuildParams } from '../device-config';
import { canvasBox } from '../job/bounds';
import type { JobDataParser } from '../job/data-parser';
import { applyTabParams } from '../job/element-fields';
import { overScanDistance, round3 } from '../job/element-values';
import type { ProcessElement, ProcessingArea, ProcessParams } from '../job/types';
import { RASTER_PROCESSING_TYPES } from '../vocabulary';

interface MotionOptions {
  config: { process: { buildParams: Pick<BuildParams, 'overScanRequired'> } };
  processingArea: ProcessingArea;
}

export interface ElementRules {
  /** Grey images get the upper end of their power range as their power. */
  isGrayAtPeak?: boolean;
  /** How far the head goes down to an element, in mm; without it the elements have no `z`. */
  focalLen?: number;
  commands(element: ProcessElement, isRaster: boolean): { head: string; tail: string };
}

/** Gives every element of the manifest its motion and the commands around it. */
export function fillElements(parser: JobDataParser, options: MotionOptions, rules: ElementRules): void {
  const { source, platform } = parser;
  const { isGrayAtPeak = false, focalLen, commands } = rules;
  platform.logger.info('transformElements execute');
  for (const element of source.elements) {
    element.processDirection = source.params.processDirection;
    element.overDist = overScanOf(element, source.params, options);
    if (isGrayAtPeak) setPeakPower(element);
    const isRaster = isRasterElement(element);
    element.type ??= isRaster ? 'bitmap' : 'Vector';
    applyTabParams(element);
    if (focalLen !== undefined) element.z = focalLen + cuttingDropOf(element);
    const { head, tail } = commands(element, isRaster);
    element.head = head;
    element.tail = tail;
  }
}

export const isRasterElement = ({ processingType = '' }: ProcessElement) =>
  RASTER_PROCESSING_TYPES.includes(processingType);

export function overScanOf(
  element: ProcessElement,
  params: ProcessParams,
  { config, processingArea }: MotionOptions,
): number {
  if (!config.process.buildParams.overScanRequired) return 0;
  const isVertical = params.processDirection?.direct === 'topToBottom';
  const motion = { speed: (element.speed ?? 0) / 60, accel: Number(params.accel), isVertical };
  return overScanDistance(motion, canvasBox(element), processingArea);
}

export function setPeakPower(element: ProcessElement): void {
  if (element.bitmapMode === 'grayscale') element.power = element.powerMinMaxRange?.[1] ?? element.power;
}

/** How much further the head goes down for an element that is cut deep. */
function cuttingDropOf({ cuttingDrop, cuttingDropValue }: ProcessElement): number {
  return cuttingDrop ? commandNumber(cuttingDropValue, 'cuttingDropValue') : 0;
}

export const powerFactor = ({ power }: ProcessElement) => round3(commandNumber(power, 'power') / 1000);

/** The line that tells the machine how an image is burnt. */
export function rasterConfig(element: ProcessElement): string {
  const { dpi = [0, 0], powerMinMaxRange, bitmapMode } = element;
  const config = {
    powerFactor: powerFactor(element),
    // Lines per millimetre.
    density: Number((dpi[0] / 25.4).toFixed(2)),
    power: powerMinMaxRange,
    bitmapMode: bitmapMode || 'grayscale',
    isVector: false,
  };
  return `# blockConfig=${JSON.stringify(config)}\n`;
}

/** The same for a path, without the end of its line. */
export const vectorConfig = (element: ProcessElement) =>
  `# blockConfig={"powerFactor": ${powerFactor(element)}, "isVector": true}`;
