/*
 * Joins the data preparation, the process and the border strategy of the LR series into one
 * generator per model and enters these in the registry under their device types. The base class is
 * a complete generator itself, and its subclasses replace nothing but the border strategy. The
 * strategies get the generator passed in, so they work on the same state, such as the relief flag
 * that the data preparation sets.
 */
import { GcodeGenerator } from '../../generator';
import { GeneratorRegistry } from '../../registry';
import {
  LR330BorderStrategy,
  LR360BorderStrategy,
  LR390BorderStrategy,
  LR390Class4BorderStrategy,
  LrBorderStrategy,
} from './border-strategies';
import type { LrGcodeConfig, LrTransformOptions } from './config';
import { LrDataPreStrategy } from './data-preparation';
import { LrProcessStrategy } from './process-strategy';

/** The models of the series differ in how they frame. */
export class SabloMaxGenerator extends GcodeGenerator<LrGcodeConfig> {
  /** Set by the data preparation. */
  hasReliefElements = false;

  protected readonly dataPreStrategy = new LrDataPreStrategy(this);
  protected readonly processStrategy = new LrProcessStrategy(this);
  /**
   * A subclass sets its own strategy after this initializer has run, so for the other models this
   * object is made first and then replaced. Nothing should hold on to it during construction.
   */
  protected readonly borderStrategy: LrBorderStrategy = new LrBorderStrategy(this);

  transformOptions(isWalkBorder: boolean): LrTransformOptions {
    const { config, ctx, deviceInfo, dataParser } = this;
    const processingArea = dataParser.processingArea!;
    return { config, deviceData: ctx.deviceData, deviceInfo, processingArea, isWalkBorder };
  }
}

export class LR330Generator extends SabloMaxGenerator {
  protected override readonly borderStrategy: LrBorderStrategy = new LR330BorderStrategy(this);
}

export class LR360Generator extends SabloMaxGenerator {
  protected override readonly borderStrategy: LrBorderStrategy = new LR360BorderStrategy(this);
}

export class LR390Generator extends SabloMaxGenerator {
  protected override readonly borderStrategy: LrBorderStrategy = new LR390BorderStrategy(this);
}

export class LR390Class4Generator extends SabloMaxGenerator {
  protected override readonly borderStrategy: LrBorderStrategy = new LR390Class4BorderStrategy(this);
}

export function registerLrGenerators(): void {
  GeneratorRegistry.register('SabloMax', SabloMaxGenerator);
  GeneratorRegistry.register('LR330', LR330Generator);
  GeneratorRegistry.register('LR360', LR360Generator);
  // The LR380 shares the class of the LR330, so a change to that model's framing changes both.
  GeneratorRegistry.register('LR380', LR330Generator);
  GeneratorRegistry.register('LR390', LR390Generator);
  GeneratorRegistry.register('LR390-CLASS-4', LR390Class4Generator);
}
