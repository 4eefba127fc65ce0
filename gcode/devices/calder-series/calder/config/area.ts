/*
 * Spells out the areas of one model as text, which `areaTable` turns into keyed records when the
 * module loads.
 */
import { areaTable } from './area-table';

/**
 * Cells find their power by position, so a "-" must hold the place of a combination without an
 * area; it adds no record. The cell '426x930w' becomes width 426 and height 930 with `scaleMode`
 * 'width'.
 */
export const area = areaTable(
  { width: 424, height: 400, angle: 0 },
  `
LASER_PLANE           0 426x403   -         426x403   426x403   426x393
LASER_PLANE           1 432x403   -         432x403   432x403   432x393
LASER_PLANE           2 432x393   432x393   -         -         -
LASER_CYLINDER        0 426x403   -         426x403   426x403   426x393
LASER_CYLINDER        1 432x403   -         432x403   432x403   432x393
LASER_CYLINDER        2 432x393   432x393   -         -         -
SUPER_LASER_PLANE     0 426x930w  -         426x930w  426x930w  426x930w
SUPER_LASER_PLANE     1 432x930w  -         432x930w  432x930w  432x930
SUPER_LASER_PLANE     2 432x930w  432x930w  -         -         -
LASER_CONVEYOR_FEEDER 0 424x3050  -         424x3050  424x3050  424x3050
LASER_CONVEYOR_FEEDER 1 430x3050  -         430x3050  430x3050  430x3050
LASER_CONVEYOR_FEEDER 2 430x3050  430x3050  -         -         -
`,
);
