/*
 * Keeps the generator parts in one map shared by the whole program, which `register` fills and
 * `create` looks up by the context's `deviceType`. A type has to be registered before its first
 * generator is created, or `create` logs the error and throws. Registering a type again replaces
 * its parts.
 */
import type { GenerateContext } from './context';
import type { DeviceGcodeConfig } from './device-config';
import type { GcodeDeviceType } from './device-type';
import { GcodeGenerator, type GeneratorParts } from './generator';
import { GeneratorLogger } from './generator-logger';
import type { GeneratorPlatform } from './job/generator-data-parser';

const generators = new Map<string, GeneratorParts>();

/** The parts of the generator for each device type. */
export const GeneratorRegistry = {
  /** The parts must fit the configuration that the device type loads. */
  register<C extends DeviceGcodeConfig>(deviceType: GcodeDeviceType, parts: GeneratorParts<C>): void {
    // The map mixes parts for different configurations, so their type `C` is lost here.
    generators.set(deviceType, parts as unknown as GeneratorParts);
  },

  create(context: GenerateContext, platform: GeneratorPlatform): GcodeGenerator {
    const parts = generators.get(context.deviceType);
    if (!parts) {
      const message = `Unsupported deviceType: ${context.deviceType}`;
      GeneratorLogger.error(message);
      throw new Error(message);
    }
    return new GcodeGenerator(context, platform, parts);
  },
};
