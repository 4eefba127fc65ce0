import { GeneratorLogger } from './generator-logger';
import type { GeneratorPlatform } from './job/generator-data-parser';

/** What the generators use of the phone. Every member is read when it is needed, as it may be set later. */
export type GeneratorHost = Pick<GeneratorPlatform, 'appDataPath' | 'fs' | 'zqm'>;

export function createGeneratorPlatform(host: GeneratorHost): GeneratorPlatform {
  return {
    get appDataPath() {
      return host.appDataPath;
    },
    get fs() {
      return host.fs;
    },
    get zqm() {
      return host.zqm;
    },
    storage: localStorage,
    logger: GeneratorLogger,
    now: () => new Date(),
    random: Math.random,
  };
}
