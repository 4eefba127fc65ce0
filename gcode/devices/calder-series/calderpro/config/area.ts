/*
 * Holds the areas of one model as text for the parser that it shares with calder. The rows for
 * SCREEN_PRINT repeat the sizes of LASER_PLANE under keys of their own, since a key begins with
 * the mode.
 */
import { areaTable } from '../../calder/config/area-table';

/**
 * The sixth cell of a row takes the sixth entry of `POWERS`; a cell beyond the end of that list
 * would get 'undefined' in its key. Lights 0 and 1 skip the second column, and light 2 fills only
 * the first two.
 */
export const area = areaTable(
  { width: 424, height: 400, angle: 0 },
  `
LASER_PLANE           0 424x400   -         424x400   424x400   424x390   430x348
LASER_PLANE           1 430x400   -         430x400   430x400   430x390   430x369
LASER_PLANE           2 430x390   430x390   -         -         -         -
LASER_CYLINDER        0 424x400   -         424x400   424x400   424x390   430x348
LASER_CYLINDER        1 430x400   -         430x400   430x400   430x390   430x369
LASER_CYLINDER        2 430x390   430x390   -         -         -         -
SUPER_LASER_PLANE     0 424x930w  -         424x930w  424x930w  424x930w  430x888w
SUPER_LASER_PLANE     1 430x930w  -         430x930w  430x930w  430x930w  430x909w
SUPER_LASER_PLANE     2 430x930w  430x930w  -         -         -         -
LASER_CONVEYOR_FEEDER 0 424x3050  -         424x3050  424x3050  424x3050  430x3050
LASER_CONVEYOR_FEEDER 1 430x3050  -         430x3050  430x3050  430x3050  430x3050
LASER_CONVEYOR_FEEDER 2 430x3050  430x3050  -         -         -         -
SCREEN_PRINT          0 424x400   -         424x400   424x400   424x390   430x348
SCREEN_PRINT          1 430x400   -         430x400   430x400   430x390   430x369
SCREEN_PRINT          2 430x390   430x390   -         -         -         -
`,
);
