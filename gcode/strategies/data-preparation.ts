/*
 * Prepares a generator for its work: old job data is cleared, a new parser is put on the
 * generator, and the design in the context is expanded and parsed. The steps share state through
 * the generator and its `ctx`, so their order matters. The processing area is set on the parser
 * last, after parsing.
 */
import type { ProcessingAreaTable } from '../device-config';
import type { GcodeGenerator } from '../generator';
import { GeneratorLogger } from '../generator-logger';
import { GcodeFileLayout } from '../job/file-layout';
import { GeneratorDataParser } from '../job/generator-data-parser';
import type { ProcessingArea } from '../job/types';
import { handleMultiFocalLen } from './multi-focal-len';
import { handleMultiParameter } from './multi-parameter';

/** Turns a generator's design into the parsed job that both programs are made from. */
export class DataPreStrategy<G extends GcodeGenerator = GcodeGenerator> {
  constructor(protected readonly generator: G) {}

  async prepareData(): Promise<void> {
    await this.clearOriginalData();
    this.createDataParser();
    // Read after `createDataParser`, which replaces the generator's parser; taken earlier, this
    // would be the previous one.
    const { ctx, dataParser } = this.generator;
    // Both handlers replace `ctx.canvasData` and `ctx.deviceData`, so they must run before
    // `parseData` reads them. The second also sees the elements that the first adds.
    handleMultiParameter(ctx, dataParser);
    handleMultiFocalLen(ctx, dataParser);
    this.parseData();
  }

  async clearOriginalData(): Promise<void> {
    const { fs, appDataPath } = this.generator.platform;
    try {
      await fs.emptyAppDirSync(`${appDataPath}/${GcodeFileLayout.originalDataPath}`, true);
    } catch (error) {
      GeneratorLogger.debug('no job folder to remove', error);
    }
  }

  createDataParser(): void {
    const { platform, canvasInfo, ctx } = this.generator;
    const dataParser = new GeneratorDataParser(platform, canvasInfo.maskInfo);
    dataParser.layerOrder = ctx.layerOrder ?? [];
    this.generator.dataParser = dataParser;
  }

  parseData(): void {
    const { ctx, dataParser } = this.generator;
    GeneratorLogger.info('start parseData');
    dataParser.parse(ctx.canvasData, ctx.deviceData);
    GeneratorLogger.info('parseData completed');
    this.processCurrentArea();
  }

  processCurrentArea(): void {
    const { ctx, config, canvasInfo, dataParser } = this.generator;
    // A copy, so that the start position isn't written into the configuration's table.
    const area = { ...getCurrentArea(config.area, ctx.deviceData.mode) };
    const axis = canvasInfo.centralAxisPosition;
    if (typeof axis === 'object' && axis) {
      area.startX = axis.startX;
      area.startY = axis.startY;
    } else {
      // A plain number moves X alone. 0 counts as a position, while null or undefined keeps the
      // area's own start.
      area.startX = axis ?? area.startX;
    }
    dataParser.processingArea = area;
  }
}

export function getCurrentArea({ base, data }: ProcessingAreaTable, mode: string): ProcessingArea {
  const area = data.find(({ key }) => key === mode) ?? base;
  GeneratorLogger.info(`current device base width: ${area.width}, height: ${area.height}`);
  return area;
}
