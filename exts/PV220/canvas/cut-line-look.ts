// In mm.

/** Beyond the work area, where the scissors are. */
export const CUT_LINE_OVERHANG = 1;
export const CUT_LINE_REACH = 3;

// In pixels.

/** Fingers are wider than the line. */
export const LEAST_REACH = 18;
export const ICON_SIZE = 14;
/** How far the pointer may move from where it was when the button appeared. */
export const DELETE_BUTTON_HOVER_PX = 34;

export const DELETE_BUTTON_ELEMENT_ID = 'pv220-delete-cut-line';

export const colors = { line: 0x5b6270, hovered: 0x3394ff, fixed: 0xa3a9b5, band: 0x3394ff } as const;
export const BAND_ALPHA = 0.12;

/** Scissors that cut to the left. */
export const SCISSORS = [
  // Blades.
  'M2 5.200L4 4L14.800 13.200L13.400 15.200Z',
  'M2 16.800L4 18L14.800 8.800L13.400 6.800Z',
  // Handles.
  'M13 5.500a3.500 3.500 0 1 1 7 0a3.500 3.500 0 1 1 -7 0Z',
  'M13 16.500a3.500 3.500 0 1 1 7 0a3.500 3.500 0 1 1 -7 0Z',
].join('');
