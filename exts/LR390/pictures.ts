/*
 * Draws the LR390's pictures in one tint: the shared set first, then three error pictures that win
 * over equal names.
 */
import { drawMachine } from '../laser/pictures/draw-machine';
import { machinePictures } from '../laser/pictures/pictures';

const TINT = '#c2559d';

export const pictures = {
  ...machinePictures(TINT),
  uvLaserErrorImg: drawMachine({ tint: TINT, mark: 'uvLaser' }),
  uvLaserTempHighImg: drawMachine({ tint: TINT, mark: 'uvLaser' }),
  smokingFanErrorImg: drawMachine({ tint: TINT, mark: 'fan' }),
};
