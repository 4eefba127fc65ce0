/*
 * Makes the frame that shows where a job will lie. The base class sends parameters, elements and
 * head and tail through the functions of the series, each time with options from
 * transformOptions(true). The subclasses differ in the power and speed of the frame, and one also
 * adds a value for the head template.
 */
import { GeneratorLogger } from '../../generator-logger';
import { BorderStrategy } from '../../job/border-strategy';
import type { WalkBorderParams } from '../../job/types';
import type { TemplateValues } from '../../template-expression';
import { transformElements } from './elements';
import { mapPower, powerByTemp } from './frame-power';
import type { SabloMaxGenerator } from './generators';
import { buildLrHeadTail } from './head-tail';
import { transformProcessParams } from './process-params';

export class LrBorderStrategy extends BorderStrategy<SabloMaxGenerator> {
  override async genProcessParams(): Promise<void> {
    transformProcessParams(this.generator.dataParser, this.generator.transformOptions(true));
  }

  override async genProcessElements(): Promise<void> {
    transformElements(this.generator.dataParser, this.generator.transformOptions(true));
  }

  override async generalGcodeHeadAndTail(): Promise<void> {
    const { dataParser } = this.generator;
    // The getter is read on the instance, so a subclass can add head values without overriding
    // this method.
    const options = { ...this.generator.transformOptions(true), extraHead: this.extraHead };
    const { gcodeHead, gcodeTail } = buildLrHeadTail(dataParser, options);
    dataParser.source.updateGcodeHead(gcodeHead);
    dataParser.source.updateGcodeTail(gcodeTail);
  }

  protected get extraHead(): TemplateValues {
    return {};
  }
}

export class LR330BorderStrategy extends LrBorderStrategy {
  override getWalkBorderParams(): WalkBorderParams {
    // The setting is in tenths: 55 gives 5.5. Only null or undefined takes the default, so a
    // stored 0 stays 0.
    const power = Number(this.generator.deviceInfo.framePower ?? 55) / 10;
    GeneratorLogger.info(`LR330 walk border power adjusted: ${power}`);
    return { ...super.getWalkBorderParams(), power };
  }
}

export class LR360BorderStrategy extends LrBorderStrategy {
  override getWalkBorderParams(): WalkBorderParams {
    const { power } = super.getWalkBorderParams();
    // Only the default power is used, as input to the temperature formula: 5 gives 4.5 at 25 °C
    // and 5 at 10 °C.
    return { power: mapPower(this.generator.deviceInfo.blueLaserTemp, power), speed: 12_000, mode: 'rect' };
  }
}

export class LR390BorderStrategy extends LrBorderStrategy {
  override getWalkBorderParams(): WalkBorderParams {
    const { smallWalkBorderPower, largeWalkBorderPower } = this.generator.deviceInfo;
    // A setting that is missing, not a number or 0 falls back to the value after ||. A stored 130
    // gives 13.
    const params = this.isLongOutline
      ? { power: Number(largeWalkBorderPower) / 10 || 12.5, speed: 24_000 }
      : { power: Number(smallWalkBorderPower) / 10 || 3.5, speed: 3333 };
    GeneratorLogger.info(`LR390 walk border power adjusted: ${params.power}, speed: ${params.speed}`);
    return { ...params, mode: 'rect' };
  }

  protected override get extraHead(): TemplateValues {
    // Uses the same test as the power and speed above, so the head can't disagree with them about
    // the length.
    return { lengthFifty: this.isLongOutline };
  }

  private get isLongOutline(): boolean {
    const { width, height } = this.generator.dataParser.boundingRect;
    // The limit itself counts as short: 15 by 10 mm makes exactly 50.
    return 2 * (width + height) > 50;
  }
}

export class LR390Class4BorderStrategy extends LrBorderStrategy {
  override getWalkBorderParams(): WalkBorderParams {
    const { customFramePower, blueLaserTemp } = this.generator.deviceInfo;
    // The temperature is added in tenths, before the division: 125 at 40 °C becomes 133, so 13.3.
    return { power: powerByTemp(customFramePower, blueLaserTemp) / 10, speed: 24_000, mode: 'rect' };
  }
}
