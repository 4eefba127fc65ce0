/*
 * Draws a round marker around the origin of graphics that the caller owns, so the same object can
 * be redrawn or moved.
 */
import type { Graphics } from 'pixi.js';
import type { Point } from '../geometry/types';
import { POINT_MARKER_RADIUS, PointMarkerColor } from '../vocab/constants';

export interface PointMarkerOptions {
  color?: number;
  radius?: number;
  hollow?: boolean;
  hollowColor?: number;
  position?: Point;
}

/** Draws the marker of an anchor or of a handle into the graphics. */
export function drawPointMarker(
  graphics: Graphics,
  {
    color = PointMarkerColor.Point,
    radius = POINT_MARKER_RADIUS,
    hollow = false,
    hollowColor = PointMarkerColor.Hollow,
    position,
  }: PointMarkerOptions = {},
): void {
  graphics.clear().circle(0, 0, radius).fill(color);
  // A disc smaller by 1 on top leaves a ring: radius 5 gets an inner disc of 4.
  if (hollow) graphics.circle(0, 0, radius - 1).fill(hollowColor);
  if (position) graphics.position.copyFrom(position);
}
