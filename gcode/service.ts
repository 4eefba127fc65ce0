/*
 * Turns a design into a machine program, taken either as a ready context or as the path of a
 * project file that is converted to a context first. Both ways end in `run`, which has the
 * registry create a generator and starts it.
 */
import { makeAsSaved } from '@/common/as-saved';
import type { GenerateContext, GenerateResult } from './context';
import { GeneratorLogger } from './generator-logger';
import type { GeneratorPlatform } from './job/generator-data-parser';
import { prepareExclusively } from './job/preparation-queue';
import { prepareVyxContext, type VyxOptions } from './project-context';
import { GeneratorRegistry } from './registry';
import { registerGenerators } from './series/generators';

// Runs when the module loads, so that `run` finds the registry filled.
registerGenerators();

/** Makes machine programs from designs, one at a time. */
export class GcodeGeneratorService {
  constructor(private readonly platform: GeneratorPlatform) {}

  generateGcode(context: GenerateContext): Promise<GenerateResult> {
    return prepareExclusively(() => this.run(context));
  }

  /** The same for a design in a project file. */
  generateGcodeByVyx(path: string, options: VyxOptions = {}): Promise<GenerateResult> {
    const make = async () => {
      GeneratorLogger.time('convertVyx');
      const preparing = prepareVyxContext(this.platform, path, options);
      // `finally` stops the timer when the conversion fails too, and the error still reaches the
      // caller.
      return this.run(await preparing.finally(() => GeneratorLogger.timeEnd('convertVyx')));
    };
    const { ordered } = options;
    return prepareExclusively(() =>
      makeAsSaved(this.platform.fs, path, { make, ordered, isReadFirst: true }),
    );
  }

  private run(context: GenerateContext): Promise<GenerateResult> {
    return GeneratorRegistry.create(context, this.platform).generate();
  }
}
