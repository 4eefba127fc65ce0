import type { Place } from '../calibration-record';

/** The photo under the user's fingers; `pan` moves its middle, in mm as they are without the zoom. */
export interface PhotoView {
  zoom: number;
  pan: Place;
}

const MIN_ZOOM = 1;
const MAX_ZOOM = 3;

/** The middle of the photo stays in sight: an axis that would take it out keeps its place. */
export function panned({ pan }: PhotoView, to: Place, side: number): Place {
  const keep = (value: number, former: number) => (Math.abs(value) > side / 2 ? former : value);
  return { x: keep(to.x, pan.x), y: keep(to.y, pan.y) };
}

/** Fingers that move apart by a share enlarge the photo by half of it. */
export function pinched({ zoom }: PhotoView, change: number): number {
  return Math.min(Math.max(zoom * (1 + (change - 1) / 2), MIN_ZOOM), MAX_ZOOM);
}
