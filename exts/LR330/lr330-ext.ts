import type { Platform } from '@/ext-framework/contract/platform';
import type { LaserContexts } from '../laser/device/sablo-max-device';
import { SabloMaxExt } from '../laser/device/sablo-max-ext';
import { LR330GcodeBuilder, LR330Processor } from '../laser/job/lr330';
import { lr330Definition } from './definition';

/** The second Sablo Max: its lid has to be closed, and it frames small designs with a cross. */
export class LR330Ext extends SabloMaxExt {
  override gcodeBuilder: LR330GcodeBuilder = new LR330GcodeBuilder(this);
  override processor: LR330Processor = new LR330Processor(this);

  constructor({ config = lr330Definition, ...contexts }: LaserContexts, platform: Platform) {
    super({ config, ...contexts }, platform);
  }

  override get subType(): '001' | '004' {
    return '001';
  }
}
