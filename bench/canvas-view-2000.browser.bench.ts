/*
 * Pans and zooms over 2,000 shapes, within 1 % of a frame.
 */
import { viewBench } from './canvas-view';

export const bench = viewBench({ shapes: 2000, isZoomed: true, share: 1 });
