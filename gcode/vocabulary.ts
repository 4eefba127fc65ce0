// What machines and the algorithm kit call things.

/** The light by which a machine shows where it will work. */
export const PositioningLight = { RED_CROSS: 0, LOW_LIGHT: 1, RED_DOT: 2 } as const;

/** The laser modules, in watts. */
export const LaserPower = { ZERO: 0, TWO: 2, FIVE: 5, TEN: 10, TWENTY: 20, FORTY: 40 } as const;

/** Whether a job lies where the machine's own zero puts it, or where the user has moved the head. */
export const StartPointMode = { ABSOLUTE: 'absolute', RELATIVE: 'relative' } as const;

/** Lines are burnt at the same angle at every pass, or each pass turns them further. */
export const AngleType = { fixed: 1, incremental: 2 } as const;

/** The colours that tell the kit how a path is burnt. */
export const MotionColor = { VECTOR_ENGRAVING: 16421416 } as const;

// Processing types by what becomes of their elements.

export const RASTER_PROCESSING_TYPES: readonly string[] = [
  'BITMAP_ENGRAVING',
  'FILL_VECTOR_ENGRAVING',
  'RELIEF',
];
export const COLOR_PROCESSING_TYPES: readonly string[] = ['COLOR_ENGRAVE', 'COLOR_FILL_ENGRAVE'];
export const BITMAP_PROCESSING_TYPES: readonly string[] = ['BITMAP_ENGRAVING', 'RELIEF'];
