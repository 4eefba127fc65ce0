/*
 * Starts the film module on import and exposes the PV210 as a film printer with its own
 * definition.
 */
import type { Platform } from '@/ext-framework/contract/platform';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import { FilmPrinterExt } from '../film/device/film-printer-ext';
import { startFilmModule } from '../film/module-start';
import { pv210Definition } from './definition';

export const { printCanvasBanner } = startFilmModule();

export class Ext extends FilmPrinterExt {
  constructor(contexts: ExtContexts, platform: Platform) {
    // `config` follows the spread, so it replaces one that the contexts bring.
    super({ ...contexts, config: pv210Definition }, platform);
  }
}
