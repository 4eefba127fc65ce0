/*
 * Turns the settings of a Halvik job into parameters, elements, and head and tail. processParams
 * has to run first, because elements reads back the start and the focal length that it sets. The
 * switch adapts id and axes for two modes; any other mode keeps what fillProcessParams has given
 * it.
 */
import { fillElements } from '../../strategies/elements';
import { axes, fillProcessParams } from '../../strategies/process-params';
import type { SeriesTransforms } from '../../strategies/transforms';
import { compileTemplate } from '../../template';
import type { HalvikGcodeConfig } from './config';
import { withConfig } from './element-config';
import { halvikFocalLength } from './focal-length';

export const halvikTransforms: SeriesTransforms<HalvikGcodeConfig> = {
  processParams(parser, options) {
    const { config, deviceData, processingArea: area } = options;
    fillProcessParams(parser, options, (params) => {
      const { start, offset, processDirection } = params;
      params.focalLen = halvikFocalLength(deviceData, config.Z_MAX);
      params.deviceData = deviceData;
      switch (deviceData.mode) {
        case 'LASER_PLANE':
          params.id = 1;
          params.transform = axes(['X', -1], ['Y', -1]);
          break;
        case 'LASER_CYLINDER':
          start.x += offset.x;
          // Needs the x that the line above has shifted. With x at 0 and an area height of 490, y
          // becomes -490.
          start.y = -Math.abs(start.x - area.height);
          processDirection.direct = 'topToBottom';
          params.id = 2;
          params.swap_xy = 1;
          params.rotateMultiple = -1;
          // U takes the shifted x as its offset, so this too has to follow the addition to
          // start.x.
          params.transform = axes(['U', -1, start.x], ['X', -1]);
          break;
      }
    });
  },

  elements(parser, options) {
    const { templates } = options.config;
    const { enableRelative, start, focalLen } = parser.source.params;
    // Filled once, as its values are the same for all raster elements of the job.
    const rasterHead = compileTemplate(templates.bitmapHead)({ enableRelative, startY: start.y });
    fillElements(parser, options, {
      isGrayAtPeak: true,
      focalLen: focalLen as number | undefined,
      commands: (element, isRaster) => ({
        head: withConfig(isRaster ? rasterHead : templates.vectorHead, element, isRaster),
        tail: isRaster ? templates.bitmapTail : templates.vectorTail,
      }),
    });
  },

  headAndTail: (_, { config: { templates } }) => ({
    gcodeHead: templates.gCodeHead,
    gcodeTail: templates.gCodeTail,
  }),
};
