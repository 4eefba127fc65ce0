/*
 * Describes the LR380 as the LR330 record with its own ids, content packages and cover. The spread
 * comes first, so that the fields below it replace the inherited ones.
 */
import { contentIdPair } from '@/ext-framework/firmware/content-ids';
import { lr330Definition } from '../LR330/definition';
import type { LaserDefinition } from '../laser/definition/laser-definition';
import { machinePictures } from '../laser/pictures/pictures';

export const pictures = machinePictures('#5b6472');

export const lr380Definition: LaserDefinition = {
  ...lr330Definition,
  id: 'LR380',
  name: 'LR380',
  versionId: '58',
  extContentId: contentIdPair('lr380-ext'),
  firmwareContentId: contentIdPair('lr380-firmware'),
  cover: pictures.cover,
  turnsReducedPhotos: false,
};
