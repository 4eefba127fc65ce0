/*
 * Runs the LR350 on the class of the LR310, with `lr350Definition` as the default config and as
 * the result of the static `getConfig`.
 */
import type { Platform } from '@/ext-framework/contract/platform';
import { Lr310Ext, type SabloContexts } from '../LR310/device/lr310-ext';
import { lr350Definition } from './definition';

class Lr350Ext extends Lr310Ext {
  constructor({ config = lr350Definition, ...contexts }: SabloContexts, platform: Platform) {
    super({ config, ...contexts }, platform);
  }

  static override getConfig() {
    return lr350Definition;
  }
}

export { Lr350Ext as Ext };
