import type { Place } from '../calibration-record';

/** How the photo is shown. `pan` moves its middle, in mm without the zoom. */
export interface PhotoView {
  zoom: number;
  pan: Place;
}

const MIN_ZOOM = 1;
const MAX_ZOOM = 3;

/** Keeps the middle of the photo visible: an axis that would move it out of sight stays where it is. */
export function panned({ pan }: PhotoView, to: Place, side: number): Place {
  const keep = (value: number, former: number) => (Math.abs(value) > side / 2 ? former : value);
  return { x: keep(to.x, pan.x), y: keep(to.y, pan.y) };
}

/** Zooms half as much as the fingers move apart. */
export function pinched({ zoom }: PhotoView, change: number): number {
  return Math.min(Math.max(zoom * (1 + (change - 1) / 2), MIN_ZOOM), MAX_ZOOM);
}
