/*
 * Holds the areas of one model as text for the shared parser, which accepts the decimal fractions
 * used here. The light is part of the key because it changes the size: LASER_PLANE in the first
 * column is 410.2 wide with light 0 and 427 with light 1.
 */
import { areaTable } from '../../calder/config/area-table';

/**
 * Rows must start at the margin. Only the text as a whole is trimmed, so a space before a later
 * row would produce an empty mode and shift its other columns. Between cells, any number of spaces
 * counts as one separator, but a tab does not separate.
 */
export const area = areaTable(
  { width: 410.2, height: 387.5, angle: 0 },
  `
LASER_PLANE           0 410.2x387.5   -             410.2x387.5   410.2x387.5   410.2x378.5   427x342.5
LASER_PLANE           1 427x387.5     -             427x387.5     427x387.5     427x378.5     427x363.5
LASER_PLANE           2 427x378.5     427x378.5     -             -             -             -
LASER_CYLINDER        0 410.2x387.5   -             410.2x387.5   410.2x387.5   410.2x378.5   427x342.5
LASER_CYLINDER        1 427x387.5     -             427x387.5     427x387.5     427x378.5     427x363.5
LASER_CYLINDER        2 427x378.5     427x378.5     -             -             -             -
SUPER_LASER_PLANE     0 410.2x920.5w  -             410.2x920.5w  410.2x920.5w  410.2x910.5w  427x875.5w
SUPER_LASER_PLANE     1 427x920.5w    -             427x920.5w    427x920.5w    427x910.5w    427x896.5w
SUPER_LASER_PLANE     2 427x910.5w    427x910.5w    -             -             -             -
LASER_CONVEYOR_FEEDER 0 424x3050      -             424x3050      424x3050      424x3050      430x3050
LASER_CONVEYOR_FEEDER 1 430x3050      -             430x3050      430x3050      430x3050      430x3050
LASER_CONVEYOR_FEEDER 2 430x3050      430x3050      -             -             -             -
SCREEN_PRINT          0 410.2x387.5   -             410.2x387.5   410.2x387.5   410.2x378.5   427x342.5
SCREEN_PRINT          1 427x387.5     -             427x387.5     427x387.5     427x378.5     427x363.5
SCREEN_PRINT          2 427x387.5     427x378.5     -             -             -             -
`,
);
