/*
 * Turns a generation context into programs for processing, for walking the border, or for both.
 * The constructor loads the device's configuration and builds the strategies around the generator
 * itself. Then generate() awaits the data preparation, which sets dataParser, and runs the
 * strategies through the parser's makeFor. The fill methods read dataParser, so they must not be
 * called before the preparation is done.
 */
import { loadConfig } from './config-loader';
import { type CanvasInfo, GENERATE_TYPE, type GenerateContext, type GenerateResult } from './context';
import type { DeviceGcodeConfig } from './device-config';
import { GeneratorLogger } from './generator-logger';
import type { BorderStrategy } from './job/border-strategy';
import type { GeneratorDataParser, GeneratorPlatform } from './job/generator-data-parser';
import type { ProcessStrategy } from './job/process-strategy';
import type { StrategyGenerator } from './job/strategy';
import type { DataPreStrategy } from './strategies/data-preparation';
import type { SeriesTransforms, TransformOptions } from './strategies/transforms';

/** The parts from which a generator is made. */
export interface GeneratorParts<C extends DeviceGcodeConfig = DeviceGcodeConfig> {
  readonly dataPreparation: new (generator: GcodeGenerator<C>) => DataPreStrategy;
  readonly process: new (generator: GcodeGenerator<C>) => ProcessStrategy;
  readonly border: new (generator: GcodeGenerator<C>) => BorderStrategy;
  readonly transforms: SeriesTransforms<C>;
}

/** Makes the programs of one design. */
export class GcodeGenerator<C extends DeviceGcodeConfig = DeviceGcodeConfig> implements StrategyGenerator {
  /** A copy, as preparing a job replaces its data. */
  readonly ctx: GenerateContext;
  readonly config: C;
  /** Set by the data preparation. */
  dataParser!: GeneratorDataParser;

  private readonly transforms: SeriesTransforms<C>;
  private readonly dataPreStrategy: DataPreStrategy;
  private readonly processStrategy: ProcessStrategy;
  private readonly borderStrategy: BorderStrategy;

  constructor(
    context: GenerateContext,
    readonly platform: GeneratorPlatform,
    parts: GeneratorParts<C>,
  ) {
    // The copy is shallow: replacing a field leaves the caller's context alone, but changing a
    // nested object would reach it.
    this.ctx = { ...context };
    // The cast is not checked at run time, so the parts must suit the series of this device type.
    this.config = loadConfig(context.deviceType) as C;
    this.transforms = parts.transforms;
    // The strategies receive a generator that is still being built: ctx, config and platform are
    // set, dataParser is not, so their constructors can't use it.
    this.dataPreStrategy = new parts.dataPreparation(this);
    this.processStrategy = new parts.process(this);
    this.borderStrategy = new parts.border(this);
  }

  get deviceInfo(): Readonly<Record<string, unknown>> {
    return this.ctx.processingOptions?.deviceInfo ?? {};
  }

  get canvasInfo(): CanvasInfo {
    return this.ctx.processingOptions?.canvasInfo ?? {};
  }

  // How the series fills the manifest of the program that is being made.

  fillProcessParams(): void {
    this.transforms.processParams(this.dataParser, this.transformOptions);
  }

  fillElements(): void {
    this.transforms.elements(this.dataParser, this.transformOptions);
  }

  /**
   * The transform returns both texts, and they are stored in the parser's source here.
   */
  fillHeadAndTail(): void {
    const { gcodeHead, gcodeTail } = this.transforms.headAndTail(this.dataParser, this.transformOptions);
    this.dataParser.source.updateGcodeHead(gcodeHead);
    this.dataParser.source.updateGcodeTail(gcodeTail);
  }

  /**
   * Built anew on each access, so a fill sees the parser's current area and border flag. The
   * assertion on processingArea checks nothing at run time.
   */
  private get transformOptions(): TransformOptions<C> {
    const { config, ctx, deviceInfo, dataParser } = this;
    const { isWalkBorder, processingArea } = dataParser;
    return { config, deviceData: ctx.deviceData, deviceInfo, processingArea: processingArea!, isWalkBorder };
  }

  async generate(): Promise<GenerateResult> {
    GeneratorLogger.info(`start generate ${this.ctx.type}`);
    await this.dataPreStrategy.prepareData();
    const result = await this.dataParser.makeFor(this.ctx.ordered, () => this.generatePrograms());
    // Logged before dataParser is added, so the parser isn't serialised with the result.
    GeneratorLogger.info('generate completed', JSON.stringify(result));
    return { ...result, dataParser: this.dataParser };
  }

  /**
   * A type other than WALK_BORDER and PROCESS runs both strategies, one after the other. Only the
   * border is taken from the second result, and it replaces a border in the first.
   */
  private async generatePrograms(): Promise<Omit<GenerateResult, 'dataParser'>> {
    const { type } = this.ctx;
    if (type === GENERATE_TYPE.WALK_BORDER) return this.borderStrategy.generate();
    const result = await this.processStrategy.generate();
    if (type === GENERATE_TYPE.PROCESS) return result;
    const { border } = await this.borderStrategy.generate();
    return { ...result, border };
  }
}
