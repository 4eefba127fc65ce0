import { accessoryGcode } from '../../job/accessories';
import { GcodeFileLayout } from '../../job/file-layout';
import type { GcodeReply } from '../../job/platform';
import { ProcessStrategy } from '../../job/process-strategy';
import { transformElements } from './elements';
import type { SabloMaxGenerator } from './generators';
import { buildLrHeadTail, startCommands } from './head-tail';
import { transformProcessParams } from './process-params';
import { genReliefData } from './relief-slicer';

const PREVIEW_SCALE = 10;

export class LrProcessStrategy extends ProcessStrategy<SabloMaxGenerator> {
  override async generate(): Promise<GcodeReply> {
    const reply = await super.generate();
    const { hasReliefElements, platform } = this.generator;
    return {
      ...reply,
      noPreview: hasReliefElements,
      gcodePreViewPath: `file://${platform.appDataPath}/${GcodeFileLayout.previewPath}`,
      snapShotScale: PREVIEW_SCALE,
    };
  }

  override async genProcessParams(): Promise<void> {
    transformProcessParams(this.generator.dataParser, this.generator.transformOptions(false));
  }

  override async genProcessElements(): Promise<void> {
    const { dataParser, deviceInfo, platform } = this.generator;
    const { workingType } = transformElements(dataParser, this.generator.transformOptions(false));
    dataParser.workingType = workingType;
    if (dataParser.processMode === 'RELIEF_PROCESS') await genReliefData(dataParser, platform, deviceInfo);
  }

  override async generalGcodeHeadAndTail(): Promise<void> {
    const { ctx, dataParser, deviceInfo, platform } = this.generator;
    const { gcodeHead, gcodeTail } = buildLrHeadTail(dataParser, this.generator.transformOptions(false));
    const accessories = accessoryGcode(deviceInfo, platform.storage);
    dataParser.source.updateGcodeHead(startCommands(ctx.deviceType, accessories.head) + gcodeHead);
    dataParser.source.updateGcodeTail(gcodeTail);
  }
}
