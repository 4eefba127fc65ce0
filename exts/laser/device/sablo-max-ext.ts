/*
 * Derives a model from the base laser by replacing its events, safety key manager and default
 * record.
 */
import type { Platform } from '@/ext-framework/contract/platform';
import { sabloMaxDefinition } from '../definition/sablo-max-definition';
import type { SabloMaxDeviceEvents } from '../events/device-events';
import { SabloMaxMdEvents } from '../events/md-events';
import { SabloMaxMdModeManager } from '../safety-key/md-mode-manager';
import { type LaserContexts, SabloMaxDevice } from './sablo-max-device';

/** The Sablo Max and the models that share its safety key. */
export class SabloMaxExt extends SabloMaxDevice {
  /**
   * Field initializers run after `super()`, so code in the base constructor still meets the base
   * class's events.
   */
  override events: SabloMaxDeviceEvents = new SabloMaxMdEvents(this);
  override md: SabloMaxMdModeManager = new SabloMaxMdModeManager(this);

  constructor({ config = sabloMaxDefinition, ...contexts }: LaserContexts, platform: Platform) {
    super({ config, ...contexts }, platform);
  }

  /**
   * Lets a machine at 'FINISH_PROCESS' pass the check before a factory reset.
   */
  override get blocksResetFactoryOnFinishProcess(): boolean {
    return false;
  }
}
