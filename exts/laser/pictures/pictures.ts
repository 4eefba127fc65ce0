import flame from '@/ext-framework/core/messages/flame-alarm.svg?inline';
import { drawMachine, type MachineMark } from './draw-machine';

/** The pictures that alarms and pages of a model show, by their role; `tint` is the colour of its hood. */
export function machinePictures(tint: string) {
  const picture = (mark?: MachineMark) => drawMachine({ tint, mark });
  return {
    cover: picture(),
    zAxisErrorImg: picture('zAxis'),
    uAxisErrorImg: picture('uAxis'),
    redLaserErrorImg: picture('redLaser'),
    blueLaserErrorImg: picture('blueLaser'),
    cameraWarningImg: picture('camera'),
    fireErrorImg: flame,
    closeGapImg: picture('lid'),
  };
}

export type LaserPictures = ReturnType<typeof machinePictures>;
