/** Colours of point markers. */
export const PointMarkerColor = { Point: 0x36ad6a, Hollow: 0xffffff, ControlPoint: 0x87cefa } as const;
export const POINT_MARKER_RADIUS = 3;

/** Style widths are points, the canvas counts in millimetres. */
export const MM_PER_PT = 25.4 / 72;

/** A display drawn smaller than this on screen, in width and height, is dropped. */
export const MIN_DRAWN_PIXELS = 5;

export const CENTRAL_AXIS_WIDTH = 2;
/** While it is dragged without its icon. */
export const DRAGGED_CENTRAL_AXIS_WIDTH = 3;
