import type { Platform } from '@/ext-framework/contract/platform';
import { contentIdPair } from '@/ext-framework/firmware/content-ids';
import type { WalkBorderParams } from '@/gcode/job/types';
import { lr330Definition } from '../LR330/definition';
import { LR330Ext } from '../LR330/lr330-ext';
import type { LaserDefinition } from '../laser/definition/laser-definition';
import type { LaserContexts } from '../laser/device/sablo-max-device';
import { DEFAULT_FRAME_POWER } from '../laser/job/lr330';
import { type LaserPictures, machinePictures } from '../laser/pictures/pictures';

const pictures = machinePictures('#5b6472');

const lr380Definition: LaserDefinition = {
  ...lr330Definition,
  id: 'LR380',
  name: 'LR380',
  versionId: '58',
  extContentId: contentIdPair('lr380-ext'),
  firmwareContentId: contentIdPair('lr380-firmware'),
  cover: pictures.cover,
  turnsReducedPhotos: false,
};

/** The marker of the series. */
export class LR380Ext extends LR330Ext {
  constructor({ config = lr380Definition, ...contexts }: LaserContexts, platform: Platform) {
    super({ config, ...contexts }, platform);
  }

  override get res(): LaserPictures {
    return pictures;
  }

  /** It frames with the power that the machine itself keeps for it, in tenths of a percent. */
  override mapPower(params: WalkBorderParams): WalkBorderParams {
    return { ...params, power: Number(this.deviceInfo.framePower ?? DEFAULT_FRAME_POWER) / 10 };
  }
}
