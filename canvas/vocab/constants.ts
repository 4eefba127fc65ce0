/** Colours of point markers. */
export const PointMarkerColor = { Point: 0x36ad6a, Hollow: 0xffffff, ControlPoint: 0x87cefa } as const;
export const POINT_MARKER_RADIUS = 3;

/** Style widths are in points, the canvas uses millimetres. */
export const MM_PER_PT = 25.4 / 72;

/** In screen pixels. A new display whose width and height are both smaller is removed. */
export const MIN_DRAWN_PIXELS = 5;

export const CENTRAL_AXIS_WIDTH = 2;
/** The line's width while it is dragged without its icon. */
export const DRAGGED_CENTRAL_AXIS_WIDTH = 3;
