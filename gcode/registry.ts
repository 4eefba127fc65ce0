import type { GenerateContext } from './context';
import type { GcodeDeviceType } from './device-type';
import type { GcodeGenerator } from './generator';
import { GeneratorLogger } from './generator-logger';
import type { GeneratorPlatform } from './job/generator-data-parser';

type GeneratorClass = new (context: GenerateContext, platform: GeneratorPlatform) => GcodeGenerator;

const generators = new Map<string, GeneratorClass>();

/** Which generator makes the programs of a device type. */
export const GeneratorRegistry = {
  register(deviceType: GcodeDeviceType, generator: GeneratorClass): void {
    generators.set(deviceType, generator);
  },

  create(context: GenerateContext, platform: GeneratorPlatform): GcodeGenerator {
    const Generator = generators.get(context.deviceType);
    if (!Generator) {
      const message = `Unsupported deviceType: ${context.deviceType}`;
      GeneratorLogger.error(message);
      throw new Error(message);
    }
    return new Generator(context, platform);
  },
};
