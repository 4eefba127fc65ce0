/*
 * Pans over 10,000 shapes at a fixed zoom, within 0.6 % of a frame.
 */
import { viewBench } from './canvas-view';

export const bench = viewBench({ shapes: 10_000, isZoomed: false, share: 0.6 });
