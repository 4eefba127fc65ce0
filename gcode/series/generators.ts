/*
 * Ties each machine model to the four parts that make its programs: data preparation, process,
 * border and transforms. Nothing is registered on import, so registerGenerators has to run before
 * a generator is looked up. Models in one list share the same parts, and what differs between them
 * has to come from their configs.
 */
import type { DeviceGcodeConfig } from '../device-config';
import type { GcodeDeviceType } from '../device-type';
import type { GeneratorParts } from '../generator';
import { BorderStrategy } from '../job/border-strategy';
import { GeneratorRegistry } from '../registry';
import { DataPreStrategy } from '../strategies/data-preparation';
import {
  NoWalkBorderStrategy,
  SeriesBorderStrategy,
  SeriesProcessStrategy,
} from '../strategies/series-strategies';
import { briselTransforms } from './brisel/transforms';
import { calderTransforms } from './calder/transforms';
import { FennowProcessStrategy } from './fennow/process-strategy';
import { fennowTransforms } from './fennow/transforms';
import { LrBorderStrategy } from './lr/border-strategy';
import { LrDataPreStrategy } from './lr/data-preparation';
import { LrProcessStrategy } from './lr/process-strategy';
import { lrTransforms } from './lr/transforms';
import { halvikTransforms } from './marrel/halvik-transforms';
import { marrelTransforms } from './marrel/transforms';

/**
 * The usual parts. Calls below spread this first and then name their own, since the later key
 * wins.
 */
const common = { dataPreparation: DataPreStrategy, process: SeriesProcessStrategy, border: BorderStrategy };

/** Registers how programs are made, for every machine that has any. */
export function registerGenerators(): void {
  // These models replace all four parts, so they don't start from the common ones.
  register(['SabloMax', 'LR330', 'LR360', 'LR380', 'LR390', 'LR390-CLASS-4'], {
    dataPreparation: LrDataPreStrategy,
    process: LrProcessStrategy,
    border: LrBorderStrategy,
    transforms: lrTransforms,
  });
  register(['Calder', 'CalderPro', 'CalderPro 2.0'], { ...common, transforms: calderTransforms });
  register(['Halvik'], { ...common, border: NoWalkBorderStrategy, transforms: halvikTransforms });
  register(['Marrel', 'MarrelS'], { ...common, border: NoWalkBorderStrategy, transforms: marrelTransforms });
  register(['Fennow'], {
    ...common,
    process: FennowProcessStrategy,
    border: SeriesBorderStrategy,
    transforms: fennowTransforms,
  });
  register(['Brisel'], { ...common, transforms: briselTransforms });
}

/**
 * The type parameter makes the parts of one call agree on a single config type.
 */
function register<C extends DeviceGcodeConfig>(models: GcodeDeviceType[], parts: GeneratorParts<C>): void {
  for (const model of models) GeneratorRegistry.register(model, parts);
}
