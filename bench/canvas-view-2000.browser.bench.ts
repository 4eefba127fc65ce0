import { viewBench } from './canvas-view';

export const bench = viewBench({ shapes: 2000, isZoomed: true, limit: 4.5 });
