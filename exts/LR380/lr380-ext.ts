import type { Platform } from '@/ext-framework/contract/platform';
import { commandNumber } from '@/gcode/command-number';
import type { WalkBorderParams } from '@/gcode/job/types';
import { LR330Ext } from '../LR330/lr330-ext';
import type { LaserContexts } from '../laser/device/sablo-max-device';
import { DEFAULT_FRAME_POWER } from '../laser/job/lr330';
import type { LaserPictures } from '../laser/pictures/pictures';
import { lr380Definition, pictures } from './definition';

/** The marker of the series. */
export class LR380Ext extends LR330Ext {
  constructor({ config = lr380Definition, ...contexts }: LaserContexts, platform: Platform) {
    super({ config, ...contexts }, platform);
  }

  override get res(): LaserPictures {
    return pictures;
  }

  /** Frames with the power that the machine itself stores for that, in tenths of a percent. */
  override mapPower(params: WalkBorderParams): WalkBorderParams {
    const power = commandNumber(this.deviceInfo.framePower ?? DEFAULT_FRAME_POWER, 'framePower') / 10;
    return { ...params, power };
  }
}
