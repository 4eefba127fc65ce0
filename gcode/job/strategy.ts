import type { GeneratorDataParser } from './generator-data-parser';
import type { JobProcessConfig } from './note';
import type { BorderOutline } from './types';

/** What the steps of a generation read of the generator that runs them. */
export interface StrategyGenerator {
  readonly ctx: { readonly deviceType: string };
  readonly config: { readonly process: JobProcessConfig };
  readonly deviceInfo: Readonly<Record<string, unknown>>;
  readonly canvasInfo: { readonly framingBorderSvgInfo?: BorderOutline };
  /** The job of the current run. */
  readonly dataParser: GeneratorDataParser;
}
