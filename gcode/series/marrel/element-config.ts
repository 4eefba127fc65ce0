import type { ProcessElement } from '../../job/types';
import { rasterConfig, vectorConfig } from '../../strategies/elements';

/** The head of an element with the line that tells the machine how it is burnt. */
export function withConfig(head: string, element: ProcessElement, isRaster: boolean): string {
  return isRaster ? head + rasterConfig(element) : `${head}\n${vectorConfig(element)} \n\n`;
}
