/*
 * Lets the model's config decide how a frame runs, from the base class's settings, the machine's
 * information and the length of the outline; without a framing function those settings are
 * returned as they are, and nothing is logged.
 */
import type { WalkBorderParams } from '../../job/types';
import { SeriesBorderStrategy } from '../../strategies/series-strategies';
import type { LrGcodeConfig } from './config';
import { outlineLength } from './frame-power';

export class LrBorderStrategy extends SeriesBorderStrategy<LrGcodeConfig> {
  override getWalkBorderParams(): WalkBorderParams {
    const { config, ctx, dataParser, deviceInfo, platform } = this.generator;
    const defaults = super.getWalkBorderParams();
    if (!config.framing) return defaults;
    const params = config.framing(defaults, deviceInfo, outlineLength(dataParser));
    const { power, speed } = params;
    platform.logger.info(`${ctx.deviceType} walk border power adjusted: ${power}, speed: ${speed}`);
    return params;
  }
}
