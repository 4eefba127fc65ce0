import type { DeviceGcodeConfig } from '../device-config';
import type { GcodeGenerator } from '../generator';
import { BorderStrategy } from '../job/border-strategy';
import { ProcessStrategy } from '../job/process-strategy';

/** Makes the program of a job by the transforms of its series. */
export class SeriesProcessStrategy<C extends DeviceGcodeConfig = DeviceGcodeConfig> extends ProcessStrategy<
  GcodeGenerator<C>
> {
  override async genProcessParams(): Promise<void> {
    this.generator.fillProcessParams();
  }

  override async genProcessElements(): Promise<void> {
    this.generator.fillElements();
  }

  override async generalGcodeHeadAndTail(): Promise<void> {
    this.generator.fillHeadAndTail();
  }
}

/** Frames by the transforms of the series. The plain strategy uses what the job has left in the manifest. */
export class SeriesBorderStrategy<C extends DeviceGcodeConfig = DeviceGcodeConfig> extends BorderStrategy<
  GcodeGenerator<C>
> {
  override async genProcessParams(): Promise<void> {
    this.generator.fillProcessParams();
  }

  override async genProcessElements(): Promise<void> {
    this.generator.fillElements();
  }

  override async generalGcodeHeadAndTail(): Promise<void> {
    this.generator.fillHeadAndTail();
  }
}

/** For machines that can't frame. */
export class NoWalkBorderStrategy extends BorderStrategy {
  override async generate(): Promise<never> {
    const { deviceType } = this.generator.ctx;
    throw new Error(`${deviceType} does not support walk border，please specify GENERATE_TYPE as PROCESS`);
  }
}
