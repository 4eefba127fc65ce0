/*
 * Gives the coordinates of three points in the laser head for each of five powers, the same ones
 * that `HEIGHTS` lists.
 */
import type { LaserHeadPosition } from '../../../../series/brisel/config';

/**
 * Within an entry, the focus and the red cross share X and differ in Y: by 46.8 - 26.8 = 20 at 2
 * W, and by 57.9 - 31.5 = 26.4 at 40 W. The red cross has no `z`.
 */
export const POSITION_IN_LASER_HEAD: readonly LaserHeadPosition[] = [
  {
    power: 2,
    LASER_FOCUS: { x: 79.5, y: 26.8, z: 100 },
    RED_CROSS: { x: 79.5, y: 46.8 },
    OV_TOUCH: { x: 108.5, y: 44.8, z: 102 },
  },
  {
    power: 3,
    LASER_FOCUS: { x: 79.5, y: 26.8, z: 100 },
    RED_CROSS: { x: 79.5, y: 46.8 },
    OV_TOUCH: { x: 108.5, y: 44.8, z: 102 },
  },
  {
    power: 10,
    LASER_FOCUS: { x: 87, y: 19, z: 100 },
    RED_CROSS: { x: 87, y: 40.8 },
    OV_TOUCH: { x: 108.5, y: 40.8, z: 102 },
  },
  {
    power: 20,
    LASER_FOCUS: { x: 87, y: 23.6, z: 100 },
    RED_CROSS: { x: 87, y: 45.4 },
    OV_TOUCH: { x: 108.5, y: 44.9, z: 102 },
  },
  {
    power: 40,
    LASER_FOCUS: { x: 87, y: 31.5, z: 100 },
    RED_CROSS: { x: 87, y: 57.9 },
    OV_TOUCH: { x: 108.5, y: 45, z: 102 },
  },
];
