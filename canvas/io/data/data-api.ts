/*
 * Ties the readers of job data to one canvas context, so that callers pass only options and
 * displays. Only the full read merges the default options; the other three methods use the options
 * as they are given and handle a single display.
 */
import type { CanvasContext } from '../../core/canvas-context';
import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import type { Display } from '../../displays/display';
import type { Rect } from '../../geometry/types';
import { DisplayType } from '../../vocab/display-types';
import { watchCall } from '../repeated-calls';
import { getCanvasData, pathData } from './canvas-data';
import type { CanvasDataOptions } from './canvas-data-options';
import { trimmedRaster, wholeRaster } from './raster-data';
import { realRect } from './real-rect';

/** The design for machines. All jobs read it here. */
export function dataApi(context: CanvasContext) {
  const { services, view } = context;
  return {
    getCanvasData(options?: CanvasDataOptions) {
      watchCall('getCanvasData', services.now());
      return getCanvasData(context, options);
    },
    // A picture's scale starts from its own pixels, while other displays get one that depends on
    // the size of the area.
    configDisplayBitMap: (
      options: CanvasDataOptions,
      display: Display,
      area: Rect = realRect(display, view),
    ) => wholeRaster(context, options, display, area, display.type === DisplayType.BITMAP),
    configBitmapTrim: (options: CanvasDataOptions, bitmap: BitmapDisplay) =>
      trimmedRaster(context, options, bitmap, realRect(bitmap, view)),
    configDisplayDPath: (options: CanvasDataOptions, display: Display) => pathData(context, options, display),
  };
}
