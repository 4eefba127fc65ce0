/*
 * Supplies the series' steps for parameters, elements, and head and tail. Only elements does more
 * than delegate: it keeps the working type it gets back on the parser, except for frames.
 */
import type { SeriesTransforms } from '../../strategies/transforms';
import type { LrGcodeConfig } from './config';
import { transformElements } from './elements';
import { buildLrHeadTail } from './head-tail';
import { transformProcessParams } from './process-params';

export const lrTransforms: SeriesTransforms<LrGcodeConfig> = {
  processParams: transformProcessParams,

  elements(parser, options) {
    const { workingType } = transformElements(parser, options);
    // A frame says nothing about the type of its job.
    if (!options.isWalkBorder) parser.workingType = workingType;
  },

  headAndTail: buildLrHeadTail,
};
