/*
 * Completes each element of a job in place and derives the working type from the kinds of
 * processing it holds. For each element it settles colour data, direction, overscan and peak
 * power, and then has the commands written from the result. Along the way it tallies the
 * processing types, which decide the working type and whether images are to be resized. The
 * process parameters must be complete beforehand, since they are only read in the loop.
 */
import type { JobDataParser } from '../../job/data-parser';
import { pixelCount } from '../../job/density';
import { assertLit } from '../../job/element-fields';
import { workingTypeOf } from '../../job/element-values';
import type { ProcessElement, ProcessParams } from '../../job/types';
import { overScanOf, setPeakPower } from '../../strategies/elements';
import { AngleType, COLOR_PROCESSING_TYPES } from '../../vocabulary';
import type { LrTransformOptions } from './config';
import { elementCommands } from './element-commands';
import { passThroughOf } from './pass-through';

/** Gives every element of the manifest its motion and its commands and answers the job's working type. */
export function transformElements(
  parser: JobDataParser,
  options: LrTransformOptions,
): { workingType?: number } {
  const { source, platform, mergeIds } = parser;
  const { params } = source;
  const { process } = options.config;
  platform.logger.info('transformElements execute');
  const { accel, enableRelative, start, processDirection, imageComposite } = params;
  const { dreedyTsp, processMode, scanDirection, isMultiFocalLen } = params;
  platform.logger.info('transformElements params', {
    ...{ accel, enableRelative, start, processDirection, imageComposite },
    ...{ dreedyTsp, processMode, scanDirection, isMultiFocalLen },
  });

  const writeCommands = elementCommands(params, options);
  const tally: Record<string, number> = {};
  const count = (type: string) => {
    tally[type] = (tally[type] ?? 0) + 1;
  };
  for (const element of source.elements) {
    const type = element.processingType ?? '';
    // Taken before prepareColorElement replaces the range, so the commands get the user's own
    // values.
    const powerRange = element.powerMinMaxRange;
    count(type);
    if (COLOR_PROCESSING_TYPES.includes(type)) {
      prepareColorElement(element, mergeIds.generateMergeId());
      // A colour element counts under two types: one such element adds 1 to its own type and 1 to
      // this one.
      count('FILL_VECTOR_ENGRAVING');
    }
    const isStraight = setDirection(element, params);
    // Must follow setDirection, which replaces the whole processDirection and would wipe out the
    // shortest way.
    if (process.smartSupportType.includes(type)) setShortestWay(element, params);
    element.overDist = overScanOf(element, params, options);
    setPeakPower(element);
    assertLit(element);
    if (type === 'BITMAP_ENGRAVING' && processMode === 'CONVEYOR_EXTENSION') {
      element.useXU = true;
      element.bitmapScanMode = 'oneWay';
    }
    // Comes last because the config line of an image includes the overDist set above.
    writeCommands(element, { isStraight, powerRange });
  }

  const workingType = workingTypeOf(tally);
  platform.logger.info(`transformElements working type: ${workingType}`);
  const hasColor = COLOR_PROCESSING_TYPES.some((type) => tally[type]);
  // Without colour elements the value is undefined and not false.
  source.updateProcessParams({ resizeImg: hasColor || undefined });
  source.fl_calib_big_blue_LR390 = passThroughOf(options)?.calibrationPath;
  return { workingType };
}

/** Colour images are never rendered together, so each has a merge id of its own. */
function prepareColorElement(element: ProcessElement, mergeId: number): void {
  // The canvas size goes first, and width and height stand in where it is missing. All are read
  // here, before the element's own size is overwritten with pixels.
  const { density = 0, power = 0, width = 0, height = 0, cWidth = width, cHeight = height } = element;
  element.powerMinMaxRange = [1, power];
  element.width = pixelCount(cWidth, density);
  element.height = pixelCount(cHeight, density);
  element.merge_id = mergeId;
}

/** Answers whether all passes of the element run in the same way. */
function setDirection(element: ProcessElement, { processDirection, processMode }: ProcessParams): boolean {
  const { direct } = processDirection!;
  const isTurned = Boolean(element.processAngle);
  // Outside the plane mode the scan angle is ignored, so only a turned element keeps its passes
  // from being alike.
  if (processMode !== 'LASER_PLANE') {
    element.processDirection = { direct };
    element.crossAngle = false;
    return !isTurned;
  }
  const angle = Number(element.scanAngle ?? 0);
  element.processDirection = { direct, angle };
  if (Number(element.angleType) !== AngleType.incremental) return !isTurned;
  element.increaseAngle = angle;
  // An increment of 0 leaves all passes alike. With 45 they differ, so the answer is false and the
  // machine isn't told to repeat by itself.
  return !isTurned && angle === 0;
}

function setShortestWay(element: ProcessElement, params: ProcessParams): void {
  // Smart composition keeps the direction set before, even if the shortest way is switched on.
  if (!params.dreedyTsp || params.imageComposite === 'smart') return;
  const direct = params.scanDirection === 'bottomToTop' ? 'greedyTspBottomToTop' : 'greedyTsp';
  // Only direct is replaced; an angle set by setDirection is kept.
  element.processDirection = { ...element.processDirection, direct };
}
