/*
 * Adds this series' own work to the inherited steps of a job. Once the elements exist, reliefs
 * among them are replaced by their layers; once head and tail exist, the start commands go before
 * the head. Both change the manifest that dataParser holds, so each has to follow its inherited
 * step. The reply then gets the path and scale of the preview.
 */
import { accessoryGcode } from '../../job/accessories';
import { GcodeFileLayout } from '../../job/file-layout';
import type { GcodeReply } from '../../job/platform';
import { SeriesProcessStrategy } from '../../strategies/series-strategies';
import type { LrGcodeConfig } from './config';
import { hasReliefElements } from './data-preparation';
import { startCommands } from './head-tail';
import { genReliefData } from './relief-slicer';

const PREVIEW_SCALE = 10;

export class LrProcessStrategy extends SeriesProcessStrategy<LrGcodeConfig> {
  override async generate(): Promise<GcodeReply> {
    const reply = await super.generate();
    const { ctx, platform } = this.generator;
    return {
      ...reply,
      noPreview: hasReliefElements(ctx.deviceData),
      gcodePreViewPath: `file://${platform.appDataPath}/${GcodeFileLayout.previewPath}`,
      snapShotScale: PREVIEW_SCALE,
    };
  }

  override async genProcessElements(): Promise<void> {
    await super.genProcessElements();
    const { dataParser, deviceInfo, platform } = this.generator;
    // Jobs in another mode skip the slicing, so their elements stay as the inherited step has left
    // them.
    if (dataParser.processMode === 'RELIEF_PROCESS') await genReliefData(dataParser, platform, deviceInfo);
  }

  override async generalGcodeHeadAndTail(): Promise<void> {
    await super.generalGcodeHeadAndTail();
    const { ctx, dataParser, deviceInfo, platform } = this.generator;
    const accessories = accessoryGcode(deviceInfo, platform.storage);
    dataParser.source.prefixGCodeHead(startCommands(ctx.deviceType, accessories.head));
  }
}
