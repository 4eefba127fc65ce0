/*
 * Builds the program of a knife job with an extra output path and points the reply at that file;
 * other modes go through the base class unchanged.
 */
import { GcodeFileLayout } from '../../job/file-layout';
import type { GcodeReply, GcodeRequest } from '../../job/platform';
import { SeriesProcessStrategy } from '../../strategies/series-strategies';
import type { FennowGcodeConfig } from './config';
import { isKnifeMode } from './knife';

const PREVIEW = GcodeFileLayout.knifePreviewPath;

/** For a knife job the kit also writes a second program, which can be shown. */
export class FennowProcessStrategy extends SeriesProcessStrategy<FennowGcodeConfig> {
  override async buildGCode(request: GcodeRequest): Promise<GcodeReply> {
    const { dataParser, platform } = this.generator;
    if (!isKnifeMode(dataParser.processMode)) return super.buildGCode(request);
    const reply = await super.buildGCode({ ...request, preview_path: PREVIEW });
    // Must follow the spread, or the gcode of the base reply would win.
    return { ...reply, gcode: `${platform.appDataPath}/${PREVIEW}` };
  }
}
