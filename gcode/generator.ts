import { loadConfig } from './config-loader';
import { type CanvasInfo, GENERATE_TYPE, type GenerateContext, type GenerateResult } from './context';
import type { DeviceGcodeConfig } from './device-config';
import { GeneratorLogger } from './generator-logger';
import type { BorderStrategy } from './job/border-strategy';
import type { GeneratorDataParser, GeneratorPlatform } from './job/generator-data-parser';
import type { ProcessStrategy } from './job/process-strategy';
import type { StrategyGenerator } from './job/strategy';
import type { DataPreStrategy } from './strategies/data-preparation';

/** Makes the programs of one design. A series supplies the three strategies that do it. */
export abstract class GcodeGenerator<C extends DeviceGcodeConfig = DeviceGcodeConfig>
  implements StrategyGenerator
{
  /** A copy, as preparing a job replaces its data. */
  readonly ctx: GenerateContext;
  readonly config: C;
  /** Set by the data preparation. */
  dataParser!: GeneratorDataParser;

  protected abstract readonly dataPreStrategy: DataPreStrategy;
  protected abstract readonly processStrategy: ProcessStrategy;
  protected abstract readonly borderStrategy: BorderStrategy;

  constructor(
    context: GenerateContext,
    readonly platform: GeneratorPlatform,
  ) {
    this.ctx = { ...context };
    this.config = loadConfig(context.deviceType) as C;
  }

  get deviceInfo(): Readonly<Record<string, unknown>> {
    return this.ctx.processingOptions?.deviceInfo ?? {};
  }

  get canvasInfo(): CanvasInfo {
    return this.ctx.processingOptions?.canvasInfo ?? {};
  }

  async generate(): Promise<GenerateResult> {
    GeneratorLogger.info(`start generate ${this.ctx.type}`);
    await this.dataPreStrategy.prepareData();
    const result = await this.generatePrograms();
    GeneratorLogger.info('generate completed', JSON.stringify(result));
    return { ...result, dataParser: this.dataParser };
  }

  private async generatePrograms(): Promise<Omit<GenerateResult, 'dataParser'>> {
    const { type } = this.ctx;
    if (type === GENERATE_TYPE.WALK_BORDER) return this.borderStrategy.generate();
    const result = await this.processStrategy.generate();
    if (type === GENERATE_TYPE.PROCESS) return result;
    const { border } = await this.borderStrategy.generate();
    return { ...result, border };
  }
}
