/*
 * Supplies time, ids and frames from the browser; `nextFrame` returns a function that cancels its
 * request.
 */
import { uuid } from '@/common/ids';
import type { CanvasServices } from './canvas-context';

export const browserServices: CanvasServices = {
  now: () => performance.now(),
  newId: uuid,
  nextFrame(callback) {
    const request = requestAnimationFrame(callback);
    return () => cancelAnimationFrame(request);
  },
};
